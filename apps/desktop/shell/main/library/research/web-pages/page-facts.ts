import { cutText } from "@tessary/shared-contracts";

const TITLE_MAX_CHARS = 200;
/** As it is written, with characters by their names. */
const TITLE_READ_MAX_CHARS = 4000;
const META_VALUE_MAX_CHARS = 500;

/** What sites put behind the name of each page. */
const SITE_SUFFIXES = [
  / [-–—] ?萌娘百科/,
  /_百度百科/,
  / [-–—] ?维基百科/,
  / [-–—] ?Wikipedia/i,
  / [-–—] ?Fandom/i,
  / [-–—] ?Bangumi/i,
];

// Pages come from strangers. Each function here visits a place of the page once, where one pattern for a whole element
// can take minutes on a page made for it.

export async function extractPageTitle(html: string, url: string): Promise<string> {
  const written = titleElement(html).slice(0, TITLE_READ_MAX_CHARS);
  let title = (await decodeHtmlText(written)).replace(/\s+/g, " ").trim();
  for (const suffix of SITE_SUFFIXES) {
    const start = title.search(suffix);
    if (start > 0) title = title.slice(0, start).trim();
  }
  return cutText(title || urlTitleSegment(url) || "在线材料", TITLE_MAX_CHARS, "");
}

/** "灯&amp;影" is how a page writes "灯&影". */
async function decodeHtmlText(written: string): Promise<string> {
  const { load } = await import("cheerio/slim");
  return load(written.replaceAll("<", "&lt;"), null, false).text();
}

function titleElement(html: string): string {
  const opening = html.search(/<title[\s>]/i);
  const start = opening === -1 ? -1 : html.indexOf(">", opening);
  if (start === -1) return "";
  const inner = html.slice(start + 1);
  return inner.slice(0, Math.max(inner.search(/<\/title>/i), 0));
}

/** The last part of the path, as a person would write it. */
export function urlTitleSegment(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const segment = new URL(url).pathname.split("/").findLast((part) => part !== "");
  try {
    return segment && decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export interface PageOrigin {
  author: string | null;
  /** As the page writes it. */
  originDate: string | null;
}

export async function pageOrigin(html: string): Promise<PageOrigin> {
  const tags = metaTags(html);
  const firstOf = async (...keys: string[]) => {
    const written = keys.map((key) => metaContent(tags, key)).find(Boolean);
    return written === undefined ? null : decodeHtmlText(written);
  };
  return {
    author: await firstOf("author", "article:author"),
    originDate: await firstOf("article:published_time", "pubdate", "date"),
  };
}

interface MetaTag {
  key: string;
  content: string;
  isKeyFirst: boolean;
}

function metaTags(html: string): MetaTag[] {
  const tags: MetaTag[] = [];
  const opening = /<meta\s/gi;
  while (opening.exec(html)) {
    const end = html.indexOf(">", opening.lastIndex);
    if (end === -1) break;
    const tag = html.slice(opening.lastIndex - 1, end);
    opening.lastIndex = end;
    const key = /\s(?:name|property)\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(tag);
    const content = /\scontent\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(tag);
    if (!key || !content) continue;
    tags.push({
      key: (key[1] ?? key[2] ?? "").toLowerCase(),
      content: cutText((content[1] ?? content[2] ?? "").trim(), META_VALUE_MAX_CHARS, ""),
      isKeyFirst: key.index < content.index,
    });
  }
  return tags;
}

/** Of the tags in each of the two orders only the first counts. */
function metaContent(tags: readonly MetaTag[], key: string): string | undefined {
  const named = tags.filter((tag) => tag.key === key);
  return named.find((tag) => tag.isKeyFirst)?.content || named.find((tag) => !tag.isKeyFirst)?.content;
}
