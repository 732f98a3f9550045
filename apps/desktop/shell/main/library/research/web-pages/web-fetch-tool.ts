/*
 * Answers the model's request for one web page with its text, or with a reply that says what went
 * wrong. A call has its parameters read, its address checked, the page fetched, and the body
 * converted and capped, in that order. Bad parameters, HTTP errors and content types it cannot
 * read are answered directly, while thrown errors meet in one catch that turns them into a reply
 * too. No state is kept between calls.
 */
import { capFetchedText, cutText, errorMessage, recordOf, trimmed } from "@tessary/shared-contracts";
import { assertPublicHttpUrl } from "../../../../research-network/public-address";
import { ResearchNetworkError, SsrfBlockedError } from "../../../../research-network/research-errors";
import type { Logger } from "../../../ground/logging/process-logger";
import { wantedCount } from "../../../ground/wanted-count";
import type { ToolHandler, ToolReply } from "../../../workspace/tool-calls/tool-handler";
import { sourceLines } from "../source-lines";
import { type ContentKind, classifyContentType, type FetchedPage, type FetchPage } from "./fetch-page";
import type { HtmlToMarkdown } from "./page-text";

const CHAR_LIMITS = { usual: 16_000, most: 32_000 };

export interface WebFetchNeeds {
  netFetchPage: FetchPage;
  htmlToMarkdown: HtmlToMarkdown;
  /** The hosts that may be reached wherever they lie. */
  researchFetchAllowlist: () => readonly string[];
  log: Logger;
}

/** Whatever goes wrong is told to the model, with what to try next. */
export function createWebFetchHandler(needs: WebFetchNeeds): ToolHandler {
  return async ({ params, abort }) => {
    const { url, maxChars } = coerceFetchParams(params);
    if (!url) {
      const output = "参数无效，请提供要抓取的 URL（url 字符串，http/https）。";
      return { title: "web_fetch", output, metadata: { error: "invalid-params" } };
    }
    try {
      // Read once per call, so the check before the request, the request itself and the check
      // after a redirect all work with the same list.
      const allowlist = needs.researchFetchAllowlist();
      // Asked here as well, for a plain answer: within the request, a refusal is one of many failures.
      await assertPublicHttpUrl(url, allowlist);
      const page = await needs.netFetchPage(url, allowlist, abort);
      if (!page.ok) return statusReply(url, page);
      // A redirect can end at another address than the one checked above, so that address has to
      // pass as well before its text goes into a reply.
      if (page.isRedirected) await assertPublicHttpUrl(page.finalUrl, allowlist);
      // The await matters: without it a rejection from the conversion would leave this function
      // past the catch below.
      return await pageReply(url, page, maxChars, needs);
    } catch (error) {
      return failureReply(url, error);
    }
  };
}

/**
 * The model may send anything; what is no record is read as one without fields.
 */
function coerceFetchParams(params: unknown): { url: string; maxChars: number } {
  const { url, maxChars } = recordOf(params) ?? {};
  return { url: trimmed(url), maxChars: wantedCount(maxChars, CHAR_LIMITS) };
}

const titleOf = (url: string): string => `web_fetch: ${cutText(url, 40, "")}`;

async function pageReply(
  url: string,
  page: FetchedPage,
  maxChars: number,
  { htmlToMarkdown, log }: WebFetchNeeds,
): Promise<ToolReply> {
  const { finalUrl, contentType, body, isRedirected } = page;
  const kind = classifyContentType(contentType);
  if (kind !== "html" && kind !== "text")
    return {
      title: titleOf(url),
      output: otherTool(kind, contentType),
      metadata: { url, finalUrl, kind, contentType },
    };

  // Plain text passes through untouched. A failed conversion is logged and then thrown on, so that
  // the handler's catch still answers with a failure reply.
  const whole =
    kind === "text"
      ? body
      : await htmlToMarkdown(body).catch((error: unknown) => {
          log.warn({ err: errorMessage(error), url }, "web_fetch: the page could not be converted");
          throw error;
        });
  // The limit applies to the converted text, not to the HTML. The source lines are joined on
  // afterwards, so a page that was cut still names where it came from.
  const { text, truncated } = capFetchedText(whole, maxChars);
  const remarks = [
    ...(isRedirected ? [`重定向: ${url} → ${finalUrl}`] : []),
    ...(contentType ? [] : ["备注: 响应未声明 Content-Type，已按纯文本返回。"]),
  ];
  return {
    title: titleOf(url),
    output: [text, "", ...sourceLines(finalUrl, ...remarks)].join("\n"),
    metadata: { url, finalUrl, redirected: isRedirected, kind, contentType, chars: text.length, truncated },
  };
}

function otherTool(kind: Exclude<ContentKind, "html" | "text">, contentType: string): string {
  if (kind === "pdf")
    return `该 URL 返回 PDF 文档（${contentType}），web_fetch 不解析 PDF 二进制。请用 parse_document 解析本地 PDF（filePath 传项目内相对路径；文件在线上时请用户下载到项目目录后重试）；扫描件或解析失败时改走 analyze_image 视觉路径。`;
  if (kind === "image")
    return `该 URL 返回图片（${contentType}），web_fetch 不做图像分析。请改用 analyze_image 工具做视觉分析（url 传同一地址）。`;
  return `不支持的响应类型：${contentType}。web_fetch 支持 HTML / 纯文本 / Markdown / JSON / XML；PDF 请用 parse_document，图片请用 analyze_image，需要 JS 渲染的页面请用 render_page。`;
}

function statusReply(url: string, { status, finalUrl }: FetchedPage): ToolReply {
  const output = `抓取失败：HTTP ${status}（${url}）。请确认地址正确后重试，或先用 web_search 找到可用来源。`;
  return { title: titleOf(url), output, metadata: { url, finalUrl, status, error: `HTTP ${status}` } };
}

function failureReply(url: string, error: unknown): ToolReply {
  // The URL is taken from the error, since the refused address may be the redirect target rather
  // than the one asked for.
  if (error instanceof SsrfBlockedError) {
    const output = `${error.message}\n（安全策略：仅允许公网 http/https 地址；如需访问本地服务，请在设置「研究与视觉」中把它配置为研究端点。）`;
    return { title: "web_fetch", output, metadata: { url: error.url, blocked: true, blockReason: error.blockReason } };
  }
  if (error instanceof ResearchNetworkError && error.reason === "body-too-large") {
    // 2097152 is 2 × 1024 × 1024 bytes. The figure is written into the text, so it has to change
    // together with the download cap.
    const output =
      "页面过大（原始响应超过 2097152 字节下载上限），已中止抓取。可改用 render_page 渲染捕获，或请用户把内容保存进项目后用 parse_document 解析。";
    return { title: titleOf(url), output, metadata: { url, error: "body-too-large" } };
  }
  // Whatever is left, a failed conversion among it, is told by its message alone.
  const message = errorMessage(error);
  const output = `抓取失败：${message}。请确认 URL 可达后重试，或先用 web_search 找到可用来源。`;
  return { title: "web_fetch", output, metadata: { url, error: message } };
}
