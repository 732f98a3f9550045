/*
 * Answers a tool call that asks for the text of a document. The handler takes path and character
 * limit from untyped parameters, has the document read by the function it was given, and shapes
 * the result into output for the model and metadata beside it. Success and failure go separate
 * ways, and the title is put in front of either. Shortening happens here, after the whole document
 * has been read.
 */
import { capFetchedText, cutText, recordOf, trimmed } from "@tessary/shared-contracts";
import { wantedCount } from "../../ground/wanted-count";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { DOCUMENT_FORMAT_NAMES } from "./document-kind";
import { type ParseDocument, scannedPdf } from "./parse-document";
import type { ParsedDocument, ParseFailure, ParseRoute } from "./parse-result";

const CHAR_LIMITS = { usual: 32_000, most: 64_000 };

/**
 * Typed by route, so a new route without a label does not compile.
 */
const ROUTE_LABELS: Readonly<Record<ParseRoute, string>> = {
  "endpoint-mineru": "端点 MinerU",
  "endpoint-docling": "端点 docling",
  "endpoint-custom": "端点 custom",
  "builtin-pdftext": "内置 PDF 文本层",
  "builtin-docx": "内置 DOCX 转换",
  "builtin-epub": "内置 EPUB 解包",
  "direct-read": "直读",
};

export function createParseDocumentHandler(parseDocumentToMarkdown: ParseDocument): ToolHandler {
  return async ({ params, projectDir, abort }) => {
    const { filePath, maxChars } = coerceParseDocParams(params);
    // A path of blanks is empty once trimmed and ends here, before the reader is called.
    if (!filePath) {
      const output = "参数无效，请提供要解析的文档路径（filePath 字符串，项目内相对路径，如 research/设定集.pdf）。";
      return { title: "parse_document", output, metadata: { error: "invalid-params" } };
    }
    const title = `parse_document: ${cutText(filePath, 40, "")}`;
    const result = await parseDocumentToMarkdown(projectDir, filePath, abort);
    if (result.ok) return { title, ...successReply(filePath, result, maxChars) };
    return { title, ...failureReply(result) };
  };
}

function coerceParseDocParams(params: unknown): { filePath: string; maxChars: number } {
  const { filePath, maxChars } = recordOf(params) ?? {};
  // By the tests, 2.5 becomes 3 and -5 becomes 1, while the string "1" does not shorten the text.
  return { filePath: trimmed(filePath), maxChars: wantedCount(maxChars, CHAR_LIMITS) };
}

type Reply = Omit<ToolReply, "title">;

function successReply(filePath: string, document: ParsedDocument, maxChars: number): Reply {
  const { content, via, kind, pages, scannedPages, notes } = document;
  const { text, truncated } = capFetchedText(content, maxChars);
  // The text already carries the notice of its shortening, so `chars` below counts that notice
  // too.
  const lines = [text, "", "---", `来源: ${filePath}（解析: ${ROUTE_LABELS[via]}）`];
  if (pages !== undefined) lines.push(`页数: ${pages}`);
  return {
    output: [...lines, ...noteLines(notes)].join("\n"),
    metadata: { via, kind, chars: text.length, truncated, pages, scannedPages },
  };
}

function failureReply(failure: ParseFailure): Reply {
  if (failure.reason !== "scanned") {
    const output = `${failure.error}\n支持的格式：${DOCUMENT_FORMAT_NAMES}。请确认文件路径正确且文件未损坏。`;
    // The rest, such as `kind` or `bytes`, passes into the metadata as it is: a field added to a
    // failure shows up there by itself.
    const { reason: _, ok: __, ...metadata } = failure;
    return { output, metadata };
  }
  // A scanned PDF gets advice of its own, since the general hint about path and damage would not
  // help. Its notes are shown as well, so a parser service that failed before is still mentioned.
  const { pages, scannedPages, avgCharsPerPage, notes } = failure;
  const lines = [
    `${scannedPdf(pages, avgCharsPerPage)}，未返回正文。`,
    "建议二选一：",
    "- 在设置「研究与视觉」配置文档解析端点（MinerU / docling，带 OCR 能力）后重试 parse_document；",
    "- 将 PDF 页面截图保存到项目内，用 analyze_image 逐页视觉识别（视觉模型未配置时会返回手动分析导出协议）。",
    ...noteLines(notes),
  ];
  return {
    output: lines.join("\n"),
    metadata: {
      via: "builtin-pdftext",
      kind: "pdf",
      scanned: true,
      pages,
      scannedPages,
      avgCharsPerPage: Math.round(avgCharsPerPage),
    },
  };
}

const noteLines = (notes: readonly string[]): string[] => notes.map((note) => `备注: ${note}`);
