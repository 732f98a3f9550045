/*
 * Turns the bytes of an EPUB into its text in reading order, with notes on what was left out. The
 * container leads to the package, whose manifest maps ids to files and whose spine gives the
 * order; the table of contents supplies heading depths and titles that pages lack. With these at
 * hand, one loop goes through the spine until it ends or a limit is passed. Single gaps in a book
 * become notes, while a book that is broken, encrypted or without any text document throws.
 */
import { posix } from "node:path";
import { errorMessage, groupByKey, readHeading } from "@tessary/shared-contracts";
import { type BoundedArchive, boundedArchive } from "./bounded-archive";
import { type ContentsEntry, readContents } from "./epub-contents";
import { countNonBlank, SCANNED_PAGE_CHAR_THRESHOLD } from "./scanned-text";
import { attributesOf, epubHtmlToText, type HeadingDepths, headingOf } from "./xhtml-text";

/** Of one book, without its blanks. */
const EPUB_MAX_TEXT_CHARS = 20_000_000;
/**
 * One UTF-16 unit takes at most three bytes in UTF-8: 雨 takes three, and a surrogate pair takes
 * four for two units. So 20,000,000 units fit into 60,000,000 bytes.
 */
const EPUB_UTF8_MAX_BYTES_PER_UNIT = 3;

const PACKAGE_TYPE = "application/oebps-package+xml";
/** The table of contents of books before EPUB 3. */
const NCX_TYPE = "application/x-dtbncx+xml";
const TEXT_TYPES: ReadonlySet<string> = new Set(["application/xhtml+xml", "text/html"]);
/** Left out without a word, as are pictures, sounds and films. */
const TYPES_WITHOUT_TEXT: ReadonlySet<string> = new Set([
  "text/css",
  NCX_TYPE,
  "application/oebps-page-map+xml",
  "application/smil+xml",
  "application/vnd.ms-opentype",
  "application/font-woff",
  "application/x-font-ttf",
  "application/x-font-otf",
  "application/x-font-woff",
  "font/woff",
  "font/woff2",
]);

export interface EpubText {
  kind: "text" | "scanned";
  text: string;
  /** How many were read, empty ones included. */
  documents: number;
  /**
   * Counts characters that are not blank, and alone decides `kind`.
   */
  avgCharsPerDoc: number;
  /** For the author: what was left out. */
  notes: string[];
}

/** The texts of a book in the order in which it is read. */
export function extractEpubText(bytes: Uint8Array, maxTextChars = EPUB_MAX_TEXT_CHARS): EpubText {
  const limitBytes = maxTextChars * EPUB_UTF8_MAX_BYTES_PER_UNIT;
  const archive = openArchive(bytes);
  const { manifest, spine } = readPackage(archive);
  const { depths, titleOf } = contentsOf(archive, [...manifest.values()]);
  const isEncrypted = encryptedTextsOf(archive);

  const notes: string[] = [];
  const texts: string[] = [];
  let total = 0;
  // Counts ids that the manifest lacks as well as files that the archive lacks.
  let missing = 0;
  let isCut = false;
  for (const idref of spine) {
    const item = manifest.get(idref);
    if (!item) {
      missing++;
      continue;
    }
    const { path, mediaType } = item;
    if (!TEXT_TYPES.has(mediaType)) {
      if (!isKnownNonTextMediaType(mediaType))
        notes.push(`spine item ${idref} media-type ${mediaType || "none"} skipped`);
      continue;
    }
    const size = archive.sizeOf(path);
    if (size === undefined) {
      missing++;
      continue;
    }
    // Compares the size that the archive states, before the page is unpacked. The loop ends here
    // instead of going on with the next page, so this case leaves two notes.
    if (size > limitBytes) {
      notes.push(`spine 文档 ${path} 声明解压 ${size} 字节超过 ${limitBytes} 字节防炸上限，已跳过解压（防解压炸弹）。`);
      isCut = true;
      break;
    }
    const xhtml = archive.readText(path) ?? "";
    // Can only be asked once the page is read, as one of the signs lies in its content. One
    // encrypted page refuses the whole book, even after others were read.
    if (isEncrypted(path, xhtml)) throw new Error("含加密清单（DRM 保护），无法本地解析");
    const text = withTitle(epubHtmlToText(xhtml, depths), xhtml, titleOf(path));
    // Added before the limit is checked, so the page that passes the limit stays in the text as a
    // whole.
    texts.push(text);
    total += countNonBlank(text);
    if (total > maxTextChars) {
      isCut = true;
      break;
    }
  }

  const documents = texts.length;
  if (missing > 0) notes.push(`spine 有 ${missing} 项引用在 manifest 中缺失或文件不存在，已跳过。`);
  if (isCut) notes.push(`解压文本超过 ${maxTextChars} 字符上限，已截断至前 ${documents} 个文档。`);
  // Must come before the division below, which would give NaN for no documents.
  if (documents === 0)
    throw new Error(missing > 0 ? "spine 无可读文本文档（引用全部缺失）" : "spine 无文本文档（xhtml/html）");
  const avgCharsPerDoc = total / documents;
  return {
    kind: avgCharsPerDoc < SCANNED_PAGE_CHAR_THRESHOLD ? "scanned" : "text",
    text: texts.filter(Boolean).join("\n\n").trim(),
    documents,
    avgCharsPerDoc,
    notes,
  };
}

