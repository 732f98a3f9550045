/*
 * Writes chapter markers as HTML comment lines and reads them back out of a whole text. Finding
 * and parsing both go through markerAttributes, so a line counts as a marker for both or for
 * neither. Titles are escaped on writing and unescaped on reading, while method and confidence are
 * checked against the schemas of the chapter split.
 */
import {
  type MaterialChapterConfidence,
  type MaterialChapterMethod,
  materialChapterConfidenceSchema,
  materialChapterMethodSchema,
} from "./chapter-split";

/** Stands before a chapter in a material's Markdown copy, hidden from readers, editable by the author. */
export interface ChapterMarker {
  index: number;
  title: string | null;
  method: MaterialChapterMethod;
  confidence?: MaterialChapterConfidence;
}

export interface ParsedChapterMarker extends ChapterMarker {
  /**
   * Counted from zero over the lines of the parsed text, blank ones included.
   */
  lineIndex: number;
}

const MARKER_OPENING = /^<!--\s*mat-chapter\s+/;
/** Starts only where a word starts: a long word that is no name is passed over in one step. */
const ATTRIBUTE = /(?<![A-Za-z])([A-Za-z]+)\s*=\s*(?:"([^"]*)"|([^\s"=]+))/g;

export function serializeChapterMarkers(markers: readonly ChapterMarker[]): string {
  return markers
    .map(({ index, title, method, confidence }) => {
      const attributes = [`index=${index}`];
      if (title !== null) attributes.push(`title="${escapeMarkerTitle(title)}"`);
      attributes.push(`method=${method}`);
      if (confidence) attributes.push(`confidence=${confidence}`);
      return `<!-- mat-chapter ${attributes.join(" ")} -->`;
    })
    .join("\n");
}

/** Markers are edited by hand, so whatever cannot be read falls back instead of losing the chapter. */
export function parseChapterMarkers(text: string): ParsedChapterMarker[] {
  const markers: ParsedChapterMarker[] = [];
  for (const [lineIndex, line] of text.split("\n").entries()) {
    // The cheap search spares ordinary lines the trimming and matching. Trimming also drops the
    // carriage return that a CRLF text leaves at the end of a line.
    const attributes = line.includes("mat-chapter") && markerAttributes(line.trim());
    if (!attributes) continue;
    const confidence = materialChapterConfidenceSchema.safeParse(attributes.get("confidence")).data;
    // A missing or unreadable index makes parseInt give NaN, which becomes 0, so index values need
    // not be unique.
    markers.push({
      index: Number.parseInt(attributes.get("index") ?? "", 10) || 0,
      title: unescapeMarkerTitle(attributes.get("title") ?? "") || null,
      method: materialChapterMethodSchema.safeParse(attributes.get("method")).data ?? "manual",
      ...(confidence && { confidence }),
      lineIndex,
    });
  }
  return markers;
}

export const isChapterMarker = (line: string): boolean =>
  line.includes("mat-chapter") && markerAttributes(line.trim()) !== undefined;

function markerAttributes(line: string): Map<string, string> | undefined {
  if (!line.startsWith("<!--") || !line.endsWith("-->")) return undefined;
  const opening = MARKER_OPENING.exec(line)?.[0];
  if (opening === undefined) return undefined;
  const pairs = line.slice(opening.length, -"-->".length).matchAll(ATTRIBUTE);
  // A name given twice keeps its last value.
  return new Map(Array.from(pairs, ([, name = "", quoted, bare]) => [name, quoted ?? bare ?? ""]));
}

/**
 * A line break would split the marker, a quote would end the attribute and a closing sign would
 * end the comment early. Line breaks become spaces for good; the other two are restored on
 * reading.
 */
export function escapeMarkerTitle(title: string): string {
  return title
    .replace(/[\r\n]+/g, " ")
    .replaceAll('"', "&quot;")
    .replaceAll("-->", "--&gt;");
}

export function unescapeMarkerTitle(title: string): string {
  return title.replaceAll("--&gt;", "-->").replaceAll("&quot;", '"');
}
