/*
 * Runs the document reading as a whole: real files in a temporary folder, real text threads, and a
 * small HTTP server in place of the parser service. Most cases go through the tool handler and
 * compare its wording and metadata; those about the service call the reading directly. Each test
 * starts with a new reading, no configured service and a server that answers only its health
 * check. Tests then change `config` and `answers`, which are looked up at the time of each call,
 * and read from `heard` what reached the server.
 */
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DocParserConfig } from "@tessary/shared-contracts";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { epubFile, pdfFile, wordFile } from "../../../../../../tests/support/document-files";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createAllowedOrigins } from "../../../research-network/allowed-origins";
import { createConnections } from "../../../research-network/connections";
import { createNetFetch } from "../../../research-network/research-fetch";
import { createTextThreads } from "../../ground/text-thread/text-threads";
import { createDocumentReading } from "./parse-document";
import { createParseDocumentHandler } from "./parse-document-tool";

const folder = mkdtempSync(join(tmpdir(), "documents-"));
/**
 * One level below the temporary folder, so that "../x.pdf" leaves the project. The name takes
 * paths beyond ASCII through the cases.
 */
const project = join(folder, "雨夜");
mkdirSync(project);
let program: BuiltProgram;
let reading: ReturnType<typeof createDocumentReading>;
let config: DocParserConfig;

/** What the parser service answers at each path; a number is a status. */
let answers: Record<string, string | number>;
let heard: string[];
const server = createServer(async (request, response) => {
  let body = "";
  // Latin-1 gives every byte one character, so the PDF inside the form cannot disturb the search
  // for the headers around it.
  for await (const chunk of request.setEncoding("latin1")) body += chunk;
  const path = request.url ?? "";
  // The first pattern runs to the last quote of its line, so `name="files"; filename="a.pdf"` is
  // recorded as one entry. The path comes before the parts of its form.
  heard.push(path, ...[...body.matchAll(/name="[^\r]*"|Content-Type: \S+/g)].map(([head]) => head));
  // Must be `??`: an empty string is a proper answer with status 200, and only a path without an
  // entry gets 404.
  const answer = answers[path] ?? 404;
  response.writeHead(typeof answer === "number" ? answer : 200).end(String(answer));
});

beforeAll(async () => {
  program = await buildTextThread();
  // Port 0 lets the system choose a free one; `useService` asks the server for it later.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
});
afterAll(() => {
  server.close();
  // Closing the server stops new connections; this ends those still open.
  server.closeAllConnections();
  program.remove();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  config = {};
  answers = { "/health": "" };
  heard = [];
  const connections = createConnections({ info: () => undefined });
  await connections.setProxy("direct");
  // Made anew each time because it remembers how the health check went, which would otherwise pass
  // from one test to the next.
  reading = createDocumentReading({
    parserSettings: { readDocParserConfig: () => config },
    netFetch: createNetFetch({ connections, allowedOrigins: createAllowedOrigins(() => ["127.0.0.1"]) }),
    textThreads: createTextThreads(program.file),
    log: createRecordedLog().log,
  });
});

const useService = (type: DocParserConfig["type"]) => {
  // The address ends in two slashes on purpose: the paths heard must still begin with a single
  // one.
  config = { type, baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}//` };
};
const save = (name: string, content: string | Uint8Array) => writeFileSync(join(project, name), content);
const parse = (params: unknown) =>
  createParseDocumentHandler(reading.parseDocumentToMarkdown)({
    params,
    projectDir: project,
    sessionId: "",
    abort: new AbortController().signal,
  });

const LINE = "雨停了，他沿着河走回城里去，一路上没有遇见一个人。";
/**
 * With line breaks it has 77 characters, enough to count as a page of text. One LINE has 25 and
 * lies below the threshold of 50.
 */
const PAGE = `${LINE}\n${LINE}\n${LINE}`;

it("reads a Chinese PDF whose fonts are not in it, and names the pages that are pictures", async () => {
  // The pages hold 77, 0 and 81 characters, about 53 on average. That is just above 50, so the
  // empty page is only noted and the document still counts as read. The 8 in `chars` are four line
  // breaks between the pages and the heading "第二页" with its own.
  save("a.pdf", pdfFile([PAGE, "", `第二页\n${PAGE}`]));
  expect(await parse({ filePath: " a.pdf " })).toEqual({
    title: "parse_document: a.pdf",
    output: `${PAGE}\n\n\n\n第二页\n${PAGE}\n\n---\n来源: a.pdf（解析: 内置 PDF 文本层）\n页数: 3\n备注: 第 2 页疑似扫描页（无文本层），这些页内容可能缺失。`,
    metadata: {
      via: "builtin-pdftext",
      kind: "pdf",
      chars: 2 * PAGE.length + 8,
      truncated: false,
      pages: 3,
      scannedPages: [2],
    },
  });

  // Four characters on three pages average 1.33, shown as 1. All three pages are then listed as
  // scanned, even the two with a little text.
  save("b.pdf", pdfFile(["一二三", "", "四"]));
  const { output, metadata } = await parse({ filePath: "b.pdf" });
  expect(output).toMatch(/^该 PDF 疑似扫描件（共 3 页，文本层平均 1 字符\/页.*未返回正文。\n建议二选一：\n/);
  expect(metadata).toMatchObject({ scanned: true, avgCharsPerPage: 1, scannedPages: [1, 2, 3] });
});

