/*
 * Reads one document of a project into text and tells how it was read, or why it could not be.
 * Path, presence, size and kind are checked before any content is loaded; the bytes then go to the
 * reader for their kind. The readers share `extract`, which runs the conversion on the text
 * threads and holds back large documents. A PDF is first offered to the configured service and
 * falls back to the built-in reader, with a note that says so. Problems with a document come back
 * as results, so callers look at `ok`.
 */
import { stat } from "node:fs/promises";
import { basename, extname, resolve } from "node:path";
import { readRegularFile } from "@tessary/desktop-agent";
import { type DocParserConfig, errorMessage } from "@tessary/shared-contracts";
import type { NetFetch } from "../../../research-network/research-fetch";
import type { Logger } from "../../ground/logging/process-logger";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { readSharedFile } from "../../ground/text-thread/shared-text";
import { type TextJob, TextLimitError } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createWorkQueues } from "../../ground/work-queues";
import { classifyDocumentKind } from "./document-kind";
import { DOCX_LOCKED } from "./docx-jobs";
import { documentJobs, type PlainText } from "./extract-jobs";
import { GARBLED_NOTE } from "./garbled-text";
import type { DocumentKind, ParsedDocument, ParseFailure, ParseResult } from "./parse-result";
import { createParserService, type ParserReply } from "./parser-service";
import type { ParserSettings } from "./parser-settings";

const MEGABYTE = 1024 * 1024;
/**
 * Compared with the size on disk, before the file is read into memory. It holds for the parser
 * service too.
 */
const PARSE_PDF_MAX_BYTES = 100 * MEGABYTE;
/** Of two such documents one waits: together they would take all threads for texts, and the window needs them too. */
const LARGE_BYTES = 2 * MEGABYTE;
/** How the reader of PDFs says it. */
const NEEDS_PASSWORD = /^No password given/;
/** Thousands of pages take minutes on a slow machine. */
const READING_LIMIT_MS = 10 * 60_000;

export interface DocumentReadingNeeds {
  parserSettings: Pick<ParserSettings, "readDocParserConfig">;
  netFetch: NetFetch;
  textThreads: Pick<TextThreads, "run">;
  log: Logger;
}

/**
 * `path` starts from the folder, and must stay within it: leading out is the one thing that throws. The signal ends what
 * is asked of a parser service.
 */
export type ParseDocument = (folder: string, path: string, signal?: AbortSignal) => Promise<ParseResult>;

