/*
 * Tests the handlers with which an agent reads, writes, lists and searches files, against real
 * files in a temporary project. Each test gets a new folder and an empty list of events, and calls
 * a handler through run. Search also needs a built thread program, which is made once for all
 * tests and removed at the end.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ToolEvent } from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { createTextThreads } from "../../ground/text-thread/text-threads";
import type { ToolCall } from "../../workspace/tool-calls/tool-handler";
import { listFilesHandler } from "./list-files";
import { createReadFileHandler } from "./read-file";
import { createSearchHandler } from "./search";
import { createWriteFileHandler } from "./write-file";

let textThread: BuiltProgram;
beforeAll(async () => {
  textThread = await buildTextThread();
});
afterAll(() => textThread.remove());

let projectDir: string;
let told: ToolEvent[];

type Handler<Reply> = (call: ToolCall) => Promise<Reply>;
/**
 * Gives a handler its call: the current folder, a fixed session and a signal that is never
 * aborted.
 */
const run = <Reply>(handler: Handler<Reply>, params: Record<string, unknown>) =>
  handler({ projectDir, params, sessionId: "s", abort: new AbortController().signal });

/**
 * No text is being typed, so what is read comes from the disk.
 */
const readFileHandler = createReadFileHandler({ typedInto: () => undefined });
const rewritten = vi.fn(async (_projectDir: string, _chapterId: string) => undefined);
/**
 * The arrow looks up told at each event, so it fills the new array that each test begins with.
 */
const writeFileHandler = createWriteFileHandler({ notifyUI: (event) => void told.push(event) }, rewritten);

// A folder of its own keeps one test's files out of the listings and searches of the next.
beforeEach(() => {
  projectDir = mkdtempSync(join(tmpdir(), "agent-files-"));
  told = [];
});
afterEach(() => rmSync(projectDir, { recursive: true }));

/**
 * Makes the folders on the way, so a test can name a nested path directly. Bytes are written as
 * they are, which allows for files that are not UTF-8.
 */
