/*
 * Tests the file tabs with a real store, real files in a temporary folder and a desktop API from
 * which single members can be replaced. Most tests follow one pattern: open tabs whose text equals
 * the file, type into them or change the file behind their back, then compare tab and disk.
 * `enter` followed by `restoreProjectTabs` plays the opening of a project, and what happens
 * between those two calls is the time in which the tabs are not back yet. The shared variables are
 * set anew before each test, and the folder is deleted after it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { runProjectResets } from "../project-reset";
import { registerEditorContentFlush } from "./editor-flush";
import { reconcileTab } from "./reconcile-tab";
import { loadProjectSession, normalizeSnapshot } from "./tab-session";

let home: string;
let project: string;
let window: StoreInMemory;
/** Members that a test lays over the desktop API. */
let changed: Partial<BrimelDesktop>;

beforeEach(async () => {
  // The system's temporary folder can be a symbolic link. Its resolved path is used so that paths
  // in tabs compare equal to those that the file system reports.
  home = realpathSync(mkdtempSync(join(tmpdir(), "file-tabs-")));
  changed = {};
  window = await startStoreInMemory(home, (desktop) => ({
    // Looks into `changed` at each call, so a test can replace a member, or give it back, while
    // the window is running.
    readFile: (...args) => (changed.readFile ?? desktop.readFile)(...args),
    writeFile: (...args) => (changed.writeFile ?? desktop.writeFile)(...args),
    docxToHtml: (...args) => (changed.docxToHtml ?? desktop.docxToHtml)(...args),
  }));
  project = join(home, "Documents", "Tessary", "长夜");
  enter(project);
  await state().restoreProjectTabs(project);
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
/**
 * Relative to the project: the one extra character is the slash after its path.
 */
const paths = () => state().openFiles.map((tab) => tab.path.slice(project.length + 1));
const tabOf = (file: string) => state().openFiles.find((tab) => tab.path === at(file));
const at = (file: string) => `${project}/${file}`;
const onDisk = (file: string) => readFileSync(at(file), "utf8");

/** What happens inside the change that opens another project. */
function enter(path: string) {
  window.store.setState({ currentProject: { path, name: "长夜", type: "novel" }, projectDocumentHydrated: false });
  runProjectResets();
}

function write(file: string, text: string) {
  mkdirSync(dirname(at(file)), { recursive: true });
  writeFileSync(at(file), text);
}

/**
 * The text of each file is its own name, on the disk and in the tab, so "a.md" as a text means "as
 * it was opened". The file is written even if it exists already, while a tab that is open keeps
 * its text.
 */
function open(...files: string[]) {
  for (const file of files) {
    write(file, file);
    state().openFile(at(file), file, file);
  }
}

const type = (file: string, text: string) => state().updateFileContent(at(file), text);

// The version has to be in the history by the time the save is done, since the tab is closed when
// the other program writes and nothing watches for it there.
it("leaves what was saved last to the history, whatever another program then writes into a closed file", async () => {
  write("project.yaml", "");
  open("a.md");
  type("a.md", "灯灭了。");
  expect(await state().saveFile(at("a.md"))).toBe(true);
  state().closeFile(at("a.md"));
  write("a.md", "别人写的。");
  expect(onDisk(".brimel/history/a.md/last-saved.md")).toBe("灯灭了。");
});

it("leaves to the history what the author gave up unsaved, however soon after another copy", async () => {
  write("project.yaml", "");
  open("a.md", "b.md", "c.md");
  for (const file of ["a.md", "b.md", "c.md"]) {
    type(file, "saved");
    expect(await state().saveFile(at(file))).toBe(true);
    type(file, "typed");
  }
  // Three ways to give up typed text follow: "a.md" is replaced by the disk's text, "b.md" is
  // closed by itself, and "c.md" goes with a bulk close that is confirmed without saving.
  write("a.md", "theirs");
  await state().reloadFile(at("a.md"));
  state().closeFile(at("b.md"));
  state().closeAllFiles();
  await state().confirmBulkClose(false);
  for (const file of ["a.md", "b.md", "c.md"]) {
    // Polled, because `reloadFile` and its like do not wait for the history to be written.
    await expect.poll(() => versionsOf(file)).toEqual(expect.arrayContaining(["saved", "typed"]));
  }
});

it("leaves to the history what an agent has just written, when the author decides for their own text", async () => {
  write("project.yaml", "");
  open("a.md", "b.md");
  for (const file of ["a.md", "b.md"]) {
    type(file, "saved");
    await state().saveFile(at(file));
    type(file, "typed");
    await window.desktop.writeFile(at(file), "by an agent");
    // The tab still expects "saved" on the disk and finds the agent's text, so nothing is written
    // and the conflict is recorded.
    expect(await state().saveFile(at(file))).toBe(false);
    expect(tabOf(file)).toMatchObject({ externalState: "changed", othersText: "by an agent" });
  }
  // "b.md" is decided by `keepLocalVersion`, "a.md" by simply saving it once more now that the
  // conflict is known. Both ways must leave the agent's text in the history before it is
  // overwritten.
  state().keepLocalVersion(at("b.md"));
  for (const file of ["a.md", "b.md"]) {
    expect(await state().saveFile(at(file))).toBe(true);
    await expect.poll(() => versionsOf(file)).toContain("by an agent");
  }
});

/**
 * Gives the texts in the order of the folder, whatever their names, so the tests ask what is
 * contained and not in which order.
 */
function versionsOf(file: string): string[] {
  const folder = at(`.brimel/history/${file}`);
  return readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
}

describe("tabs", () => {
  it("brings the neighbour to the front, and reopens what was closed last", async () => {
    open("a.md", "b.md", "c.md");
    // Opening a file that has a tab keeps the tab's text and ignores the one passed in; just the
    // place to show is taken over.
    state().openFile(at("b.md"), "b.md", "another text", { reveal: { line: 3 } });
    expect(tabOf("b.md")).toMatchObject({ content: "b.md", reveal: { line: 3 } });
    state().closeFile(at("b.md"));
    // The right neighbour comes first. "c.md" is the last tab, so after it the left one, "a.md",
    // gets the front.
    expect(state().activeFilePath).toBe(at("c.md"));
    state().closeFile(at("c.md"));
    expect(state().activeFilePath).toBe(at("a.md"));

    state().openFile(at("p.png"), "p.png", "", { kind: "image" });
    state().closeFile(at("p.png"));
    state().openFile(at("旧稿.docx"), "旧稿.docx", "<p>旧稿</p>", { kind: "docx" });
    state().closeFile(at("旧稿.docx"));
    // Pictures and Word files are not remembered, and the newest comes first.
    expect(state().recentlyClosed.map(({ name }) => name)).toEqual(["c.md", "b.md"]);
    rmSync(at("c.md"));
    // Pressed twice in a row: the first file is gone, the second comes back.
    await Promise.all([state().reopenLastClosedFile(), state().reopenLastClosedFile()]);
    expect(paths()).toEqual(["a.md", "b.md"]);
    expect(state().recentlyClosed).toEqual([]);

    // Going on from "b.md", the last tab, leads round to the first, and going back from there
    // leads to the last again.
    state().cycleActiveFile(1);
    expect(state().activeFilePath).toBe(at("a.md"));
    state().cycleActiveFile(-1);
    expect(state().activeFilePath).toBe(at("b.md"));
  });

  it("follows a renamed folder, and lets no unsaved text go for it", () => {
    // "one-more" begins like "one" but is another folder and must not move. "two/a.md" is saved,
    // so its tab can give way to the renamed one; "two/b.md" is unsaved, so it stays, and
    // "one/b.md" keeps its old path.
    open("one/a.md", "one/b.md", "one-more/a.md", "two/a.md", "two/b.md");
    window.store.setState({ splitFilePath: at("one/a.md") });
    state().togglePinTab(at("one/a.md"));
    type("two/b.md", "the only copy");
    state().renameOpenFile(at("one"), at("two"), "two");
    expect(paths()).toEqual(["two/a.md", "one/b.md", "one-more/a.md", "two/b.md"]);
    // The content shows that this is the moved tab and not the one that was open under this path
    // before.
    expect(tabOf("two/a.md")).toMatchObject({ content: "one/a.md", name: "one/a.md" });
    expect(state().splitFilePath).toBe(at("two/a.md"));
    expect([...state().pinnedPaths]).toEqual([at("two/a.md")]);
  });

  it("keeps pinned tabs in front", () => {
    open("a.md", "b.md", "c.md", "d.md");
    state().togglePinTab(at("c.md"));
    expect(paths()).toEqual(["c.md", "a.md", "b.md", "d.md"]);
    // Asks for the very front, but "c.md" is pinned there, so "d.md" lands directly behind the
    // pinned tabs.
    state().reorderTabs(3, 0);
    expect(paths()).toEqual(["c.md", "d.md", "a.md", "b.md"]);
    // The pin outlives the closing: opened again, "c.md" returns to the front and not to the end.
    state().closeFile(at("c.md"));
    open("c.md");
    expect(paths()).toEqual(["c.md", "d.md", "a.md", "b.md"]);
  });

  it("closes several tabs only after asking for the unsaved ones", async () => {
    open("a.md", "b.md", "c.md", "d.md");
    state().closeFilesToRight(at("c.md"));
    expect(paths()).toEqual(["a.md", "b.md", "c.md"]);

    // Still held back by the editor, so the tab itself looks saved.
    const remove = registerEditorContentFlush(() => type("b.md", "typed"));
    // The question runs the flush first, so "b.md" turns out to be unsaved and no tab is closed
    // until the author has answered.
    state().closeOtherFiles(at("a.md"));
    remove();
    expect(state().pendingBulkClose).toEqual({ action: "other", keepPath: at("a.md"), dirtyPaths: [at("b.md")] });

    // A save that fails keeps the whole group open, also "c.md", which had nothing to save, and
    // the question can be answered again.
    changed = { writeFile: async () => false };
    await state().confirmBulkClose(true);
    expect(paths()).toEqual(["a.md", "b.md", "c.md"]);
    changed = {};
    await state().confirmBulkClose(true);
    expect(state()).toMatchObject({ pendingBulkClose: null, activeFilePath: at("a.md") });
    expect(paths()).toEqual(["a.md"]);
    expect(onDisk("b.md")).toBe("typed");
    // "d.md" was closed first, by the step to the right; then "b.md" and "c.md" went in the order
    // of their tabs.
    expect(state().recentlyClosed.map(({ name }) => name)).toEqual(["c.md", "b.md", "d.md"]);
  });
});

describe("saving", () => {
  it("writes what editors hold back, and keeps what is typed meanwhile as unsaved", async () => {
    open("a.md", "b.md");
    type("b.md", "b2");
    const remove = registerEditorContentFlush(() => type("a.md", "held back"));
    changed = {
      async writeFile(path, text) {
        // Typed after the save has taken "b2" and before it ends. The file gets "b2", but the tab
        // already holds "b3".
        if (path === at("b.md")) type("b.md", "b3");
        writeFileSync(path, text);
        return true;
      },
    };
    // "b.md" counts as failed although it was written, because the tab is still unsaved
    // afterwards.
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [at("b.md")] });
    remove();
    expect([onDisk("a.md"), onDisk("b.md")]).toEqual(["held back", "b2"]);
    expect(tabOf("b.md")).toMatchObject({ content: "b3", savedContent: "b2" });
  });

  it("leaves a file alone that somebody else changed, until the author decides", async () => {
    open("a.md", "b.md");
    type("a.md", "mine");
    write("a.md", "theirs");
    // The last argument is what the tab had saved before the file was read. It still matches, so
    // the conflict comes from the typed text alone.
    state().reconcileExternalFile(at("a.md"), "theirs", "a.md");
    // Saving everything passes over a tab with an open conflict, whereas saving this one file,
    // below, counts as the author's decision.
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [at("a.md")] });
    expect(onDisk("a.md")).toBe("theirs");

    expect(await state().saveFile(at("a.md"))).toBe(true);
    expect(onDisk("a.md")).toBe("mine");
    type("a.md", "mine again");
    // The decision has also ended the conflict, so later changes are saved with the others again.
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [] });

    write("b.md", "theirs");
    state().markExternalChange(at("b.md"), "changed");
    await state().reloadFile(at("b.md"));
    expect(tabOf("b.md")).toMatchObject({ content: "theirs", savedContent: "theirs", externalState: undefined });
  });

  it("takes its own save for nobody else's, however many are asked for at once", async () => {
    open("a.md");
    // The three texts are typed and their saves started before one of them is awaited.
    const saves = ["一", "一二", "一二三"].map((text) => {
      type("a.md", text);
      return state().saveFile(at("a.md"));
    });
    // When the first save ends, the tab already holds newer words, hence false. The later ones end
    // with "一二三" on the disk.
    expect(await Promise.all(saves)).toEqual([false, true, true]);
    expect([onDisk("a.md"), tabOf("a.md")?.externalState]).toEqual(["一二三", undefined]);
  });

  it("writes over no change from outside that the author has not decided about", async () => {
    open("a.md", "b.md", "c.md");
    for (const file of ["a.md", "b.md"]) type(file, "mine");
    // Nobody tells the store about these changes: the save itself has to notice that the disk no
    // longer holds what the tab expects.
    write("a.md", "theirs");
    rmSync(at("b.md"));
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [at("a.md"), at("b.md")] });
    // A deleted file is not created again without a decision.
    expect([onDisk("a.md"), existsSync(at("b.md"))]).toEqual(["theirs", false]);
    expect(tabOf("a.md")).toMatchObject({ content: "mine", externalState: "changed" });
    expect(tabOf("b.md")).toMatchObject({ content: "mine", externalState: "deleted" });

    // The decision holds for the change that it was asked about, not for the next one.
    for (const file of ["a.md", "b.md"]) state().keepLocalVersion(at(file));
    write("a.md", "theirs again");
    // The tab of "a.md" has decided about "theirs" and finds "theirs again", so it is asked anew.
    // "b.md" expects a missing file and finds just that, so it is written.
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [at("a.md")] });
    expect([onDisk("a.md"), onDisk("b.md")]).toEqual(["theirs again", "mine"]);
    state().keepLocalVersion(at("a.md"));
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [] });
    expect(onDisk("a.md")).toBe("mine");

    write("c.md", "theirs");
    // The tab has nothing unsaved, so the disk wins: the save succeeds by taking over the other
    // text and writes nothing back.
    expect(await state().saveFile(at("c.md"))).toBe(true);
    expect([onDisk("c.md"), tabOf("c.md")?.content]).toEqual(["theirs", "theirs"]);
  });

  // One way in which a file and its tab can differ. The tab starts with the text "old" as saved.
  interface DiskChange {
    name: string;
    /**
     * What was read from the file.
     */
    disk: string;
    /** What the tab has got, or what its editor still holds back. */
    typed?: string;
    held?: string;
    /**
     * A conflict that the tab has from earlier.
     */
    before?: "changed" | "deleted";
    /**
     * The saved text from before the file was read; "old" if left out, which means that no save
     * came between.
     */
    expected?: string;
    /** Afterwards. */
    content: string;
    /**
     * Left out where the tab must end without any `externalState`.
     */
    conflict?: "changed";
  }
  // In the fifth case the file was read while "a" was the saved text, but the tab has saved "old"
  // since. The two differ, so "a" may be outdated and becomes a conflict, though nothing is
  // unsaved. In the last case the disk is back at "old", the saved text, so the earlier mark is
  // removed.
  it.each<DiskChange>([
    { name: "a clean tab takes the text", disk: "new", content: "new" },
    { name: "a tab with typed text keeps it", typed: "typed", disk: "new", content: "typed", conflict: "changed" },
    { name: "so does an editor", held: "typed", disk: "new", content: "typed", conflict: "changed" },
    { name: "the same text is no conflict", typed: "new", disk: "new", content: "new" },
    { name: "an older text than the last save", expected: "a", disk: "a", content: "old", conflict: "changed" },
    { name: "a change that was taken back", before: "changed", disk: "old", content: "old" },
  ])(
    "of a file that changed on the disk: $name",
    ({ disk, typed, held, before, expected = "old", content, conflict }) => {
      // No file is written for these cases, since `reconcileExternalFile` gets the disk's text as
      // an argument.
      state().openFile(at("a.md"), "a.md", "old");
      if (typed) type("a.md", typed);
      if (before) state().markExternalChange(at("a.md"), before);
      // Called from inside `reconcileExternalFile`, before it compares, so held text counts as
      // typed.
      const remove = registerEditorContentFlush(() => held && type("a.md", held));
      state().reconcileExternalFile(at("a.md"), disk, expected);
      remove();
      expect(tabOf("a.md")).toMatchObject({ content, externalState: conflict });
    },
  );
});