/** Reads documents of every kind, a PDF by the author's parser service where there is one. */
export function createDocumentReading({ parserSettings, netFetch, textThreads, log }: DocumentReadingNeeds) {
  const service = createParserService(parserSettings, netFetch);

  // One set of queues for this reading, so large documents wait for each other across calls and
  // kinds.
  const enqueueLarge = createWorkQueues();

  const extract = async <Text>(job: TextJob<Uint8Array, Text>, bytes: Uint8Array): Promise<Text> => {
    try {
      // A function, so that a large document is handed to the threads only when its turn comes and
      // its ten minutes do not run while it waits.
      const read = () => textThreads.run(job, bytes, READING_LIMIT_MS);
      // The key is the same for all, which puts every document above 2 MB into one line. Smaller
      // ones go past it.
      return await (bytes.length > LARGE_BYTES ? enqueueLarge("", read) : read());
    } catch (error) {
      // Other errors pass unchanged, because the readers recognise a password by the message.
      if (!(error instanceof TextLimitError)) throw error;
      log.warn({ err: error.message, job: job.name }, "document takes more than it may");
      throw new Error("内容太大，超出可处理的范围");
    }
  };

  const readWord = async (bytes: Uint8Array): Promise<ParseResult> => {
    try {
      const content = await extract(documentJobs.docx, bytes);
      if (!content.trim()) return parseFailed("docx", "文档无可提取文本");
      return { ok: true, content, via: "builtin-docx", kind: "docx", notes: [] };
    } catch (error) {
      // Compared by message, so it must arrive here word for word. It already tells the author
      // what to do and gets no hint about damage.
      if (errorMessage(error) === DOCX_LOCKED) return parseFailed("docx", DOCX_LOCKED);
      return parseFailed("docx", `DOCX 解析失败：${errorMessage(error)}（文件可能已损坏）`);
    }
  };

  const readEpub = async (bytes: Uint8Array): Promise<ParseResult> => {
    try {
      const { text, kind, documents, avgCharsPerDoc, notes } = await extract(documentJobs.epub, bytes);
      if (!text.trim()) return parseFailed("epub", "EPUB 无可提取文本");
      const read: ParsedDocument = { ok: true, content: text, via: "builtin-epub", kind: "epub", notes };
      // An EPUB made of pictures is still a success with a note and `scanned`, whereas a scanned
      // PDF is a failure. What little text it has is returned.
      if (kind === "text") return read;
      const average = Math.round(avgCharsPerDoc);
      const note = `EPUB 疑似扫描图版本（${documents} 个文档平均 ${average} 字符/个，低于 50 判定阈值）——正文以图片为主，文本内容可能严重缺失。`;
      return { ...read, notes: [...notes, note], scanned: true };
    } catch (error) {
      return parseFailed("epub", `EPUB 解析失败：${errorMessage(error)}（文件可能已损坏或加密）`);
    }
  };

  /** Markdown of the service, or a note that tells why there is none; nothing where no service is configured. */
  const askService = async (
    config: DocParserConfig,
    name: string,
    bytes: Buffer,
    signal?: AbortSignal,
  ): Promise<Extract<ParserReply, { ok: true }> | string | undefined> => {
    // Undefined means that nobody was asked, which needs no note. A string is the note for a
    // service that was asked in vain.
    if (!config.type || !config.baseUrl) return undefined;
    // The check comes first, so that a service known to be down is not sent the whole document.
    const { ok, detail = "未知原因" } = await service.probeDocParser({ signal });
    if (!ok) return `解析端点探活失败（${detail}），已降级内置 PDF 文本层提取`;
    const reply = await service.parseViaEndpoint(config, { bytes, name, mediaType: "application/pdf" }, signal);
    return reply.ok ? reply : `解析端点失败（${reply.error}），已降级内置 PDF 文本层提取`;
  };

  const readPdf = async (path: string, bytes: Buffer, signal?: AbortSignal): Promise<ParseResult> => {
    // The settings are read for each PDF, so a change counts from the next one on. This stands
    // outside the `try` below: an error thrown here is caught by `parseDocumentToMarkdown`.
    const reply = await askService(parserSettings.readDocParserConfig(), basename(path), bytes, signal);
    if (typeof reply === "object") return { ok: true, content: reply.markdown, via: reply.via, kind: "pdf", notes: [] };
    // The service's failure opens the notes and stays with the result whether the built-in reader
    // succeeds or finds only scanned pages.
    const notes = reply === undefined ? [] : [reply];
    try {
      const { kind, text, pages, scannedPages, avgCharsPerPage } = await extract(documentJobs.pdf, bytes);
      if (kind === "scanned") {
        const error = `${scannedPdf(pages, avgCharsPerPage)}。`;
        return { ok: false, reason: "scanned", pages, scannedPages, avgCharsPerPage, notes, error };
      }
      // Reached when the document as a whole has text. With pages 2 and 5 empty, the note names
      // "2、5".
      if (scannedPages.length > 0)
        notes.push(`第 ${scannedPages.join("、")} 页疑似扫描页（无文本层），这些页内容可能缺失。`);
      return { ok: true, content: text, via: "builtin-pdftext", kind: "pdf", pages, scannedPages, notes };
    } catch (error) {
      if (NEEDS_PASSWORD.test(errorMessage(error))) return parseFailed("pdf", "PDF 有密码保护，请先去掉密码再放进来");
      return parseFailed("pdf", `PDF 解析失败：${errorMessage(error)}（文件可能已损坏或加密）`);
    }
  };

  const parseDocumentToMarkdown: ParseDocument = async (folder, path, signal) => {
    const fullPath = resolve(folder, path);
    // Must come before `stat`, so that nothing outside the folder is even looked at. `resolve` has
    // already worked out any ".." and turned an absolute path into itself.
    assertWithinProject(folder, fullPath);
    // Undefined stands for a file that cannot be reached, which keeps it apart from an empty one
    // with size 0.
    const size = await stat(fullPath).then(
      (file) => file.size,
      () => undefined,
    );
    if (size === undefined) return { ok: false, reason: "missing", error: `文件不存在或无法访问：${path}` };
    if (size === 0) return { ok: false, reason: "empty", error: `文件为空：${path}` };
    const kind = classifyDocumentKind(path);
    if (kind === "unsupported") {
      const error = `不支持的文档格式：${extname(path) || "(无扩展名)"}`;
      return { ok: false, reason: "unsupported", kind, error };
    }
    // The other kinds have no limit on file size here; theirs show up as a `TextLimitError` during
    // extraction.
    if (kind === "pdf" && size > PARSE_PDF_MAX_BYTES) {
      const megabytes = Math.round(size / MEGABYTE);
      const error = `PDF 过大（${megabytes}MB，超过 100MB 上限）。请拆分文档，或直接在 MinerU/docling 端点的界面中解析该文件。`;
      return { ok: false, reason: "too-large-pdf", kind, bytes: size, error };
    }
    let bytes: Buffer;
    try {
      // The converters of the others need memory of their own.
      bytes = await (kind === "text" ? readSharedFile : readRegularFile)(fullPath);
    } catch (error) {
      // A folder with a document's name, such as "folder.txt" in the tests, passes the checks
      // above and ends here.
      return { ok: false, reason: "read-failed", error: `读取文件失败：${errorMessage(error)}` };
    }
    try {
      switch (kind) {
        case "pdf":
          // The `await` in these returns matters: without it a rejection would pass by the `catch`
          // below.
          return await readPdf(path, bytes, signal);
        case "docx":
          return await readWord(bytes);
        case "epub":
          return await readEpub(bytes);
        case "text":
          return readText(await extract(documentJobs.text, bytes));
      }
    } catch (error) {
      // Word and EPUB readers turn their own errors into results. What arrives here comes from
      // plain text or from asking the service about a PDF.
      log.warn({ err: errorMessage(error), filePath: path }, "parse_document: unexpected failure");
      return parseFailed(kind, `解析失败：${errorMessage(error)}`);
    }
  };

  return { parseDocumentToMarkdown, probeDocParser: service.probeDocParser };
}

/**
 * Undefined means that the bytes are no text at all, and that is a failure. Garbled text is still
 * returned, with a note, since part of it may be legible.
 */
function readText(text: PlainText | undefined): ParseResult {
  if (!text) return parseFailed("text", "解析失败：内容与扩展名不符");
  const { content, isReadable } = text;
  const read: ParsedDocument = { ok: true, content, via: "direct-read", kind: "text", notes: [] };
  if (isReadable) return read;
  return { ...read, notes: [GARBLED_NOTE], nonUtf8: true };
}

const parseFailed = (kind: DocumentKind, error: string): ParseFailure => ({
  ok: false,
  reason: "parse-failed",
  kind,
  error,
});

/** Without its full stop: what follows depends on who is told. */
export const scannedPdf = (pages: number, avgCharsPerPage: number): string =>
  `该 PDF 疑似扫描件（共 ${pages} 页，文本层平均 ${Math.round(avgCharsPerPage)} 字符/页，低于 50 的判定阈值）——内置文本层提取拿不到可用内容`;
