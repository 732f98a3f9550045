import { buildSelectionAnchor, type SelectionAnchor } from "@tessary/shared-contracts";
import { readingText } from "../rich-text/editor-kit";
import { occurrenceAt, samePassage } from "../rich-text/equal-passages";
import type { ChosenPassage, RevealRequest } from "../rich-text/rich-text-editor-props";
import { getFrontmatterBlock } from "../store/chapter-files/front-matter";
import type { FileReveal } from "../store/file-tabs/file-tab";
import { stripChapterMarkers } from "./chapter-markers";
import { textBlocks } from "./text-blocks";

// Places in a file, and the same places in the rich-text editor, which shows neither front matter nor markers.

/** Remembers a passage that was selected in the editor, so that it is found in the file. */
export function anchorInFile(text: string, { text: passage, wholeText, offset }: ChosenPassage): SelectionAnchor {
  const { body, inFile } = shownBody(text);
  const found = samePassage(wholeText, passage, offset, body);
  // What surrounds it still tells where it stands, when its number does not.
  if (!found) return buildSelectionAnchor(wholeText, passage, offset, offset + passage.length);
  const from = inFile(found.from);
  return buildSelectionAnchor(text, passage, from, from + passage.length);
}

/** What the editor is asked to show when a place of the file is meant. */
export function revealInEditor(text: string, { line, column = 1, text: wanted }: FileReveal): RevealRequest {
  const { body, inBody } = shownBody(text);
  const place = inBody(offsetOf(text, line) + Math.max(0, column - 1));
  const found = wanted ? nearest(body, wanted, place) : -1;
  const { block, start } = blockAt(body, found < 0 ? place : found);
  // The marks before the place are not shown.
  const request: RevealRequest = { line: block, column: readingText(body.slice(start, place)).length + 1 };
  if (!wanted) return request;
  const passage = readingText(wanted);
  if (found < 0) return { ...request, text: passage };
  const shown = readingText(body);
  const same = samePassage(body, wanted, found, shown);
  const offset = same?.from ?? Math.round((found / body.length) * shown.length);
  return { ...request, text: passage, occurrence: occurrenceAt(shown, passage, offset) };
}

/** Which heading of the editor stands at a line of the file, from 0. */
export function headingAt(text: string, line: number): number {
  const { body, inBody } = shownBody(text);
  const bodyLine = lineOf(body, inBody(offsetOf(text, line + 1)));
  return textBlocks(body).filter((block) => block.isHeading && block.line !== undefined && block.line < bodyLine)
    .length;
}

function shownBody(text: string) {
  const start = getFrontmatterBlock(text).length;
  const { body, markers } = stripChapterMarkers(text.slice(start));
  return {
    body,
    inFile: (offset: number) =>
      markers.reduce(
        (at, marker) => (marker.anchorIndex <= offset ? at + marker.markerLine.length : at),
        start + offset,
      ),
    inBody(offset: number) {
      let at = Math.max(0, offset - start);
      for (const { anchorIndex, markerLine } of markers) {
        if (at > anchorIndex) at = Math.max(anchorIndex, at - markerLine.length);
      }
      return Math.min(at, body.length);
    },
  };
}

/** Where a line begins, counted from 1. Behind the last line, the end. */
function offsetOf(text: string, line: number): number {
  let offset = 0;
  for (let at = 1; at < line; at++) {
    const lineBreak = text.indexOf("\n", offset);
    if (lineBreak < 0) return text.length;
    offset = lineBreak + 1;
  }
  return offset;
}

const lineOf = (text: string, offset: number): number => text.slice(0, offset).split("\n").length - 1;

/** At the place or behind it; in a text that has changed since, also before it. */
function nearest(text: string, wanted: string, place: number): number {
  const behind = text.indexOf(wanted, place);
  return behind >= 0 ? behind : text.lastIndexOf(wanted, place);
}

/** The number of the text block that holds the offset, from 1, and where it starts. */
function blockAt(body: string, offset: number): { block: number; start: number } {
  const line = lineOf(body, offset);
  const blocks = textBlocks(body);
  const index = Math.max(
    0,
    blocks.findLastIndex((block) => block.line !== undefined && block.line <= line),
  );
  return { block: index + 1, start: offsetOf(body, (blocks[index]?.line ?? 0) + 1) };
}
