import { editorHtml } from "../markdown/editor-markdown";
import { getFrontmatterBlock, restoreFrontmatter } from "../store/chapter-files/front-matter";
import { changedLines } from "../text-diff/changed-lines";
import { type ChapterMarker, captureAnchor, spliceChapterMarkers, stripChapterMarkers } from "./chapter-markers";
import { keepUntouched } from "./keep-untouched";

/** A file as the rich-text editor works on it. */
export interface WrittenFile {
  /** What the author sees: the text without front matter and markers. */
  body: string;
  /**
   * The file's text with what the editor reports. What the author left alone stays letter for letter: `readUnedited` tells
   * what the editor reports of `body` before anybody has typed.
   */
  withBody(reported: string, readUnedited: () => string): string;
}

export function readWrittenFile(text: string): WrittenFile {
  const block = getFrontmatterBlock(text);
  const content = text.slice(block.length);
  const { body, markers } = stripChapterMarkers(content);
  const [blankHead, blankTail] = blankEnds(body);
  const withEnds = (reported: string) => (reported === "" ? "" : blankHead + reported + blankTail);
  let unedited: { reported: string; content: string; markers: ChapterMarker[] } | undefined;

  function anchorIn(reported: string) {
    const written = withEnds(reported);
    const anchored = moveAnchors(markers, body, written);
    return { reported, content: spliceChapterMarkers(written, anchored), markers: anchored };
  }

  return {
    body,
    withBody(reported, readUnedited) {
      unedited ??= anchorIn(readUnedited());
      if (reported === unedited.reported) return text;
      const edited = spliceChapterMarkers(withEnds(reported), unedited.markers);
      return restoreFrontmatter(block, keepUntouched(content, unedited.content, edited, readsSame));
    },
  };
}

const readsSame = (text: string, other: string) => shown(text) === shown(other);
const shown = (text: string) => editorHtml(stripChapterMarkers(text).body.trim());

/** The editor reports no blank lines before and behind the text. */
function blankEnds(body: string): [string, string] {
  if (body.trim() === "") return ["", ""];
  const head = /^(?:[ \t]*\n)*/.exec(body)?.[0] ?? "";
  let end = body.length;
  while (/[ \t\n]/.test(body.charAt(end - 1))) end--;
  return [head, body.slice(end)];
}

/** The markers before the same lines of the text as the editor writes it, where these lines may read otherwise. */
function moveAnchors(markers: readonly ChapterMarker[], body: string, written: string): ChapterMarker[] {
  if (markers.length === 0 || written === body) return [...markers];
  const lines = body.split(/\n/);
  const writtenLines = written.split("\n");
  const changed = changedLines(lines, writtenLines);
  const offsets = lineOffsets(writtenLines);
  let line = 0;
  let from = 0;
  return markers.map((marker) => {
    for (let end = body.indexOf("\n", from); end >= 0 && end < marker.anchorIndex; end = body.indexOf("\n", from)) {
      line++;
      from = end + 1;
    }
    const anchorIndex = offsets[lineIn(changed, line)] ?? written.length;
    return { ...marker, ...captureAnchor(written, anchorIndex), anchorIndex };
  });
}

function lineIn(changed: ReturnType<typeof changedLines>, line: number): number {
  const before = changed.findLast(({ from }) => from <= line);
  if (!before) return line;
  const { from, to, otherFrom, otherTo } = before;
  return line < to ? Math.min(otherFrom + line - from, otherTo) : otherTo + line - to;
}

function lineOffsets(lines: readonly string[]): number[] {
  let offset = 0;
  return lines.map((line) => {
    const start = offset;
    offset += line.length + 1;
    return start;
  });
}