function openArchive(bytes: Uint8Array): BoundedArchive {
  try {
    // This bound follows from the default limit, also where the caller passes a smaller
    // `maxTextChars`.
    return boundedArchive(bytes, EPUB_MAX_TEXT_CHARS * EPUB_UTF8_MAX_BYTES_PER_UNIT);
  } catch (error) {
    throw new Error(`zip 结构损坏（${errorMessage(error)}）`, { cause: error });
  }
}

/** Not every protected book lists what is encrypted. */
const RIGHTS_FILES = ["META-INF/rights.xml", "META-INF/sinf.xml", "rights.xml"];

/** Layout programs list their fonts as encrypted in books that anybody may read. */
function encryptedTextsOf(archive: BoundedArchive): (path: string, xhtml: string) => boolean {
  const list = archive.readText("META-INF/encryption.xml") ?? "";
  // Goes through `placeOf` like the paths of the manifest, so that both are written alike and can
  // be compared.
  const listed = new Set(attributesOf(list, "cipherreference").map(({ uri = "" }) => placeOf(archive, uri)));
  const hasRights = RIGHTS_FILES.some((path) => archive.sizeOf(path) !== undefined);
  // A rights file alone proves nothing, so the page must also fail to begin like markup.
  // `trimStart` removes a byte order mark too.
  return (path, xhtml) => listed.has(path) || (hasRights && !xhtml.trimStart().startsWith("<"));
}

interface ManifestItem {
  /** In the archive. */
  path: string;
  mediaType: string;
  isContents: boolean;
}

interface Contents {
  depths: HeadingDepths;
  /** What the contents call a file that is listed once. */
  titleOf(path: string): ContentsEntry | undefined;
}

