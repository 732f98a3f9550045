/*
 * Runs the close guard with a store and a project folder on the real disk. The callback that the
 * guard registers is kept as askToClose, and calling it plays the window being asked to close. The
 * verdict shows in the mocks confirmClose and declineClose, while a third mock answers in place of
 * the confirm dialog. Tests make saving fail or change midway through `outside`, then look at the
 * verdict, the dialog's message and the files.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { makeSampleProject } from "../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { registerEditorContentFlush } from "../store/file-tabs/editor-flush";
import { installProjectSubscription } from "../store/project/project-subscription";
import { awaitBeforeClose } from "../store/saves-under-way";
import { useToastStore } from "../store/toasts";
import { installCloseGuard } from "./close-guard";
import { useConfirmStore } from "./dialogs/request-confirm";

let home: string;
let folder: string;
let running: StoreInMemory;
/**
 * Set when the guard registers its callback, so it can be called only after installCloseGuard has
 * run in the setup.
 */
let askToClose: () => unknown;
/** Takes the place of the main process while a test runs. */
let outside: {
  writeFile?: BrimelDesktop["writeFile"];
  saveProjectMeta?: BrimelDesktop["saveProjectMeta"];
  syncField?: BrimelDesktop["syncField"];
};
const confirmClose = vi.fn();
const declineClose = vi.fn();
const confirm = vi.fn();

beforeEach(async () => {
  useConfirmStore.setState({ requestConfirm: confirm });
  // Forgets the calls, but not an answer given with mockResolvedValue. A test that reaches the
  // dialog therefore sets its own.
  vi.clearAllMocks();
  outside = {};
  // The temporary folder may be a symbolic link on some systems; the resolved path keeps
  // comparisons of paths from failing over that.
  home = realpathSync(mkdtempSync(join(tmpdir(), "close-guard-")));
  running = await startStoreInMemory(home, (desktop) => ({
    confirmClose,
    declineClose,
    onBeforeClose(callback) {
      askToClose = callback;
      return () => undefined;
    },
    // `outside` is read at each call, not once at the start, so a test can replace or restore a
    // method while the store is already running.
    writeFile: (...args) => (outside.writeFile ?? desktop.writeFile)(...args),
    saveProjectMeta: (...args) => (outside.saveProjectMeta ?? desktop.saveProjectMeta)(...args),
    syncField: (...args) => (outside.syncField ?? desktop.syncField)(...args),
  }));
  installProjectSubscription(running.store);
  installCloseGuard(running.store);
  folder = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder, chapters: 1, charactersPerChapter: 100 });
  await state().openProject({ path: folder, name: "长夜", type: "novel" });
  // Edits to details and fields wait until the project's document is in the store.
  await expect.poll(() => state().projectDocumentHydrated).toBe(true);
});
afterEach(() => {
  // The application ends before its folder is removed from under it.
  running.application.quit();
  rmSync(home, { recursive: true });
});

/**
 * Asked anew each time, since a state read earlier does not show later changes.
 */
const state = () => running.store.getState();
const file = () => `${folder}/新章.md`;

/**
 * Leaves unsaved text in three places that are saved in different ways: a file tab, the project's
 * details and a creative field.
 */
function typeEverywhere() {
  state().openFile(file(), "新章.md", "");
  state().updateFileContent(file(), "雨停了。");
  state().updateProjectMeta({ logline: "守灯人" });
  state().updateField("creative_brief", { rawRequirement: "潮水每夜退三次" });
}

it("lets the window close once the last words are on the disk, also those typed during the save", async () => {
  typeEverywhere();
  const { writeFile } = running.desktop;
  // The first write takes itself out before it types more, so this happens once. The guard's first
  // round thus writes the shorter text, finds the tab unsaved again and writes the longer one in
  // its second round.
  outside.writeFile = async (path, content) => {
    outside.writeFile = undefined;
    state().updateFileContent(file(), "雨停了。她还站在桥上。");
    return writeFile(path, content);
  };
  // The second request comes while the first is being answered and returns at once, which is why
  // one confirmation is expected, not two.
  await Promise.all([askToClose(), askToClose()]);
  expect(confirmClose).toHaveBeenCalledOnce();
  expect(confirm).not.toHaveBeenCalled();
  expect(readFileSync(file(), "utf8")).toBe("雨停了。她还站在桥上。");
  const document = readFileSync(join(folder, "project.yaml"), "utf8");
  expect(document).toContain("守灯人");
  expect(document).toContain("潮水每夜退三次");
});