it("reads the other kinds, and shows as much as is asked for", async () => {
  save("a.docx", wordFile([["", LINE]]));
  save("b.epub", epubFile([`<p>${LINE}</p>`]));
  // The extension in capitals must be recognised, and the byte order mark must not appear in the
  // output.
  save("c.TXT", `\uFEFF${LINE}`);
  // 0x81 cannot begin a character in UTF-8. Half of this text is therefore unreadable, far more
  // than the 3 percent allowed, yet it is returned with a note and not refused.
  save("d.md", new Uint8Array([0x81, 0x20, 0x81, 0x20]));
  const shown = await Promise.all(
    [
      { filePath: "a.docx", maxChars: 2.5 },
      { filePath: "b.epub", maxChars: -5 },
      { filePath: "c.TXT", maxChars: "1" },
      { filePath: "d.md" },
    ].map(async (params) => (await parse(params)).output),
  );
  // The note on the EPUB gives the average of the whole text, 25, although one character is shown.
  expect(shown).toEqual([
    `雨停了…\n\n[已截断，原文 ${LINE.length} 字符，仅保留前 3]\n\n---\n来源: a.docx（解析: 内置 DOCX 转换）`,
    `雨…\n\n[已截断，原文 ${LINE.length} 字符，仅保留前 1]\n\n---\n来源: b.epub（解析: 内置 EPUB 解包）\n备注: EPUB 疑似扫描图版本（1 个文档平均 ${LINE.length} 字符/个，低于 50 判定阈值）——正文以图片为主，文本内容可能严重缺失。`,
    `${LINE}\n\n---\n来源: c.TXT（解析: 直读）`,
    expect.stringContaining("备注: 疑似非 UTF-8 编码"),
  ]);
});