/** Many books have two tables, for older readers and for newer ones, and not both are always filled. */
function contentsOf(archive: BoundedArchive, items: readonly ManifestItem[]): Contents {
  // Takes the table with the most entries; of equal ones, the first in the manifest. Addresses
  // count from the folder of the table: `Text/0.xhtml#top` in `OEBPS/toc` gives
  // `OEBPS/Text/0.xhtml`. Without a table there are no depths and no titles.
  const [fullest = []] = items
    .filter(({ isContents }) => isContents)
    .map(({ path }) =>
      readContents(archive.readText(path) ?? "").map((entry) => ({
        ...entry,
        file: placeOf(archive, posix.join(posix.dirname(path), entry.address.replace(/#.*/, ""))),
      })),
    )
    .sort((one, other) => other.length - one.length);
  const byFile = groupByKey(fullest, ({ file }) => file);
  // A later entry of a map replaces an earlier one with the same key; in reverse order, the first
  // mention of a repeated heading therefore sets its depth.
  return {
    depths: new Map(fullest.toReversed().map(({ text, depth }) => [text, depth])),
    titleOf(path) {
      // A file with several entries holds several chapters, and none of their names fits the whole
      // page.
      const [only, ...others] = byFile.get(path) ?? [];
      return others.length === 0 ? only : undefined;
    },
  };
}

const TITLE_WITHIN_PARAGRAPHS = 5;

/** In some books the title is a picture, and only the contents have its words. */
function withTitle(text: string, xhtml: string, entry: ContentsEntry | undefined): string {
  if (!entry || text === "") return text;
  // Looks only at the first paragraphs, since a heading further down is no title of the page. A
  // small heading counts only if it has a depth.
  const hasTitle = text.split("\n\n", TITLE_WITHIN_PARAGRAPHS).some((paragraph) => {
    const heading = readHeading(paragraph);
    return heading && (heading.level !== "small" || heading.depth !== null);
  });
  const [, place] = entry.address.split("#");
  // The title belongs in front only if nothing readable precedes its place, so the markup before
  // the quoted id is turned into text and must come out empty. An address without a place means
  // the beginning of the file.
  const beginsThere = !place || epubHtmlToText(xhtml.slice(0, xhtml.indexOf(`"${place}"`))) === "";
  return hasTitle || !beginsThere ? text : `${headingOf(entry.text, entry.depth)}\n\n${text}`;
}

function readPackage(archive: BoundedArchive): { manifest: Map<string, ManifestItem>; spine: string[] } {
  const container = archive.readText("META-INF/container.xml");
  if (container === undefined) throw new Error("缺少 META-INF/container.xml（EPUB 结构不完整）");
  // A rootfile without a media type passes for the package; one with another type, such as a PDF,
  // does not.
  const declared = attributesOf(container, "rootfile").find(
    (file) => file["full-path"] && (file["media-type"] || PACKAGE_TYPE) === PACKAGE_TYPE,
  )?.["full-path"];
  if (!declared) throw new Error("container.xml 未声明 OPF 包路径");
  const path = placeOf(archive, declared);
  const content = archive.readText(path);
  if (content === undefined) throw new Error(`缺少 OPF 包文件（${declared}）`);

  const manifest = new Map<string, ManifestItem>();
  for (const { id, href, "media-type": mediaType = "", properties = "" } of attributesOf(content, "item")) {
    if (!id || !href) continue;
    const isContents = mediaType === NCX_TYPE || properties.split(/\s+/).includes("nav");
    // The address counts from the folder of the package: `../Text/a.xhtml` in `书/a.opf` gives
    // `Text/a.xhtml`. If an id occurs twice, the later item replaces the earlier.
    manifest.set(id, { path: placeOf(archive, posix.join(posix.dirname(path), href)), mediaType, isContents });
  }
  // The empty array makes `flatMap` drop references without an id.
  const spine = attributesOf(content, "itemref").flatMap(({ idref }) => idref || []);
  if (spine.length === 0) throw new Error("OPF spine 为空（无可读文档）");
  return { manifest, spine };
}

/** Some tools name the files as the addresses have them. */
const placeOf = (archive: BoundedArchive, address: string): string =>
  archive.sizeOf(address) === undefined ? percentDecoded(address) : address;

function percentDecoded(address: string): string {
  try {
    // Throws on a percent sign that begins no valid sequence, as in `a%.opf`; the address is then
    // used unchanged.
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/**
 * Types that are not known here get a note in the result, and so does a missing one.
 */
const isKnownNonTextMediaType = (mediaType: string): boolean =>
  TYPES_WITHOUT_TEXT.has(mediaType) || /^(image|audio|video)\//.test(mediaType);
