import { cutText } from "@tessary/shared-contracts";

const TITLE_MAX_CHARS = 200;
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

export function extractPageTitle(html: string, url: string): string {
  let title = titleElement(html).replace(/\s+/g, " ").trim();
  for (const suffix of SITE_SUFFIXES) {
    const start = title.search(suffix);
    if (start > 0) title = title.slice(0, start).trim();
  }
  return cutText(title || urlTitleSegment(url) || "在线材料", TITLE_MAX_CHARS, "");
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

export function pageOrigin(html: string): PageOrigin {
  const tags = metaTags(html);
  const firstOf = (...keys: string[]) => keys.map((key) => metaContent(tags, key)).find(Boolean) ?? null;
  return {
    author: firstOf("author", "article:author"),
    originDate: firstOf("article:published_time", "pubdate", "date"),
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