it("says what is wrong with a document, and keeps reading others", async () => {
  const bomb = Buffer.from(wordFile([["", "雨"]]));
  // In a zip's central directory the unpacked size of an entry stands 24 bytes after the
  // signature. The file stays small and merely claims 60,000,001 bytes, which must be enough to
  // have it refused.
  bomb.writeUInt32LE(60_000_001, bomb.indexOf("PK\x01\x02") + 24);
  save("bomb.docx", bomb);
  save("blank.docx", wordFile([["", " "]]));
  for (const name of ["broken.pdf", "broken.docx", "broken.epub", "old.DOC", "README"]) save(name, "x");
  save("empty.txt", "");
  save("locked.docx", Buffer.from("\u{d0cf}\u{11e0}EncryptedPackage", "utf16le"));
  // This one begins with none of the known signatures and is told by its many control characters;
  // print.md below is told by its first bytes.
  save("word.txt", Buffer.from(wordFile([["", LINE]])));
  save("print.md", pdfFile([PAGE]));
  save("huge.pdf", "x");
  // Lengthens the file to 150 MB without writing that much from here. The size check must refuse
  // it before its content matters.
  truncateSync(join(project, "huge.pdf"), 150 * 1024 * 1024);
  mkdirSync(join(project, "folder.txt"));

  // The third entry is what the metadata holds besides the error. Failures found before the kind
  // is known have none.
  const problems: [name: string, error: string | RegExp, more?: object][] = [
    ["missing.txt", "文件不存在或无法访问：missing.txt"],
    ["empty.txt", "文件为空：empty.txt"],
    ["old.DOC", "不支持的文档格式：.DOC", { kind: "unsupported" }],
    ["README", "不支持的文档格式：(无扩展名)", { kind: "unsupported" }],
    ["huge.pdf", /^PDF 过大（150MB，/, { kind: "pdf", bytes: 157286400 }],
    ["folder.txt", /^读取文件失败：/],
    ["broken.pdf", /^PDF 解析失败：[^[]+（文件可能已损坏或加密）$/, { kind: "pdf" }],
    ["broken.docx", /^DOCX 解析失败：.+（文件可能已损坏）$/, { kind: "docx" }],
    ["broken.epub", /^EPUB 解析失败：zip 结构损坏（.+）（文件可能已损坏或加密）$/, { kind: "epub" }],
    ["bomb.docx", "DOCX 解析失败：内容太大，超出可处理的范围（文件可能已损坏）", { kind: "docx" }],
    ["locked.docx", "DOCX 有密码保护，请先去掉密码再放进来", { kind: "docx" }],
    ["word.txt", "解析失败：内容与扩展名不符", { kind: "text" }],
    ["print.md", "解析失败：内容与扩展名不符", { kind: "text" }],
    ["blank.docx", "文档无可提取文本", { kind: "docx" }],
  ];
  for (const [name, error, more = {}] of problems) {
    const { output, metadata } = await parse({ filePath: name });
    expect(metadata).toEqual({ error: typeof error === "string" ? error : expect.stringMatching(error), ...more });
    expect(output).toBe(
      `${metadata?.error}\n支持的格式：PDF / DOCX / TXT / MD / EPUB。请确认文件路径正确且文件未损坏。`,
    );
  }
  // The only path here that rejects; everything above is told in a reply.
  await expect(parse({ filePath: "../x.pdf" })).rejects.toThrow("Path escapes project directory: ");
  expect(await parse({ filePath: " " })).toMatchObject({ metadata: { error: "invalid-params" } });
});

// Each row gives the kind, the path it is asked at, a good answer, one without usable text, the
// error for that, and the form parts expected. For MinerU only the first entry of `md_content`
// counts: "二" is left out of the good answer and cannot rescue the bad one.
it.each([
  [
    "mineru",
    "/file_parse",
    { md_content: ["# 第一章\n", "二"] },
    { md_content: ["", "二"] },
    "MinerU 端点响应中未找到可用的 md_content 字段",
    ['name="files"; filename="a.pdf"', "Content-Type: application/pdf", 'name="return_md"', 'name="backend"'],
  ],
  [
    "docling",
    "/v1/convert/source",
    { document: { md: { content: "# 第一章\n" } } },
    { document: { content: "一" } },
    "docling 端点响应中未找到 document.md.content 字段",
    ['name="files"; filename="a.pdf"', "Content-Type: application/pdf", 'name="to_formats"'],
  ],
  [
    "custom",
    "/parse",
    { markdown: "# 第一章\n" },
    { markdown: " " },
    "custom 端点响应中未找到 markdown 字段",
    ['name="file"; filename="a.pdf"', "Content-Type: application/pdf"],
  ],
] as const)(
  "has a PDF read by a service of kind %s, and reads it itself when that fails",
  async (type, path, good, bad, missing, form) => {
    save("a.pdf", pdfFile([PAGE]));
    useService(type);
    answers[path] = JSON.stringify(good);
    expect(await reading.parseDocumentToMarkdown(project, "a.pdf")).toEqual({
      ok: true,
      content: "# 第一章\n",
      via: `endpoint-${type}`,
      kind: "pdf",
      notes: [],
    });
    expect(heard).toEqual(["/health", path, ...form]);

    const name = type === "mineru" ? "MinerU" : type;
    const failures: [answer: string | number, error: string][] = [
      [JSON.stringify(bad), missing],
      [500, `${name} 端点返回 HTTP 500`],
      ["<html>", `${name} 端点响应不是合法 JSON`],
    ];
    // The health check passes in each round, so these failures come from the parsing request
    // itself, and the built-in reader must still deliver the page.
    for (const [answer, error] of failures) {
      answers[path] = answer;
      expect(await reading.parseDocumentToMarkdown(project, "a.pdf")).toMatchObject({
        content: PAGE,
        via: "builtin-pdftext",
        notes: [`解析端点失败（${error}），已降级内置 PDF 文本层提取`],
      });
    }
  },
);

it("asks once whether the service is there, unless the author stopped it or asks again", async () => {
  expect(await reading.probeDocParser()).toEqual({ ok: false, detail: "未配置文档解析端点（使用内置解析）" });
  useService("custom");
  answers["/health"] = 503;
  // A check stopped by its caller reaches no server, and its failure is not kept: the next one
  // asks and gets the 503.
  expect(await reading.probeDocParser({ signal: AbortSignal.abort() })).toMatchObject({ ok: false });
  expect(heard).toEqual([]);
  const failed = { ok: false, kind: "custom", detail: "端点健康检查返回 HTTP 503" };
  expect(await reading.probeDocParser()).toEqual(failed);
  answers["/health"] = "";
  // The service is well again, but the kept failure is returned until `force` asks anew. Of the
  // calls in this test only two are heard, the first real one and the forced one.
  expect(await reading.probeDocParser()).toEqual(failed);
  expect(await reading.probeDocParser({ force: true })).toEqual({ ok: true, kind: "custom" });
  expect(await reading.probeDocParser()).toEqual({ ok: true, kind: "custom" });
  expect(heard).toEqual(["/health", "/health"]);
});
