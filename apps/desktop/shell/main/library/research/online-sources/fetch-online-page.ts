/*
 * Fetches an address and returns its text as Markdown together with title and origin, or a record
 * of why that failed. The address is checked, the page fetched, its text extracted and cut, and
 * its facts read, in that order. The helpers throw a `NoPageError` that carries the reason, and
 * one catch in the returned function turns whatever was thrown into the failure record.
 */
import { capFetchedText, errorMessage, ONLINE_IMPORT_MAX_TEXT_CHARS } from "@tessary/shared-contracts";
import { assertPublicHttpUrl } from "../../../../research-network/public-address";
import { ResearchNetworkError } from "../../../../research-network/research-errors";
import { classifyContentType, type FetchedPage, type FetchPage } from "../web-pages/fetch-page";
import { extractPageTitle, type PageOrigin, pageOrigin } from "../web-pages/page-facts";
import type { HtmlToMarkdown } from "../web-pages/page-text";
import { unpackMoeSkinTemplate } from "./skin-template";

/**
 * Compared with the trimmed length: 49 characters are refused, 50 pass.
 */
const EMPTY_CONTENT_MIN_CHARS = 50;

export interface OnlinePageNeeds {
  netFetchPage: FetchPage;
  htmlToMarkdown: HtmlToMarkdown;
  /** The hosts that may be reached wherever they lie. */
  researchFetchAllowlist: () => readonly string[];
}

export interface OnlinePage extends PageOrigin {
  ok: true;
  content: string;
  truncated: boolean;
  /** Of the whole text. */
  originalChars: number;
  title: string;
  finalUrl: string;
}

export interface OnlinePageFailure {
  ok: false;
  error: "bad-url" | "fetch-failed" | "oversize" | "empty-content";
  /** For the author. */
  message: string;
}

/** Never fails. */
export type FetchOnlinePage = (url: string) => Promise<OnlinePage | OnlinePageFailure>;

/**
 * Brings the failure's reason from the helpers to the catch in `fetchOnlinePageAsMarkdown`, which
 * could not tell it from the message alone.
 */
class NoPageError extends Error {
  override readonly name = "NoPageError";

  constructor(
    readonly reason: OnlinePageFailure["error"],
    message: string,
  ) {
    super(message);
  }
}

/** A page as material: its text as Markdown, and what it says of itself. */
export function createFetchOnlinePage(needs: OnlinePageNeeds): FetchOnlinePage {
  return async function fetchOnlinePageAsMarkdown(url) {
    try {
      const page = await fetchPublicPage(url, needs);
      const whole = await textOfPage(page, needs.htmlToMarkdown);
      const { text: content, truncated } = capFetchedText(whole, ONLINE_IMPORT_MAX_TEXT_CHARS);
      if (content.trim().length < EMPTY_CONTENT_MIN_CHARS)
        throw new NoPageError("empty-content", "抽取后正文近空（页面可能是纯 JS 渲染模板壳，无可提取正文）。");
      const { finalUrl, body } = page;
      // Title and origin come from the raw body, because they are read from the page's markup and
      // not from the Markdown.
      const title = await extractPageTitle(body, finalUrl);
      const origin = await pageOrigin(body);
      return { ok: true, content, truncated, originalChars: whole.length, title, finalUrl, ...origin };
    } catch (error) {
      // An error of another kind has no reason of its own and counts as "fetch-failed".
      const reason = error instanceof NoPageError ? error.reason : "fetch-failed";
      return { ok: false, error: reason, message: errorMessage(error) };
    }
  };
}

async function fetchPublicPage(
  url: string,
  { netFetchPage, researchFetchAllowlist }: OnlinePageNeeds,
): Promise<FetchedPage> {
  if (!URL.canParse(url)) throw new NoPageError("bad-url", `URL 无法解析：${url}`);
  const { protocol } = new URL(url);
  if (protocol !== "http:" && protocol !== "https:")
    throw new NoPageError("bad-url", `仅支持 http/https 地址（收到 ${protocol}）`);

  // Read once, so that the first check, the fetch and the check after a redirect all go by the
  // same list.
  const allowlist = researchFetchAllowlist();
  const assertPublic = (address: string, problem: string) =>
    assertPublicHttpUrl(address, allowlist).catch((error: unknown) => {
      throw new NoPageError("fetch-failed", `${problem}：${errorMessage(error)}`);
    });
  // Has to come before the fetch, so that no request goes out to an address that this check
  // refuses.
  await assertPublic(url, "目标地址被安全策略拦截");
  const page = await netFetchPage(url, allowlist).catch((error: unknown) => {
    // Only this reason becomes "oversize"; other rejections of the fetch are reported as
    // "fetch-failed".
    if (error instanceof ResearchNetworkError && error.reason === "body-too-large")
      throw new NoPageError("oversize", "页面过大（原始响应超过 2097152 字节下载上限），已中止。");
    throw new NoPageError("fetch-failed", `抓取失败：${errorMessage(error)}`);
  });
  if (!page.ok) throw new NoPageError("fetch-failed", `抓取失败：HTTP ${page.status}（${page.finalUrl}）`);
  // A redirect can end at a host that the first check never saw, so the final address must pass as
  // well before the body is used.
  if (page.isRedirected) await assertPublic(page.finalUrl, "重定向目标被安全策略拦截");
  return page;
}

async function textOfPage({ contentType, body }: FetchedPage, htmlToMarkdown: HtmlToMarkdown): Promise<string> {
  const kind = classifyContentType(contentType);
  // Plain text is taken as it stands, without the Markdown conversion.
  if (kind === "text") return body;
  if (kind !== "html") {
    const problem = `该 URL 返回 ${contentType} 内容，在线导入仅支持 HTML/文本页（PDF/图片请先下载后走本地材料导入）。`;
    throw new NoPageError("fetch-failed", problem);
  }
  // Unpacking comes before the conversion, since text inside a template element does not count as
  // text of the page.
  return htmlToMarkdown(unpackMoeSkinTemplate(body)).catch((error: unknown) => {
    throw new NoPageError("fetch-failed", `正文抽取失败：${errorMessage(error)}`);
  });
}

/** What the record of a cut page says of it. */
export const onlineTruncationNote = (originalChars: number): string =>
  `在线页正文超上限已截断：原文 ${originalChars} 字符，保留前 ${ONLINE_IMPORT_MAX_TEXT_CHARS} 字符。`;
