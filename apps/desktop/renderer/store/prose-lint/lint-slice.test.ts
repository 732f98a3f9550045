/*
 * Drives the lint actions of the store with scripted answers in place of the lint engine, while
 * chapters are real files in a temporary project. The tests scan first, since the scan supplies
 * the patches that can be selected, then fix or classify and look at editor state, toasts and the
 * calls made. They cover text typed before and during a fix, writes that fail, and an answer that
 * arrives after the project has changed. The last cases check the refusal messages directly.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop, LintFixPatch, LintFixReply, LintScanReply } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { runProjectResets } from "../project-reset";
import { useToastStore } from "../toasts";
import { lintErrorMessage } from "./lint-refusals";

let home: string;
let project: string;
let window: StoreInMemory;
const lint = {
  lintScanFull: vi.fn<BrimelDesktop["lintScanFull"]>(),
  lintClassify: vi.fn<BrimelDesktop["lintClassify"]>(),
  lintApplyFix: vi.fn<BrimelDesktop["lintApplyFix"]>(),
};
/**
 * When set, it takes the place of the desktop's writer. It is looked up at each write, so a test
 * can set it after the store has started.
 */
let writeFile: BrimelDesktop["writeFile"] | undefined;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "lint-slice-")));
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(join(project, "chapters"), { recursive: true });
  writeFile = undefined;
  // The mocks are shared by all tests. Resetting drops recorded calls as well as scripted answers,
  // so the default scan has to be set again afterwards.
  for (const member of Object.values(lint)) member.mockReset();
  lint.lintScanFull.mockResolvedValue(scan);
  window = await startStoreInMemory(home, (desktop) => ({
    ...lint,
    writeFile: (...args) => (writeFile ?? desktop.writeFile)(...args),
  }));
  // The project is put straight into the state instead of being opened. The locale is fixed
  // because the toasts are compared word for word.
  window.store.setState({
    currentProject: { path: project, name: "长夜", type: "novel" },
    resolvedLocale: "zh-CN",
  });
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const chapter = (file: string) => `${project}/chapters/${file}`;
const toasts = () => useToastStore.getState().toasts.map(({ message }) => message);
const patch = (chapterId: string) => ({ chapterId }) as LintFixPatch;
const scan = {
  ok: true,
  report: { generatedAt: "2026-01-01T00:00:00.000Z" },
  chapterFiles: [],
  fixPatches: [patch("c1"), patch("c2")],
} as unknown as LintScanReply;

/**
 * Disk and editor start with the same text, so the file has nothing unsaved until a test types.
 */
function open(file: string, text: string) {
  writeFileSync(chapter(file), text);
  state().openFile(chapter(file), file, text);
}

/** What the main process does to a chapter. */
const mend = (file: string) => async (): Promise<LintFixReply> => {
  // Works on what the disk holds at the moment of the call, so typed text is mended only if it was
  // saved first.
  writeFileSync(chapter(file), readFileSync(chapter(file), "utf8").replaceAll("不禁", ""));
  return { ok: true, results: [{ chapterId: "c1", filePath: chapter(file), changes: 1, written: true }] };
};

it("mends what the author has typed, and keeps what they type meanwhile", async () => {
  open("001.md", "他笑了。");
  open("002.md", "他不禁笑了。");
  await state().runLintScan();
  state().toggleLintChapterSelected("c1");
  state().updateFileContent(chapter("001.md"), "他不禁笑了，她也不禁。");
  lint.lintApplyFix.mockImplementation(mend("001.md"));
  await state().runLintApplyFix();
  expect(lint.lintApplyFix).toHaveBeenCalledWith({ projectPath: project, patches: [patch("c1")] });
  // The typed text with both occurrences removed. Had the fix met the file as it was opened, the
  // result would be "他笑了。" instead. Equal content and savedContent mean that nothing is left to
  // save.
  expect(state().openFiles[0]).toMatchObject({ content: "他笑了，她也。", savedContent: "他笑了，她也。" });
  expect(state()).toMatchObject({ lintSelectedChapterIds: [], lintApplying: false, lintScanning: false });
  expect(toasts()).toEqual(["已修复 1 章。"]);

  state().toggleLintChapterSelected("c1");
  // The author types after the fix has begun and before it writes. The disk then gets "他笑了。", but
  // the editor keeps the newer text and marks the file as changed outside.
  lint.lintApplyFix.mockImplementation(async () => {
    state().updateFileContent(chapter("002.md"), "他笑着走了。");
    return mend("002.md")();
  });
  await state().runLintApplyFix();
  expect(state().openFiles[1]).toMatchObject({ content: "他笑着走了。", externalState: "changed" });
});

