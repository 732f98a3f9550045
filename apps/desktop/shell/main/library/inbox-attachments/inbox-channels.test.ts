/*
 * Sends requests to the inbox attachment channels as a page would and checks the answers, the
 * files left in a real temporary project and the events told. The parser, the path check, the
 * event sink and the log are faked; reading, writing and the description cache work on disk.
 * Everything is made anew before each test, but within a test the steps build on the files and
 * cache entries of those before, so their order matters.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createAnsweredChannels } from "../../../../../../tests/support/answered-channels";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { registerInboxAttachmentIpc } from "./inbox-channels";

let project: string;
let told: ToolEvent[];
/** What the parser makes of a document. */
let parsed: string;
/**
 * Shows whether a text was taken from the Markdown file, which leaves the count alone, or made
 * again.
 */
let parsings: number;
let ask: ReturnType<typeof createAnsweredChannels>["ask"];

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), "inbox-"));
  told = [];
  parsed = "解析出的正文";
  parsings = 0;
  const answered = createAnsweredChannels();
  ask = answered.ask;
  registerInboxAttachmentIpc(answered.channels, {
    research: {
      // Text files give their real content. A .docx gives whatever `parsed` holds, so its own
      // bytes matter to no answer and only its time makes it look changed.
      async parseDocumentToMarkdown(folder, path) {
        parsings += 1;
        const isText = path.endsWith(".txt") || path.endsWith(".md");
        const content = isText ? readFileSync(join(folder, path), "utf8") : parsed;
        return { ok: true, content, via: isText ? "direct-read" : "builtin-docx", kind: "text", notes: [] };
      },
    },
    allowedPaths: {
      assertSafePath(path) {
        if (path !== project) throw new Error("Path outside allowed scope");
      },
    },
    toolEvents: { notifyUI: (event) => void told.push(event) },
    log: createRecordedLog().log,
  });
});
afterEach(() => rmSync(project, { recursive: true, force: true }));

/**
 * The time is set by hand because a kept text serves only while its document is not newer. Writes
 * within one test would otherwise lie too close together to tell.
 */
function write(path: string, text: string, secondsFromNow = 0): void {
  const file = join(project, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  const time = new Date(Date.now() + secondsFromNow * 1000);
  utimesSync(file, time, time);
}
const request = (channel: string, filePath: string, more: object = {}) =>
  ask(`project:${channel}`, { projectPath: project, filePath, ...more });
const attach = (filePath: string) => request("resolve-inbox-attachment", filePath);
const describe = (filePath: string, description: string, more: object = {}) =>
  request("store-attachment-description", filePath, { description, ...more });

it("takes documents of the inbox only", async () => {
  write("inbox/notes/a.txt", "正文");
  expect(await attach("\\inbox\\notes\\a.txt")).toMatchObject({ ok: true, derivedPath: "inbox/notes/a.txt" });
  // The first becomes project.yaml once its dots are resolved, the second fails on the capital
  // letter, and the third names the folder itself.
  for (const path of ["inbox/../project.yaml", "Inbox/a.txt", "inbox/"]) {
    expect(await attach(path)).toMatchObject({ ok: false, error: expect.stringContaining("仅支持 inbox/ 内文件") });
  }
  expect(await attach("inbox/a.doc")).toEqual({
    ok: false,
    error: "不支持的附件格式：.doc（支持 TXT / MD / DOCX / PDF）",
  });
  // The file path is a good one, so the project alone is at fault. That throws, where a bad file
  // path is answered with a refusal.
  const elsewhere = { projectPath: tmpdir(), filePath: "inbox/a.txt" };
  await expect(ask("project:parse-inbox-doc", elsewhere)).rejects.toThrow("Path outside allowed scope");
});

it("keeps the text of a document beside it, and never replaces what the author wrote there", async () => {
  // A minute old, so the a.md written now is newer and the second request needs no parsing.
  write("inbox/a.docx", "word", -60);
  expect(await attach("inbox/a.docx")).toMatchObject({ ok: true, derivedPath: "inbox/a.md", preview: parsed });
  expect(told).toEqual([{ type: "file:changed", projectPath: project, path: "/inbox/a.md" }]);
  await attach("inbox/a.docx");
  expect(parsings).toBe(1);

  parsed = "没有说明时改过的正文";
  // Now newer than a.md, which may be replaced because the cache holds its hash as made from
  // a.docx.
  write("inbox/a.docx", "word 1", 30);
  expect(await attach("inbox/a.docx")).toMatchObject({ ok: true, preview: parsed, reused: false });

  await describe("inbox/a.md", "一份说明");
  write("inbox/copy.docx", "word 1", 30);
  for (const copy of ["inbox/a.docx", "inbox/copy.docx"]) {
    expect(await attach(copy)).toMatchObject({ reused: "exact", description: "一份说明" });
  }
  parsed = "改过的正文";
  // The described entry was last matched by copy.docx and names that as its origin. Replacing a.md
  // still works because a.docx has an entry without description of its own.
  write("inbox/a.docx", "word 2", 90);
  expect(await attach("inbox/a.docx")).toMatchObject({ ok: true, preview: "改过的正文" });

  write("inbox/a.md", "作者自己的话");
  expect(await request("parse-inbox-doc", "inbox/a.docx")).toMatchObject({
    ok: false,
    error: expect.stringContaining("派生文件 inbox/a.md 已存在"),
  });
  expect(readFileSync(join(project, "inbox/a.md"), "utf8")).toBe("作者自己的话");
});

it("finds a description again by the text, also when that has changed a little", async () => {
  const text = Array.from({ length: 300 }, (_, at) => `第${at}句话各不相同。`).join("");
  write("inbox/a.txt", text);
  write("inbox/other.txt", "完全不同的另一份文件，讲的是别的事情。");
  await describe("inbox/other.txt", "别的");
  expect(await describe("inbox/a.txt", "三百句话")).toMatchObject({ ok: true });
  write("inbox/copy.txt", text);
  expect(await attach("inbox/copy.txt")).toMatchObject({ reused: "exact", description: "三百句话" });
  // One sentence added to three hundred changes the hash but few of the runs, so the overlap stays
  // above 0.8.
  write("inbox/next.txt", `${text}又添了一句。`);
  expect(await attach("inbox/next.txt")).toMatchObject({ reused: "similar", description: "三百句话" });
  // The similar match moved the entry to the new text, so the same request now matches by hash.
  expect(await attach("inbox/next.txt")).toMatchObject({ reused: "exact" });
  write("inbox/new.txt", "第一次见到的文字，没有人写过说明。");
  expect(await attach("inbox/new.txt")).toMatchObject({ reused: false });
  // A time of 1 ms after the epoch is older than the file, as if it had changed since the page
  // read it.
  expect(await describe("inbox/a.txt", "迟到的说明", { capturedMtime: 1 })).toEqual({
    ok: false,
    error: "文件已变更，描述已过时",
  });
});
