/*
 * Runs the chapter list of a real store against a project folder in a temporary home, and compares
 * three things: the files, the list in the window and the list stored in the project document.
 * Tests change files as the author, an agent or another program would, have the list refreshed,
 * wait for the write-back and then look at who holds which title, summary and episode. The desktop
 * calls for writing the list and reading a file go through replaceable variables, which lets a
 * test count them, refuse them or slip another write in front.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, parse } from "node:path";
import { type BrimelDesktop, chaptersByEpisode, type RedactedModelConfig } from "@tessary/shared-contracts";
import fc from "fast-check";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { createAppStore } from "../app-store";
import { installProjectSubscription } from "../project/project-subscription";
import { refreshChapterList } from "../project/refresh-document";
import { useToastStore } from "../toasts";
import { listNovelTextModelRefs } from "./text-model-choices";

let home: string;
let project: string;
/**
 * Hides the global of the same name in this module: here it is the running application with its
 * store and its desktop.
 */
let window: StoreInMemory;
let sync: BrimelDesktop["syncChaptersMeta"];
let read: BrimelDesktop["readFile"];

async function start() {
  window = await startStoreInMemory(home, (desktop) => {
    sync = vi.fn(desktop.syncChaptersMeta);
    read = vi.fn(desktop.readFile);
    // The closures look the variables up at each call, so a test that assigns another `sync` later
    // still reaches the store that was built here.
    return { syncChaptersMeta: (...args) => sync(...args), readFile: (path) => read(path) };
  });
  installProjectSubscription(window.store);
}
/**
 * The project is closed while the application still runs, and only then does the application quit.
 * The restart test uses this pair too, on the same home.
 */
async function end() {
  await state().closeProject();
  window.application.quit();
}