it("mends nothing while typed text cannot be saved, and names the file", async () => {
  open("001.md", "他笑了。");
  await state().runLintScan();
  await state().runLintApplyFix();
  state().toggleLintChapterSelected("c1");
  state().updateFileContent(chapter("001.md"), "他不禁笑了。");
  // Set only now, so the typed text is the first write to be refused.
  writeFile = async () => false;
  await state().runLintApplyFix();
  expect(lint.lintApplyFix).not.toHaveBeenCalled();
  // The first message comes from the attempt with no chapter selected, the second from the refused
  // write.
  expect(toasts()).toEqual(["请先勾选要修复的章节。", "保存失败：001.md"]);
});

it("names the chapters that could not be written, and looks again at those that need nothing any more", async () => {
  await state().runLintScan();
  state().toggleLintChapterSelected("c1");
  // Neither chapter is written, and the note makes the difference: a failed write is named to the
  // author, while "nothing-to-fix" leads to a new scan without a message.
  const result = { chapterId: "c1", filePath: chapter("001.md"), changes: 0, written: false };
  const done = { ...result, chapterId: "c2", filePath: chapter("002.md"), note: "nothing-to-fix" } as const;
  lint.lintApplyFix.mockResolvedValue({ ok: true, results: [{ ...result, note: "write-failed" }, done] });
  await state().runLintApplyFix();
  expect(toasts()).toEqual(["保存失败：001.md"]);
  // One scan by the test itself and one after the fix.
  expect(lint.lintScanFull).toHaveBeenCalledTimes(2);
});

it("drops an answer that comes after another project was opened", async () => {
  // The project changes while the scan is under way, so its answer belongs to a project that is no
  // longer open. The report must stay empty, and the busy flag must not stay on.
  lint.lintScanFull.mockImplementation(async () => {
    window.store.setState({ currentProject: { path: home, name: "晴日", type: "novel" } });
    runProjectResets();
    return scan;
  });
  await state().runLintScan();
  expect(state()).toMatchObject({ lintReport: null, lintScanning: false });
});

it("shows a judgement that failed as degraded", async () => {
  // Before a scan there is nothing to judge, so the desktop is not asked.
  await state().runLintClassify();
  expect(lint.lintClassify).not.toHaveBeenCalled();
  await state().runLintScan();
  lint.lintClassify.mockRejectedValue(new Error("offline"));
  await state().runLintClassify();
  expect(state()).toMatchObject({ lintClassifyResult: { verdicts: [], degraded: true }, lintClassifying: false });
  expect(toasts()).toEqual([]);
});

// A code with its own text ignores the message "x"; "operation-failed" shows the message given;
// "constructor" is no key of the table and, with an empty message, is shown as it is.
it.each([
  ["engine-unavailable", "x", "检查文字用的规则读不出来，稿子没有动过。请再试一次；还是不行，就重装应用。"],
  ["operation-failed", "磁盘已满", "操作失败：磁盘已满"],
  ["constructor", "", "操作失败：constructor"],
])("tells why the lint refused with %s", (error, message, text) => {
  expect(lintErrorMessage("zh-CN", error, message)).toBe(text);
});
