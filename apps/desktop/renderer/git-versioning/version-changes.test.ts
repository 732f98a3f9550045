/*
 * Runs the version changes against real project folders in a temporary directory, with the
 * application's store and its git operations behind them. Each test builds its history and changes
 * by hand, as the panel does, and calls `refresh` itself where the panel would wait for an event.
 * Questions to the author are answered through the confirm store, and what was told is read from
 * the toasts. Both stores belong to their modules and outlast a single test.
 */
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { useConfirmStore } from "../shell/dialogs/request-confirm";
import { useToastStore } from "../store/toasts";
import { createVersionChanges } from "./version-changes";
import { createVersionHistory, isUnreadable } from "./version-history";

let home: string;
let running: StoreInMemory;
let isDiskFull: boolean;

beforeEach(async () => {
  isDiskFull = false;
  home = realpathSync(mkdtempSync(join(tmpdir(), "version-changes-")));
  // Only `writeFile` is replaced: with `isDiskFull` set it answers false and writes nothing,
  // otherwise the real one does the work. The flag is read at each call, so a test can change it
  // halfway.
  running = await startStoreInMemory(home, (desktop) => ({
    writeFile: async (path, content) => !isDiskFull && desktop.writeFile(path, content),
  }));
  // The expected texts below are Chinese, so the language must not depend on the machine.
  running.store.setState({ resolvedLocale: "zh-CN" });
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  // The application quits before its folder is removed from under it.
  running.application.quit();
  rmSync(home, { recursive: true });
});

it("replaces no file before what was typed is safe and the author has agreed", async () => {
  const { store, desktop } = running;
  const path = await desktop.createProjectDirectory(undefined, "长夜");
  const file = `${path}/001.md`;
  await desktop.writeFile(file, "雨停了。");
  await store.getState().openProject({ path, name: "长夜", type: "novel" });
  const history = createVersionHistory(store, path);
  const changes = createVersionChanges(store, history);
  // Note and tag are trimmed, and a tag of blanks counts as none. `save` does not read the history
  // again, hence the refresh after it, while `createBranch` does so itself.
  expect(await changes.save(" 初稿 ", " ")).toBe(true);
  await history.getState().refresh();
  const [first] = history.getState().commits ?? [];
  expect(await changes.createBranch(" 另一种结局 ", first?.oid ?? "")).toBe(true);
  expect(history.getState().branches).toEqual(["main", "另一种结局"]);

  store.getState().openFile(file, "001.md", "雨停了。");
  // Now the editor holds a text that the file does not: the restore has to write it before it may
  // ask anything.
  store.getState().updateFileContent(file, "灯灭了。");
  const told = () => useToastStore.getState().toasts.at(-1)?.message;
  isDiskFull = true;
  await changes.restoreVersion(first?.oid ?? "");
  expect(told()).toBe("恢复失败：001.md");
  // The failed write ends the attempt before the question, so the author is never asked to agree
  // to losing a text that could not be saved.
  expect(useConfirmStore.getState().confirmOpen).toBe(false);

  isDiskFull = false;
  store.setState({ fieldUndoStack: [{ field: "outline", before: undefined, after: {} }] });
  // The refusal has to come first: it leaves the change in place, so that the second round has
  // something to ask about and to replace.
  for (const [isConfirmed, text] of [
    [false, "灯灭了。"],
    [true, "雨停了。"],
  ] as const) {
    // Not awaited yet, because it only resolves once the question below has been answered.
    const restored = changes.restoreVersion(first?.oid ?? "");
    await expect.poll(() => useConfirmStore.getState().confirmOpen).toBe(true);
    expect(useConfirmStore.getState().confirmOptions).toMatchObject({
      message: expect.stringMatching(/^有 1 处改动还没有存为版本，恢复后会被覆盖；.*history/),
      confirmLabel: "恢复",
    });
    expect(readFileSync(file, "utf8")).toBe("灯灭了。");
    useConfirmStore.getState().resolveConfirm(isConfirmed);
    await restored;
    expect(readFileSync(file, "utf8")).toBe(text);
    // A refusal returns before `forgetFieldSteps` is reached, so the undo steps survive it; the
    // restore that goes through drops them.
    expect(store.getState().canUndoField()).toBe(!isConfirmed);
  }
  expect(told()).toBe("已恢复到所选版本");
});

it("takes changes along to another branch, but never over another text", async () => {
  const { store, desktop } = running;
  const path = await desktop.createProjectDirectory(undefined, "长夜");
  const write = (file: string, text: string) => desktop.writeFile(`${path}/${file}`, text);
  const read = (file: string) => readFileSync(join(path, file), "utf8");
  await write("001.md", "雨停了。");
  await store.getState().openProject({ path, name: "长夜", type: "novel" });
  const history = createVersionHistory(store, path);
  const changes = createVersionChanges(store, history);
  await changes.save("初稿", "");
  await history.getState().refresh();
  await changes.createBranch("另一种结局", history.getState().commits?.[0]?.oid ?? "");
  // From here the two branches differ in 001.md: the new one keeps the first text, the current one
  // gets a second version.
  await write("001.md", "灯灭了。");
  await changes.save("二稿", "");
  async function switchBranch() {
    const switched = changes.switchBranch("另一种结局");
    await expect.poll(() => useConfirmStore.getState().confirmOpen).toBe(true);
    expect(useConfirmStore.getState().confirmOptions?.message).toMatch(
      /^有 1 处改动还没有存为版本，会跟着带到另一条分支/,
    );
    useConfirmStore.getState().resolveConfirm(true);
    await switched;
  }

  // A change in no version, in the very file that differs between the branches: switching would
  // overwrite it, so it is refused even though the author agreed. The undo steps, forgotten before
  // the attempt, are brought back.
  await write("001.md", "灯又亮了。");
  store.setState({ fieldUndoStack: [{ field: "outline", before: undefined, after: {} }] });
  await switchBranch();
  expect(useToastStore.getState().toasts.at(-1)?.message).toMatch(/^切换分支失败：.*001\.md/);
  expect(read("001.md")).toBe("灯又亮了。");
  expect(store.getState().canUndoField()).toBe(true);

  // With 001.md in a version, only the new note is left to carry along. The question therefore
  // counts one change again, and this time the switch succeeds.
  await changes.save("三稿", "");
  await write("笔记.md", "少用形容词。");
  await switchBranch();
  expect([read("001.md"), read("笔记.md")]).toEqual(["雨停了。", "少用形容词。"]);
  expect(store.getState().canUndoField()).toBe(false);
});

it("tells a history that cannot be read from one without versions", async () => {
  const { store, desktop } = running;
  const path = await desktop.createProjectDirectory(undefined, "长夜");
  // Whatever creating the project put there is removed, hidden entries included, so that `gitInit`
  // starts a repository without versions.
  for (const name of readdirSync(path)) rmSync(join(path, name), { recursive: true });
  await desktop.gitInit(path);
  const history = createVersionHistory(store, path);
  const refreshed = async () => {
    await history.getState().refresh();
    return history.getState();
  };
  expect(await refreshed()).toMatchObject({ isRepository: true, commits: [] });
  expect(isUnreadable(history.getState())).toBe(false);

  await desktop.writeFile(`${path}/001.md`, "雨停了。");
  await desktop.gitCreateNode(path, "初稿");
  expect((await refreshed()).commits).toHaveLength(1);
  // Without its objects the log comes back empty although a version was made. What git still
  // answers about its branches is what tells this from a new repository.
  rmSync(join(path, ".git", "objects"), { recursive: true });
  expect(isUnreadable(await refreshed())).toBe(true);
});