it("names what a full disk refuses, and closes only when the author accepts the loss", async () => {
  state().setPreferences({ locale: "zh-CN" });
  // Three forms of refusal, a false, a result that is not ok and an exception, must all reach the
  // author as names.
  outside = {
    writeFile: async () => false,
    saveProjectMeta: async () => ({ ok: false, error: "disk full" }),
    syncField: async () => {
      throw new Error("disk full");
    },
  };
  typeEverywhere();
  confirm.mockResolvedValue(false);
  await askToClose();
  // The details go by the project's name and come before the field, in the order in which the
  // guard collects them. The file is not among them: its text is kept in a copy and so is not
  // lost.
  const names = `${state().currentProject?.name}, 创作简报`;
  expect(confirm.mock.lastCall?.[0].message).toMatch(/^还没有存进文件：新章\.md。.+回到编辑器里/);
  expect(confirm.mock.lastCall?.[0].message).toContain(`无法保存：${names}。仍然关闭并丢失这些更改吗？`);
  expect(confirmClose).not.toHaveBeenCalled();
  expect(declineClose).toHaveBeenCalledOnce();
  expect(useToastStore.getState().toasts.at(-1)).toMatchObject({ level: "error", message: `保存失败：${names}` });

  confirm.mockResolvedValue(true);
  await askToClose();
  expect(confirmClose).toHaveBeenCalledOnce();

  // There is room again, and nobody has typed since.
  outside = {};
  confirm.mockClear();
  // The refused field has not changed since, so it gets to the disk only because the guard sends
  // refused fields again before its rounds of saving.
  await askToClose();
  expect(confirm).not.toHaveBeenCalled();
  expect(readFileSync(join(folder, "project.yaml"), "utf8")).toContain("潮水每夜退三次");
});

it("warns of no loss where another program changed the file, since the words come back", async () => {
  state().setPreferences({ locale: "zh-CN" });
  state().openFile(file(), "新章.md", "");
  state().updateFileContent(file(), "雨停了。");
  // Written past the store, as another program would do it. The save must then leave this text
  // alone.
  writeFileSync(file(), "天亮了。");
  confirm.mockResolvedValue(true);
  await askToClose();
  const { message, variant } = confirm.mock.lastCall?.[0] ?? {};
  // The message has two lines, one for what comes back and one that asks, so the dot has to match
  // a line break too.
  expect(message).toMatch(/^还没有存进文件：新章\.md。.+现在关闭吗？$/s);
  // The danger look is kept for a real loss, and here the copy holds the text.
  expect(variant).toBeUndefined();
  expect(readFileSync(file(), "utf8")).toBe("天亮了。");
  expect(await running.desktop.listUnsavedTexts(folder)).toMatchObject([{ path: "/新章.md", text: "雨停了。" }]);
});

// The exception is caught within the guard and counts as an unsaved project. The author is asked,
// and the window can still be closed.
it("asks also when saving throws", async () => {
  running.store.setState({
    flushDirty: async () => {
      throw new Error("a fault of the page");
    },
  });
  confirm.mockResolvedValue(true);
  await askToClose();
  expect(confirm).toHaveBeenCalledOnce();
  expect(confirmClose).toHaveBeenCalledOnce();
});

it("waits for texts that are stored by requests of their own, and asks for those that are refused", async () => {
  // Replaced by the resolver of the pending save, so that the test decides when the request is
  // answered.
  let answer = (_isStored: boolean): void => undefined;
  const save = () => new Promise<boolean>((resolve) => (answer = resolve));
  awaitBeforeClose("先抑后扬", save());
  const closing = askToClose();
  // Gives a guard that does not wait the time to confirm too early.
  await delay(50);
  expect(confirmClose).not.toHaveBeenCalled();
  answer(true);
  await closing;
  expect(confirmClose).toHaveBeenCalledOnce();

  confirm.mockResolvedValue(false);
  // As its field does, which is asked for its text again.
  const forget = registerEditorContentFlush(() => awaitBeforeClose("先抑后扬", Promise.resolve(false)));
  // The guard forgets earlier refusals when it starts, so the refusal has to come again during its
  // own flush to be named.
  await askToClose();
  forget();
  expect(confirm).toHaveBeenCalledWith(expect.objectContaining({ message: expect.stringContaining("先抑后扬") }));
  // Still the one call from the first half: the second request was declined.
  expect(confirmClose).toHaveBeenCalledOnce();
});
