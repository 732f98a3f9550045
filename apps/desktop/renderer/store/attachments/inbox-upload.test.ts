/*
 * Runs the upload actions on an in-memory store, with a real temporary folder for the files and a
 * local server for the model. Only three calls of the desktop are replaced: finding a picked
 * file's path, parsing a document and keeping its description. A test sets the parser's answers in
 * `resolved` before it uploads, then compares chips, pending attachments, toasts, files on disk
 * and requests to the model.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { AttachmentDescriptionRequest, InboxAttachmentAnswer } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../tests/support/model-server";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { installProjectSubscription } from "../project/project-subscription";
import { useToastStore } from "../toasts";

let home: string;
let project: string;
let server: ModelServer;
let window: StoreInMemory;
/** The main process does not parse documents yet. */
let resolved: Record<string, Promise<InboxAttachmentAnswer>>;
/**
 * What was handed over for keeping, in order of the calls.
 */
let stored: AttachmentDescriptionRequest[];

beforeEach(async () => {
  // The system's temporary folder can lie behind a symbolic link; with the real path, later
  // comparisons with `project` hold exactly.
  home = realpathSync(mkdtempSync(join(tmpdir(), "inbox-upload-")));
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(project, { recursive: true });
  server = await startModelServer();
  [resolved, stored] = [{}, []];
  window = await startStoreInMemory(home, () => ({
    // "剪贴板.md" plays a file without a path on disk, such as one pasted from the clipboard.
    pathForFile: ({ name }) => (name === "剪贴板.md" ? "" : join(home, name)),
    // Looked up by base name at the time of the call, so a test can fill `resolved` after the
    // store has started. Without an entry, the document is readable and its derived path is the
    // path that was asked for.
    resolveInboxAttachment: async ({ filePath }) => resolved[basename(filePath)] ?? document(filePath),
    storeAttachmentDescription: async (request) => {
      stored.push(request);
      return { ok: true, contentHash: "" };
    },
  }));
  installProjectSubscription(window.store);
  window.store.setState({ resolvedLocale: "zh-CN" });
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  await window.desktop.saveModelConfig({ keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  await state().openProject({ path: project, name: "长夜", type: "novel" });
  useToastStore.setState({ toasts: [] });
});
afterEach(async () => {
  await state().closeProject();
  window.application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
/**
 * One chip as "label state errorKind"; a missing kind leaves no gap.
 */
const chips = () =>
  Object.values(state().attachmentUploadStates).map(({ label, state, errorKind }) =>
    [label, state, errorKind].filter(Boolean).join(" "),
  );
/**
 * A successful parse without a description. Its `mtime` of 7 comes back as `fileMtime` on the
 * attachment and as `capturedMtime` with the kept description.
 */
const document = (derivedPath: string, more: object = {}): InboxAttachmentAnswer => ({
  ok: true,
  contentHash: "",
  mtime: 7,
  preview: "雨下了",
  derivedPath,
  reused: false,
  ...more,
});

/** A file somewhere on the computer, as the author picks it. */
function pick(name: string, text = "雨下了一夜。"): File {
  // The import copies from disk by path, so the text must lie there and not only in the `File`.
  writeFileSync(join(home, name), text);
  return new File([text], name);
}

it("copies what it can into the inbox, tells what it cannot, and describes what is new", async () => {
  mkdirSync(join(project, "inbox"));
  // Takes the name beforehand, so the picked "大纲.md" is copied as "大纲-1.md" while its chip keeps
  // the picked name.
  writeFileSync(join(project, "inbox", "大纲.md"), "旧");
  resolved["扫描.pdf"] = Promise.resolve({ ok: false, error: "", kind: "scanned" });
  // Comes with a description already, so the model must not be asked about it.
  resolved["人物.txt"] = Promise.resolve(document("inbox/人物.txt", { description: "人物表。", describedAt: 5 }));
  server.script("故事大纲。");
  const files = ["片头.exe", "大纲.md", "扫描.pdf", "人物.txt", "剪贴板.md"].map((name) => pick(name));
  await state().uploadInboxFiles(files);

  expect(useToastStore.getState().toasts.map(({ message }) => message)).toEqual([
    "已拒收不支持的文件：片头.exe（支持 TXT / MD / DOCX / PDF）",
  ]);
  // Sorted on both sides, since a finished chip moves to a new key and the order of the record
  // changes with it.
  expect(chips().sort()).toEqual(
    [
      "片头.exe error rejected-format",
      "剪贴板.md error",
      "扫描.pdf error scanned",
      "大纲.md ready",
      "人物.txt ready",
    ].sort(),
  );
  expect(readFileSync(join(project, "inbox", "大纲-1.md"), "utf8")).toBe("雨下了一夜。");
  const outline = { type: "file", id: "inbox/大纲-1.md", label: "大纲.md", preview: "雨下了", fileMtime: 7 };
  const described = { ...outline, description: "故事大纲。", describedAt: expect.any(Number) };
  // The upload resolves before the description is there, hence the polling.
  await expect.poll(() => state().pendingAttachments.find(({ label }) => label === "大纲.md")).toEqual(described);
  expect(stored).toEqual([
    { projectPath: project, filePath: "inbox/大纲-1.md", description: "故事大纲。", capturedMtime: 7 },
  ]);
  // Of the five files only "大纲.md" was both attached and without a description.
  expect(server.requests).toHaveLength(1);
});

it("attaches nothing whose chip was closed, or whose project is no longer open", async () => {
  // The executor runs once and both calls await the same promise, so the one function in `answers`
  // settles both.
  const answers: (() => void)[] = [];
  resolved["大纲.md"] = new Promise((resolve) => {
    answers.push(() => resolve(document("inbox/大纲.md")));
  });
  const closed = state().attachInboxMaterial("inbox/大纲.md", "大纲.md");
  // The chip is begun before the first await of `attachInboxMaterial`, so it is listed by now, and
  // it is the only one.
  state().removeAttachmentUpload(Object.keys(state().attachmentUploadStates)[0] ?? "");
  const left = state().attachInboxMaterial("inbox/大纲.md", "大纲.md");
  const other = join(home, "Documents", "Tessary", "晴日");
  mkdirSync(other);
  await state().openProject({ path: other, name: "晴日", type: "novel" });
  // The parser answers only now: the first call finds its chip gone, the second finds another
  // project open.
  answers[0]?.();
  await Promise.all([closed, left]);
  expect(state()).toMatchObject({ pendingAttachments: [], attachmentUploadStates: {} });
});

it("tells the leader of a text in another encoding, and has none of it described", async () => {
  resolved["gbk.txt"] = Promise.resolve(document("inbox/gbk.txt", { preview: "", notes: ["不是 UTF-8"] }));
  // Two of three characters are replacements, far above the share of 3% from which a text is not
  // described.
  await state().uploadInboxFiles([pick("gbk.txt", "\uFFFD\uFFFD雨")]);
  const [attachment] = state().pendingAttachments;
  expect(attachment).toMatchObject({ preview: expect.stringContaining("请先转码为 UTF-8") });
  expect(state().attachmentUploadStates["inbox/gbk.txt"]).toMatchObject({ state: "ready", note: "不是 UTF-8" });
  // A ready chip is listed under its attachment's id, so this one call clears both the attachment
  // and the chip.
  state().removeAttachment("inbox/gbk.txt");
  expect(state()).toMatchObject({ pendingAttachments: [], attachmentUploadStates: {} });
  expect(server.requests).toEqual([]);
});