describe("from one opening to the next", () => {
  it("opens the same tabs, without those that are gone", async () => {
    open("a.md", "b.md", "c.md");
    state().togglePinTab(at("c.md"));
    state().openFile(at("p.png"), "p.png", "", { kind: "image" });
    // Brings the tab to the front, so that the active file to come back is neither the first nor
    // the last; the empty text is ignored.
    state().openFile(at("a.md"), "a.md", "");
    state().updateFileViewport(at("a.md"), { selectionStart: 1, selectionEnd: 2, scrollTop: 300 });
    enter(join(home, "another"));
    expect(state().openFiles).toEqual([]);

    write("a.md", "new on the disk");
    rmSync(at("b.md"));
    enter(project);
    await state().restoreProjectTabs(project);
    // The pinned "c.md" leads. "b.md" was deleted and "p.png" was never written to the disk, so
    // neither comes back.
    expect(paths()).toEqual(["c.md", "a.md"]);
    expect(tabOf("a.md")).toMatchObject({ content: "new on the disk", scrollTop: 300 });
    expect(state()).toMatchObject({ activeFilePath: at("a.md"), mainView: "files" });
    expect([...state().pinnedPaths]).toEqual([at("c.md")]);
    // The stored session has shrunk too and no longer names the two missing files.
    expect(loadProjectSession(project)?.openFiles).toHaveLength(2);
  });

  it("brings back what could not be saved, until the author has decided", async () => {
    // Whether a copy of the file's unsaved text lies in the project, in whatever subfolder.
    const kept = (file: string) =>
      readdirSync(at(".brimel/unsaved"), { recursive: true }).some((copy) => String(copy).endsWith(`/${file}`));
    open("a.md", "卷一/b.md", "c.md", "d.md", "e.md");
    for (const file of ["a.md", "卷一/b.md", "c.md", "d.md"]) type(file, "mine");
    for (const file of ["a.md", "c.md", "d.md"]) write(file, "theirs");
    rmSync(at("卷一/b.md"));
    await state().saveAllOpenFiles();
    // The four that could not be saved have a copy; "e.md" has nothing unsaved and gets none.
    expect(["a.md", "卷一/b.md", "c.md", "d.md", "e.md"].map(kept)).toEqual([true, true, true, true, false]);
    type("a.md", "mine, and more");
    await state().saveAllOpenFiles();
    // Taking the disk's text and closing the tab are both decisions against the own text, so the
    // copies go.
    await state().reloadFile(at("c.md"));
    state().closeFile(at("d.md"));
    expect([kept("c.md"), kept("d.md")]).toEqual([false, false]);

    // The process is killed, and the window has forgotten its tabs.
    localStorage.clear();
    enter(project);
    await state().restoreProjectTabs(project);
    // A backup or a sync program touches the file.
    await reconcileTab(window.store, at("a.md"));
    // The file still holds "theirs", the text the conflict is about. Finding it there again must
    // not pass for a change that was taken back.
    expect(tabOf("a.md")).toMatchObject({ content: "mine, and more", externalState: "changed", othersText: "theirs" });
    expect(tabOf("卷一/b.md")).toMatchObject({ content: "mine", externalState: "deleted" });
    expect(paths()).toHaveLength(2);
    expect(await state().saveFile(at("a.md"))).toBe(true);
    expect(await state().saveFile(at("卷一/b.md"))).toBe(true);
    expect([onDisk("a.md"), onDisk("卷一/b.md")]).toEqual(["mine, and more", "mine"]);
    // Once the text is in the file itself, its copy is dropped.
    expect([kept("a.md"), kept("卷一/b.md")]).toEqual([false, false]);
  });

  it("brings back what an author who saves by hand had not saved, and asks only where others have written", async () => {
    open("a.md", "b.md");
    for (const file of ["a.md", "b.md"]) type(file, "mine");
    // No save is tried here; the copies are made for text that is simply unsaved.
    state().keepUnsavedCopies();
    write("b.md", "theirs");
    enter(project);
    // The tab is already open and clean when the copies come back, so the kept text has to be laid
    // over it.
    open("a.md");
    await state().restoreProjectTabs(project);
    expect(tabOf("a.md")).toMatchObject({ content: "mine", savedContent: "a.md" });
    // "a.md" holds what it held when the author began to type, so it is unsaved without a
    // conflict. "b.md" has changed since and needs a decision.
    expect([tabOf("a.md")?.externalState, tabOf("b.md")?.externalState]).toEqual([undefined, "changed"]);
    expect(await state().saveAllOpenFiles()).toEqual({ failed: [at("b.md")] });
    expect([onDisk("a.md"), onDisk("b.md")]).toEqual(["mine", "theirs"]);
  });

  it("keeps what the author opens and types before the tabs are back", async () => {
    open("a.md", "b.md", "c.md");
    enter(project);
    // Opened after the reset and before the restoring, so it is not part of the stored session and
    // ends up behind its tabs.
    open("d.md");
    changed = {
      async readFile(path) {
        if (path === at("b.md")) {
          // The author opens the very file whose text is being read for its tab. That text arrives
          // later and must not replace the typed one.
          state().openFile(path, "b.md", "b.md");
          type("b.md", "typed");
        }
        return readFileSync(path, "utf8");
      },
    };
    await state().restoreProjectTabs(project);
    expect(paths()).toEqual(["a.md", "b.md", "c.md", "d.md"]);
    expect(tabOf("b.md")).toMatchObject({ content: "typed", savedContent: "b.md" });
    // The file the author turned to last stays in front, not "c.md", which the session had there.
    expect(state().activeFilePath).toBe(at("b.md"));
  });

  it("takes no page from the author who has turned to it, and waits for no Word file", async () => {
    open("a.md");
    state().openFile(at("旧稿.docx"), "旧稿.docx", "<p>旧稿</p>", { kind: "docx" });
    enter(project);
    const word = answeredLater<[string], string | null>();
    changed = { docxToHtml: word.request };
    // Turning to the page that is already active counts as a choice as well, so the restored tabs
    // do not bring the files into view.
    state().setActivePage(state().activePage);
    // Ends although the preview has not been answered; otherwise the test would wait here for
    // ever.
    await state().restoreProjectTabs(project);
    expect(paths()).toEqual(["a.md", "旧稿.docx"]);
    expect(state().mainView).toBe("page");
    await word.asked[0]?.answer("<p>新稿</p>");
    // The preview fills both texts, so a late arrival does not make the tab look unsaved.
    expect(tabOf("旧稿.docx")).toMatchObject({ content: "<p>新稿</p>", savedContent: "<p>新稿</p>" });
  });

  it("ends when another project opens", async () => {
    open("a.md", "b.md");
    const another = join(home, "another");
    enter(project);
    changed = {
      async readFile() {
        // The project changes while the first file is being read, so the text that follows belongs
        // to a project that is no longer open.
        enter(another);
        return "text";
      },
    };
    await state().restoreProjectTabs(project);
    expect(state().openFiles).toEqual([]);
    // The broken-off restoring must neither shorten the stored session nor write one for the other
    // project.
    expect(loadProjectSession(project)?.openFiles).toHaveLength(2);
    expect(loadProjectSession(another)).toBeNull();
  });

  it("writes a scrolled tab a few times a second at most", () => {
    vi.useFakeTimers();
    open("a.md");
    const write = vi.spyOn(localStorage, "setItem");
    // 60 steps of 10 ms are 600 ms of scrolling, for which three writes are the limit.
    for (let step = 1; step <= 60; step++) {
      state().updateFileViewport(at("a.md"), { scrollTop: step });
      vi.advanceTimersByTime(10);
    }
    expect(write.mock.calls.length).toBeLessThanOrEqual(3);
    vi.advanceTimersByTime(1000);
    // The last position is written after the scrolling has stopped, so holding writes back loses
    // nothing.
    expect(loadProjectSession(project)?.openFiles[0]?.scrollTop).toBe(60);
    vi.useRealTimers();
  });

  it("takes only what is a session", () => {
    // The kind is unknown and the scroll position is a text: the first becomes "text", the second
    // is dropped, and the tab itself stays.
    const tab = { path: "/a", name: "a", kind: "markdown", scrollTop: "12" };
    // Not an object, another version, or a list of files that is no list: each gives null and no
    // half-filled session.
    for (const junk of [null, "text", { version: 2, openFiles: [] }, { version: 1, openFiles: {} }]) {
      expect(normalizeSnapshot(junk)).toBeNull();
    }
    // The tab "/b" has no name and is dropped. The active path and the pin that point to it go
    // with it, so "/a" becomes active, and the pin that is a number is dropped as well.
    const stored = { version: 1, openFiles: [{ path: "/b" }, tab], activeFilePath: "/b", pinnedPaths: ["/b", 1, "/a"] };
    expect(normalizeSnapshot(stored)).toEqual({
      version: 1,
      openFiles: [{ path: "/a", name: "a", kind: "text" }],
      activeFilePath: "/a",
      pinnedPaths: ["/a"],
    });
  });
});