function write(path: string, content: string | Uint8Array): void {
  const file = join(projectDir, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

it("reads a file in numbered pages", async () => {
  write("a.md", "一\r\n二\r\n三\r\n");
  const read = (offset?: number, limit?: number) => run(readFileHandler, { filePath: "a.md", offset, limit });
  // Three line breaks make four lines, the last one empty, and the \r of each break is gone from
  // the output.
  expect(await read(0, 2)).toEqual({
    title: "a.md",
    output: "1\t一\n2\t二\n_共 4 行，本次显示第 1-2 行——还有更多，翻下一页传 offset=2。_",
    metadata: { totalLines: 4, returned: 2, hasMore: true, nextOffset: 2 },
  });
  expect(await read(2)).toEqual({
    title: "a.md",
    output: "3\t三\n4\t",
    metadata: { totalLines: 4, returned: 2, hasMore: false },
  });
  // Offset 4 is the first one past the end. It brings a hint with the highest usable offset, 3,
  // and not an error.
  expect(await read(4)).toEqual({
    title: "a.md",
    output: "offset=4 已超出范围——该文件共 4 行。请回退 offset（≤ 3）重查；不传 offset 即从头整读。",
    metadata: { totalLines: 4, returned: 0, hasMore: false },
  });
});

it("reads a long file to its end, never more at once than a model can take", async () => {
  const lines = Array.from({ length: 3000 }, (_, at) => `第${at}行 ${"灯".repeat(100)}`);
  // One line is longer than a whole page may be, so it cannot be given in full, yet reading must
  // get past it.
  lines[1500] = "雨".repeat(200_000);
  write("long.md", lines.join("\n"));
  const seen: string[] = [];
  // Follows nextOffset from page to page; its absence ends the loop.
  for (let offset: unknown = 0; offset !== undefined; ) {
    const { output, metadata } = await run(readFileHandler, { filePath: "long.md", offset });
    expect(output.length).toBeLessThanOrEqual(60_000);
    // Keeps the numbered lines and drops the note on paging.
    seen.push(...output.split("\n").filter((line) => /^\d+\t/.test(line)));
    offset = metadata?.nextOffset;
  }
  // Each line number has to come exactly once and in order, so no line is lost or repeated where
  // two pages meet.
  expect(seen.map((line) => Number.parseInt(line, 10))).toEqual(lines.map((_, at) => at + 1));
});

it("writes a file and gives back the text that it replaced", async () => {
  // The old text is laid down as raw bytes, and is expected back below as readable text.
  write("chapters/001.md", Uint8Array.from([0xb5, 0xda, 0xd2, 0xbb, 0xd5, 0xc2]));
  const params = { filePath: "chapters/001.md", content: "雨停了。" };
  // The count is in characters: "雨停了。" is 4, though it takes 12 bytes in UTF-8.
  expect(await run(writeFileHandler, params)).toEqual({
    title: "chapters/001.md",
    output: "已写入 chapters/001.md（4 字符）",
    metadata: { previousContent: "第一章", existedBefore: true },
  });
  expect(readFileSync(join(projectDir, "chapters/001.md"), "utf8")).toBe("雨停了。");
  // The one overwrite leaves one entry in the history, in a folder named after the file.
  expect(readdirSync(join(projectDir, ".brimel/history/chapters/001.md"))).toHaveLength(1);
  expect(told).toEqual([{ type: "file:changed", projectPath: projectDir, path: "chapters/001.md" }]);
  // Empty content is allowed. For a new file previousContent is null, which keeps it apart from a
  // file that was there but empty.
  expect((await run(writeFileHandler, { filePath: "new/a.md", content: "" })).metadata).toEqual({
    previousContent: null,
    existedBefore: false,
  });
  // Only the file under chapters is reported as rewritten, by its name without the ending;
  // new/a.md is not.
  expect(rewritten.mock.calls).toEqual([[projectDir, "001"]]);
});

it("stays inside the project and away from its document", async () => {
  const content = "";
  await expect(run(readFileHandler, { filePath: "../other/a.md" })).rejects.toThrow(
    `Path escapes project directory: ${join(dirname(projectDir), "other/a.md")}`,
  );
  await expect(run(readFileHandler, { filePath: "a.md" })).rejects.toThrow("未找到文件：a.md");
  await expect(run(writeFileHandler, { filePath: "/tmp/a.md", content })).rejects.toThrow("Path escapes");
  // Written in capitals, so the refusal must not depend on the case of the name.
  await expect(run(writeFileHandler, { filePath: "PROJECT.YAML", content })).rejects.toThrow("Managed");
  await expect(run(writeFileHandler, { filePath: "a.md", content: { text: "" } })).rejects.toThrow(
    "content must be a string",
  );
  // A refused write leaves nothing behind, not even a folder or a history entry, and tells the
  // window nothing.
  expect(readdirSync(projectDir)).toEqual([]);
  expect(told).toEqual([]);
});

it("lists a folder, and says how much it left out", async () => {
  for (const path of ["chapters/old/1.md", "chapters/2.md", ".git/config", "node_modules/a.js"]) write(path, "");
  // A link back to a folder of the project; following it would list the same chapters twice.
  symlinkSync(join(projectDir, "chapters"), join(projectDir, "same"));
  const list = async (params: Record<string, unknown>) => {
    const { title, output, metadata } = await run(listFilesHandler, params);
    // Sorted here, so this test does not depend on the order of the listing.
    return { title, names: output.split("\n").sort(), ...metadata };
  };
  // The hidden folder and the link are both missing from the names, but only one of the two counts
  // as skipped.
  expect(await list({})).toEqual({ title: "list: .", names: ["chapters/", "node_modules/"], count: 2, skipped: 1 });
  expect(await list({ dirPath: "chapters", recursive: true })).toEqual({
    title: "list: chapters",
    names: ["chapters/2.md", "chapters/old/", "chapters/old/1.md"],
    count: 3,
    skipped: 0,
  });
  await expect(list({ dirPath: "missing" })).rejects.toThrow("未找到目录：missing");
  await expect(list({ dirPath: "chapters/2.md" })).rejects.toThrow("不是目录：chapters/2.md");
});

it("lists a long book in its order, and never more of it than a model can take", async () => {
  // The paths come to about 95,000 characters, well over the limit of 60,000.
  const names = Array.from({ length: 1200 }, (_, at) => `第${at + 1}章 ${"雨".repeat(60)}.md`);
  for (const name of names) write(`chapters/${name}`, "");
  const { output, metadata } = await run(listFilesHandler, { dirPath: "chapters" });
  // The count tells of all 1200 files, also of those that are not listed.
  expect(metadata).toMatchObject({ count: names.length });
  expect(output.length).toBeLessThanOrEqual(60_000);
  // The last line is no path but a note, so it is taken off.
  const listed = output.split("\n").slice(0, -1);
  // What remains is the end of the book, in the order of its numbers: chapter 2 before chapter 10,
  // which plain sorting by characters would turn round.
  expect(listed).toEqual(names.slice(-listed.length).map((name) => `chapters/${name}`));
});

it("searches the texts of the project line by line", async () => {
  write("chapters/001.md", "# 第一章\n\n  Rain fell.  \n第二章未到\n");
  write("旧稿.txt", Uint8Array.from([0xb5, 0xda, 0xd2, 0xbb, 0xd5, 0xc2]));
  write("scan.pdf", "%PDF-1.7 第一章");
  write("cover.png", "\x89PNG\0第一章");
  write(".brimel/a.md", "第一章");
  write("node_modules/a.md", "第一章");
  // Stands for texts that are typed but not saved; it is empty until the test fills it further
  // down.
  const typedTexts = new Map<string, string>();
  const searchHandler = createSearchHandler(createTextThreads(textThread.file), { typedTexts: () => typedTexts });
  const search = (params: Record<string, unknown>) => run(searchHandler, params);
  const chapter = join("chapters", "001.md");

  // "第二章未到" does not match, because $ binds to the end of each line. The other files that contain
  // the words are left out by their kind or their folder.
  expect((await search({ query: "第.章$" })).output.split("\n").sort()).toEqual([
    `${chapter}:1: # 第一章`,
    "旧稿.txt:1: 第一章",
  ]);
  // Case does not matter, and the spaces around the line are taken off in the output.
  expect(await search({ query: "rain FELL", glob: "*.md" })).toEqual({
    title: "search: rain FELL",
    output: `${chapter}:3: Rain fell.`,
    metadata: { count: 1, skipped: 0 },
  });
  for (const query of ["二章未到", "二+章没?未", "章{1}未", "(第|前)二", "[二]章", "第二章.*到$", "^第.章未"]) {
    expect((await search({ query })).output, query).toBe(`${chapter}:4: 第二章未到`);
  }
  // More lines would match, so the output has to say that it stops early.
  expect(await search({ query: "第", glob: "*.md", maxResults: 1 })).toMatchObject({
    output: expect.stringMatching(/# 第一章\n（后面还有，没有列完/),
    metadata: { count: 1 },
  });
  expect((await search({ query: "没有这句" })).output).toBe("未找到匹配的内容。");
  // The typed text takes the place of the file on disk: its words are found, and "rain", which
  // only the disk still has, is not.
  typedTexts.set("chapters/001.md", "灯还没有存下来。");
  expect((await search({ query: "还没有存" })).output).toBe(`${chapter}:1: 灯还没有存下来。`);
  expect((await search({ query: "rain" })).output).toBe("未找到匹配的内容。");

  await expect(search({ query: "" })).rejects.toThrow("search: query must be a non-empty string");
  // One character over the limit of 1000.
  await expect(search({ query: "夜".repeat(1001) })).rejects.toThrow("search: query too long (max 1000 chars)");
  await expect(search({ query: "[" })).rejects.toThrow("search: invalid regular expression: ");
});

it("gives up an expression that never comes to an end", async () => {
  // The 60 letters can be divided among the nested repeats in 2^59 ways, and the "!" makes each of
  // them fail at the end.
  write("a.md", `${"a".repeat(60)}!`);
  // Made before the spy is set, so this is a real signal that fires after 300 ms.
  const soon = AbortSignal.timeout(300);
  // Only the next call gets the short signal, which spares the test the handler's own waiting
  // time.
  const timeout = vi.spyOn(AbortSignal, "timeout").mockReturnValueOnce(soon);
  const searchHandler = createSearchHandler(createTextThreads(textThread.file), { typedTexts: () => new Map() });
  await expect(run(searchHandler, { query: "(a+)+$" })).rejects.toThrow("search: timed out");
  timeout.mockRestore();
});