// Toasts live in a store shared by the whole module and would otherwise carry over from one test
// to the next.
beforeEach(async () => {
  useToastStore.setState({ toasts: [] });
  // The temporary folder can be a symbolic link, as on macOS. With the resolved path, paths built
  // here equal those that the application reports.
  home = realpathSync(mkdtempSync(join(tmpdir(), "chapter-slice-")));
  project = join(home, "Documents", "Tessary", "长夜");
  await start();
});
afterEach(async () => {
  await end();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const titles = () => state().novelChapters.map(({ title }) => title);
/**
 * Asks the desktop for the document instead of the store, so it shows what was really written.
 */
const storedChapters = async () => (await window.desktop.loadProjectDocument(project))?.novel?.chapters ?? [];

async function openBook(chapters: number) {
  makeSampleProject({ folder: project, chapters, charactersPerChapter: 60 });
  await open();
}

/**
 * Separate from `openBook` for tests that lay out their own files first. Opening can resolve
 * before the document has reached the store, hence the wait for hydration.
 */
async function open() {
  await state().openProject({ path: project, name: "长夜", type: "novel" });
  await expect.poll(() => state().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
  await settled();
}

/** The list is written back behind the scenes: what was asked of the document before has been answered then. */
async function settled() {
  for (let round = 0; round < 3; round++) await window.desktop.loadProjectMeta(project);
}

it("keeps what is noted of every chapter of a long book, and writes nothing while nothing changes", async () => {
  await openBook(600);
  const before = await storedChapters();
  expect(before).toHaveLength(600);
  expect(titles()).toEqual(before.map(({ title }) => title));

  // Writes made while the book was being opened do not count below.
  vi.mocked(sync).mockClear();
  const changed = before[3]?.sections[0]?.content_file ?? "";
  // Characters are counted without white space, front matter and heading included: 3 + 6 + 1 + 3
  // for the front matter, 2 for the heading and 4 for the sentence make 19.
  writeFileSync(join(project, changed), "---\norder: 3\n---\n# 改\n\n雨停了。");
  await refreshChapterList(window.store, project);
  await expect.poll(async () => (await storedChapters())[3]?.sections[0]?.word_count).toBe(19);
  // A second reading of the same files has to find nothing new, so the count of writes below stays
  // at 1.
  await refreshChapterList(window.store, project);
  await settled();
  expect(sync).toHaveBeenCalledTimes(1);
  // A text crosses over to the window when the author opens it.
  expect(read).not.toHaveBeenCalled();
  expect((await storedChapters()).map(({ title, summary }) => [title, summary])).toEqual(
    before.map(({ title, summary }, place) => [place === 3 ? "改" : title, summary]),
  );
});

// Compares the list reached step by step, through saves and outside changes, with the one that a
// complete reading gives.
it("holds what a full reading would find, after every save of a new heading", async () => {
  await openBook(5);
  const files = readdirSync(join(project, "chapters")).map((name) => join(project, "chapters", name));
  // Saving by the author goes through open files, so all of them are opened first.
  for (const path of files) state().openFile(path, "", readFileSync(path, "utf8"));
  // "author" is listed twice and is therefore drawn about two times out of three. An order is a
  // number from 0 to 3, or null for a file without front matter.
  const change = fc.record({
    path: fc.constantFrom(...files),
    heading: fc.constantFrom("# 灯\n", "# 雨\n", "# 桥 #\n", ""),
    order: fc.option(fc.nat(3)),
    by: fc.constantFrom("author", "author", "other"),
  });
  // The project is not rebuilt between runs: each one starts from the files that the run before
  // left. The RUNS variable sets another number of runs than 15.
  await fc.assert(
    fc.asyncProperty(fc.array(change, { minLength: 1, maxLength: 6 }), async (changes) => {
      for (const { path, heading, order, by } of changes) {
        // The text is filled up to 40 characters without white space, so its length never changes
        // between saves. With order 2 and the heading "# 灯" the head has 15, and 25 follow.
        const head = `${order === null ? "" : `---\norder: ${order}\n---\n`}${heading}`;
        // How long the others are by now is found with the next full reading.
        const text = head + "灯".repeat(40 - head.replace(/\s/g, "").length);
        if (by === "author") {
          state().updateFileContent(path, text);
          expect(await state().saveFile(path)).toBe(true);
        } else {
          // The open file is reloaded as well, so that the editor does not go on with the text
          // from before the outside change.
          writeFileSync(path, text);
          await state().reloadFile(path);
          await refreshChapterList(window.store, project);
        }
      }
      await state().whenChaptersWritten();
      await settled();
      // Taken before the full reading, which could otherwise repair a difference unnoticed.
      const shown = state().novelChapters;
      await refreshChapterList(window.store, project);
      expect(shown).toEqual(state().novelChapters);
      await state().whenChaptersWritten();
      expect((await storedChapters()).map(({ id, title }) => [id, title])).toEqual(
        shown.map(({ id, title }) => [id, title]),
      );
    }),
    { numRuns: Number(process.env.RUNS ?? 15) },
  );
}, 60_000);

// An empty list is shown but not stored, because storing it would take the chapters out of the
// document. Once the folder is back, the titles are there again.
it("shows an empty list while the folder is away, and does not write it", async () => {
  await openBook(3);
  const before = await storedChapters();
  renameSync(join(project, "chapters"), join(project, "away"));
  await refreshChapterList(window.store, project);
  expect(state().novelChapters).toEqual([]);
  await settled();
  expect(await storedChapters()).toEqual(before);
  renameSync(join(project, "away"), join(project, "chapters"));
  await refreshChapterList(window.store, project);
  expect(titles()).toEqual(before.map(({ title }) => title));
});

it("leaves every chapter its plan and notes when another program renames their files, also while the project is closed", async () => {
  await openBook(5);
  const before = await storedChapters();
  const folder = join(project, "chapters");
  const files = () => readdirSync(folder).sort();
  /** Each text gets the number of the next one. */
  const renumber = () => {
    // Goes from the last name to the first, so that each target is free: 05 becomes 06 before 04
    // becomes 05. The other way round, a rename would replace the next text.
    for (const name of files().reverse()) {
      const next = name.replace(/\d+/, (number) => String(Number(number) + 1).padStart(2, "0"));
      renameSync(join(folder, name), join(folder, next));
    }
  };
  // Titles and summaries must come in the old order, while the episodes must point to the new file
  // names, also in their order.
  const expectNotes = async () => {
    const document = (await window.desktop.loadProjectDocument(project)) ?? {};
    const chapters = (await storedChapters()).map(({ title, summary }) => [title, summary]);
    expect(chapters).toEqual(before.map(({ title, summary }) => [title, summary]));
    expect([...chaptersByEpisode(document).values()]).toEqual(files().map((name) => parse(name).name));
  };
  renumber();
  await refreshChapterList(window.store, project);
  await settled();
  await expectNotes();

  // Some programs copy a file first, and delete it later.
  const [, second = ""] = files();
  const copy = second.replace("-", "-新");
  // The refresh before the deletion lets the list see both files with the same text. The notes
  // must end up with the copy once the other is gone.
  copyFileSync(join(folder, second), join(folder, copy));
  await refreshChapterList(window.store, project);
  await settled();
  rmSync(join(folder, second));
  await refreshChapterList(window.store, project);
  await settled();
  await expectNotes();

  // The document does not know yet how long the text is by now.
  const [first = ""] = files();
  await window.desktop.writeFile(join(folder, first), `${readFileSync(join(folder, first), "utf8")}雨停了。\n`);
  // With the project closed, nobody follows the renaming. The reading at the next opening has to
  // match the new names with the stored chapters.
  await state().closeProject();
  renumber();
  await state().openProject({ path: project, name: "长夜", type: "novel" });
  await expect.poll(() => state().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
  await settled();
  await expectNotes();
});

// Here the copy holds the text as it was noted, and the file with the old name holds a longer one.
// Name goes before text: the three chapters keep their ids, summaries and episodes, and the copy
// is added as a fourth.
it("leaves a chapter its notes when its former text lies beside it as a conflicted copy", async () => {
  await openBook(3);
  const before = (await storedChapters()).map(({ id, summary }) => [id, summary]);
  const [first = ""] = readdirSync(join(project, "chapters")).sort();
  const file = join(project, "chapters", first);
  copyFileSync(file, file.replace(".md", " (conflicted copy).md"));
  writeFileSync(file, `${readFileSync(file, "utf8")}雨停了。\n`);
  await refreshChapterList(window.store, project);
  await settled();
  const after = (await storedChapters()).map(({ id, summary }) => [id, summary]);
  expect(after).toHaveLength(4);
  expect(after).toEqual(expect.arrayContaining(before));
  expect(Object.values((await window.desktop.loadProjectDocument(project))?.novel?.episode_chapters ?? {})).toEqual(
    before.map(([id]) => id),
  );
});

it("leaves every text its notes when files that are called by number alone are numbered anew", async () => {
  await openBook(6);
  const folder = join(project, "chapters");
  const files = () => readdirSync(folder).sort();
  // Stands in for the outer `read` within this test and takes a file name instead of a path.
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  /** By the text's heading: what is noted of it, and the episode that it tells. */
  const notes = async () => {
    const document = await window.desktop.loadProjectDocument(project);
    // Turned round from episode to chapter into chapter to episode, since the rows below start
    // from the chapter.
    const episodes = new Map([...chaptersByEpisode(document ?? {})].map(([episode, id]) => [id, episode]));
    const summaries = new Map(document?.novel?.chapters.map(({ id, summary }) => [id, summary]));
    return files().map((name) => {
      const { name: id } = parse(name);
      return [/^# .*/m.exec(read(name))?.[0], summaries.get(id), episodes.get(id)];
    });
  };
  const before = await notes();
  const [first, , third, ...others] = before;

  // Renames in two rounds, first to names that nobody else uses, because the new numbers overlap
  // the old ones and a direct rename could replace a file not yet moved.
  const number = (names: string[], from = 1) => {
    for (const name of names) renameSync(join(folder, name), join(folder, `${name}.moving`));
    for (const [place, name] of names.entries()) {
      renameSync(join(folder, `${name}.moving`), join(folder, `${String(place + from).padStart(2, "0")}.md`));
    }
  };
  const expectNotes = async (expected: unknown[]) => {
    await refreshChapterList(window.store, project);
    await state().whenChaptersWritten();
    await settled();
    expect(await notes()).toEqual(expected);
  };
  number(files());
  await expectNotes(before);
  // Shifts 01 to 06 on to 02 to 07, so almost every name now belongs to the text before it.
  number(files(), 2);
  await expectNotes(before);

  // One is deleted and the gap closed, while another is written on.
  rmSync(join(folder, "03.md"));
  writeFileSync(join(folder, "05.md"), `${read("05.md")}雨停了。\n`);
  // The files run from 02 to 07 here. Without 03, which is the second text, the other five become
  // 01 to 05, and the edited 05 becomes 03.
  number(files());
  await expectNotes([first, third, ...others]);

  // The texts from the second on move to 03 and beyond, which leaves 02 for a new one.
  number(files().slice(1), 3);
  writeFileSync(join(folder, "02.md"), "# 新的一章\n\n雨停了。\n");
  const freeEpisode = before[1]?.[2];
  // The new text gets no summary, but it does take the episode that the deleted chapter had told.
  await expectNotes([first, ["# 新的一章", undefined, freeEpisode], third, ...others]);
});

// The three headings are a number with a shared title, a number alone, and one title for all. None
// of them tells a text from its neighbours after renumbering.
it.each(["第%章 灯", "第%章", "灯"])(
  "leaves every text its notes where another program numbers files and headings anew: %s",
  async (heading) => {
    const folder = join(project, "chapters");
    // Some are equally long, as in any long book.
    const texts = Array.from({ length: 24 }, (_, at) => `${at}。`.padEnd(((at * 7) % 10) + 20, "灯"));
    // Builds the folder from scratch with the number in both file name and heading, so one
    // inserted text changes the name and the first line of those behind it.
    const write = () => {
      rmSync(folder, { recursive: true, force: true });
      mkdirSync(folder, { recursive: true });
      for (const [place, text] of texts.entries()) {
        const number = String(place + 1);
        writeFileSync(join(folder, `${number.padStart(3, "0")}.md`), `# ${heading.replace("%", number)}\n\n${text}\n`);
      }
    };
    makeSampleProject({ folder: project, chapters: 1, charactersPerChapter: 60 });
    write();
    await open();
    // Each summary is the text itself, so the end result shows directly whose notes a chapter has
    // received.
    const noted = state().novelChapters.map(({ id }, at) => ({ id, summary: texts[at] }));
    await window.desktop.syncChaptersMeta(project, noted);
    // The summaries were written past the store. Naming the document as changed makes the store
    // take them in.
    await refreshChapterList(window.store, project, ["project.yaml"]);

    // The insertion moves text 8 and those after it one place on. The removal at place 15 then
    // hits the former text 14, so only 8 to 13 stay shifted and the list has 24 entries again.
    texts.splice(8, 0, "新写的一章。");
    texts.splice(15, 1);
    write();
    await refreshChapterList(window.store, project);
    await state().whenChaptersWritten();
    const summaries = (await storedChapters()).map(({ summary }) => summary);
    expect(summaries).toEqual(texts.map((text) => (text === "新写的一章。" ? undefined : text)));
  },
);

// Without headings, the length is what is left to tell the texts apart.
it("tells chapters without headings that were numbered anew from those that were all edited", async () => {
  await openBook(6);
  const folder = join(project, "chapters");
  const files = () => readdirSync(folder).sort();
  const write = (lengths: number[]) => {
    for (const [place, name] of files().entries()) writeFileSync(join(folder, name), "灯".repeat(lengths[place] ?? 0));
  };
  const update = async () => {
    await refreshChapterList(window.store, project);
    await state().whenChaptersWritten();
    await settled();
  };
  const notes = async () => (await storedChapters()).map(({ id, summary }) => [id, summary]);
  const before = await notes();
  write([10, 20, 30, 40, 50, 60]);
  await update();
  // Each chapter is titled with its own id, so that no title from the sample book points to a
  // certain text.
  const called = (await storedChapters()).map(({ id }) => ({ id, title: id }));
  await window.desktop.syncChaptersMeta(project, called);
  await refreshChapterList(window.store, project, ["project.yaml"]);
  // All texts but the third grow by one character. The third goes from 30 to 50, the former length
  // of the fifth, and this single match must not move any notes.
  write([11, 21, 50, 41, 51, 61]);
  await update();
  expect(await notes()).toEqual(before);

  // Now the first two have exactly exchanged their lengths, 11 and 21, while the others stay as
  // they were. That counts as renumbering, and the two summaries change places.
  write([21, 11, 50, 41, 51, 61]);
  await update();
  const [first, second, ...others] = before;
  // Compared by id, so the order of the list does not matter here.
  expect(Object.fromEntries(await notes())).toEqual(
    Object.fromEntries([[first?.[0], second?.[1]], [second?.[0], first?.[1]], ...others]),
  );
});

it("leaves the summary that an agent writes while the chapter's new heading is on its way", async () => {
  await openBook(3);
  const [first, ...others] = await storedChapters();
  const path = join(project, first?.sections[0]?.content_file ?? "");
  const send = sync;
  // Works once: it puts the real call back, lets the agent's list through and only then passes on
  // the store's request, which was made before the agent wrote.
  sync = async (...request) => {
    sync = send;
    await send(project, [{ id: first?.id ?? "", summary: "灯灭了。" }, ...others.map(({ id }) => ({ id }))]);
    return send(...request);
  };
  writeFileSync(path, "# 改\n\n雨停了。");
  await refreshChapterList(window.store, project);
  await state().whenChaptersWritten();
  // Both changes survive: the title comes from the store's request, the summary from the agent.
  expect((await storedChapters())[0]).toMatchObject({ title: "改", summary: "灯灭了。" });
});

it("leaves the chapter that an agent registers while an older list is on its way", async () => {
  await openBook(3);
  const [first, ...others] = (await storedChapters()).map(({ id }) => ({ id }));
  const added = { id: "第04章", title: "雨夜", sort_order: 3, summary: "灯灭了。" };
  const send = sync;
  // The store's request was put together with three chapters. The agent's file and its entry
  // arrive just before it, and the shorter list must not remove them.
  sync = async (...request) => {
    sync = send;
    writeFileSync(join(project, "chapters", "第04章.md"), "# 雨夜\n\n灯灭了。\n");
    await send(project, [first ?? added, ...others, added]);
    return send(...request);
  };
  writeFileSync(join(project, "chapters", `${first?.id}.md`), "# 改\n\n雨停了。");
  await refreshChapterList(window.store, project);
  await state().whenChaptersWritten();
  expect((await storedChapters()).map(({ title, summary }) => [title, summary])).toEqual([
    ["改", expect.any(String)],
    ...others.map(() => [expect.any(String), expect.any(String)]),
    ["雨夜", "灯灭了。"],
  ]);
});

// The request on its way still names the old id, whose file has gone by the time it arrives. The
// store has to recover by itself, so no toast may appear.
it("reads a chapter anew that gets another name while the list is on its way, without a word", async () => {
  await openBook(3);
  const [first, ...others] = await storedChapters();
  if (!first) throw new Error("There are no chapters");
  const file = (id: string) => join(project, "chapters", `${id}.md`);
  const send = sync;
  sync = async (...request) => {
    sync = send;
    renameSync(file(first.id), file("新名"));
    const sections = first.sections.map((section) => ({ ...section, content_file: "chapters/新名.md" }));
    await send(project, [{ ...first, id: "新名", sections }, ...others.map(({ id }) => ({ id }))]);
    return send(...request);
  };
  const { title, summary } = first;
  // The heading stays the same, so the new length alone shows that the file was read again under
  // its new name.
  const text = `---\norder: 1\n---\n# ${title}\n\n雨停了。`;
  writeFileSync(file(first.id), text);
  await refreshChapterList(window.store, project);
  await expect
    .poll(async () => (await storedChapters())[0])
    .toMatchObject({ id: "新名", title, summary, sections: [{ word_count: text.replace(/\s/g, "").length }] });
  expect(useToastStore.getState().toasts).toEqual([]);
});

it("gives a chapter that was away its notes back, also after a restart, and none to another text of that name", async () => {
  await openBook(3);
  const before = await storedChapters();
  const [first, second] = before.map(({ sections }) => join(project, sections[0]?.content_file ?? ""));
  if (!first || !second) throw new Error("There are no chapters");
  const update = async () => {
    await refreshChapterList(window.store, project);
    await state().whenChaptersWritten();
  };
  renameSync(first, join(home, "away"));
  // The first chapter leaves the list in a write of its own, before the second does, so what is
  // kept of it must outlast another write.
  await update();
  rmSync(second);
  await update();
  expect(await storedChapters()).toHaveLength(1);
  // A new application on the same home knows only what was stored, so the notes of absent chapters
  // must come from disk.
  await end();
  await start();
  await open();
  renameSync(join(home, "away"), first);
  // Has the old name but 9 characters, another length than the one noted for the former text, and
  // therefore begins without a summary.
  writeFileSync(second, "# 新的一章\n\n雨停了。\n");
  await update();
  const summaries = Object.fromEntries((await storedChapters()).map(({ id, summary }) => [id, summary]));
  const expected = before.map(({ id, summary }, place) => [id, place === 1 ? undefined : summary]);
  expect(summaries).toEqual(Object.fromEntries(expected));
});

it("takes over what was restored in the document instead of writing over it", async () => {
  await openBook(3);
  const document = join(project, "project.yaml");
  const [first, second] = await storedChapters();
  // Makes an older state of the document: another title for the first chapter and a lower version.
  const old = readFileSync(document, "utf8")
    .replaceAll(first?.title ?? "", "旧题")
    .replace(/version: \d+/, "version: 1");
  writeFileSync(document, old);
  // The missing file gives the store a reason to write its list. Written from memory, that list
  // would bring back the newer title.
  rmSync(join(project, second?.sections[0]?.content_file ?? ""));
  // Nobody says that the document was restored as well.
  await refreshChapterList(window.store, project, [second?.sections[0]?.content_file ?? ""]);
  await expect.poll(() => titles()[0]).toBe("旧题");
  await expect.poll(async () => (await storedChapters()).length).toBe(2);
  expect((await storedChapters())[0]?.title).toBe("旧题");
});

it("tells the author when the list is refused, and writes it with the next change", async () => {
  await openBook(3);
  const [a, b, c] = titles();
  const real = sync;
  sync = async () => ({ ok: false, error: "disk full" });
  // Place 3 does not exist in a list of three, so this move does nothing.
  state().moveNovelChapter(0, 3);
  expect(titles()).toEqual([a, b, c]);
  // Taking out the first leaves b and c, and putting it in at 2 gives b, c, a, with the places
  // counted anew from 0.
  state().moveNovelChapter(0, 2);
  expect(state().novelChapters.map(({ title, sortOrder }) => [title, sortOrder])).toEqual([
    [b, 0],
    [c, 1],
    [a, 2],
  ]);
  // The list in the window keeps the new order although the document refused it. The author learns
  // of the refusal from the toast.
  await expect
    .poll(() => useToastStore.getState().toasts)
    .toMatchObject([{ level: "error", message: expect.stringContaining("disk full") }]);
  sync = real;
  // Reversing has no effect on the order, since the list is sorted by `sortOrder` again. The call
  // only sets off the write that brings b, c, a into the document.
  state().setNovelChapters([...state().novelChapters].reverse());
  await expect.poll(async () => (await storedChapters()).map(({ title }) => title)).toEqual([b, c, a]);
});

it("remembers the chosen model, and offers those that write prose", () => {
  const ref = { keyId: "k", modelId: "m" };
  state().setSelectedNovelRef(ref);
  // A second store on the same desktop starts from what was stored, which shows that the choice
  // outlives the first one.
  expect(createAppStore(window.desktop).getState().selectedNovelRef).toEqual(ref);
  state().setSelectedNovelRef(null);
  expect(createAppStore(window.desktop).getState().selectedNovelRef).toBeNull();

  const model = (id: string, changes = {}) => ({ id, alias: `${id}!`, enabled: true, capability: "text", ...changes });
  const keys = [
    { id: "k1", name: "甲", protocol: "anthropic", models: [model("a"), model("off", { enabled: false })] },
    { id: "k2", name: "乙", protocol: "antigravity-cli", models: [model("b"), model("x", { capability: "image" })] },
  ] as RedactedModelConfig["keys"];
  // The disabled model and the image model drop out in both lists. Model b is missing here only
  // because of its key's protocol, and `includeCli` brings it in.
  expect(listNovelTextModelRefs(keys)).toEqual([
    { ref: { keyId: "k1", modelId: "a" }, label: "甲 - a!", protocol: "anthropic" },
  ]);
  expect(listNovelTextModelRefs(keys, { includeCli: true }).map(({ label }) => label)).toEqual(["甲 - a!", "乙 - b!"]);
});
