/*
 * Checks that markers survive writing and reading, and that lines changed by hand either still
 * give a usable marker or are passed over. The random titles carry the very characters that could
 * end a value, a line or the comment.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { type ChapterMarker, parseChapterMarkers, serializeChapterMarkers } from "./chapter-markers";
import { MATERIAL_CHAPTER_CONFIDENCE, MATERIAL_CHAPTER_METHODS } from "./chapter-split";

test("a marker is one comment line", () => {
  const markers: ChapterMarker[] = [
    { index: 0, title: "风起", method: "regex", confidence: "high" },
    { index: 1, title: null, method: "manual" },
  ];
  expect(serializeChapterMarkers(markers)).toBe(
    '<!-- mat-chapter index=0 title="风起" method=regex confidence=high -->\n<!-- mat-chapter index=1 method=manual -->',
  );
});

test("whatever a title holds, its marker reads back", () => {
  const title = fc
    .array(fc.constantFrom('"', "-->", "--", ">", "=", "index=9", "&", " ", "\r\n", "\n", "风", "😀", "$&"))
    .map((pieces) => pieces.join(""));
  const marker = fc.record({
    index: fc.nat(),
    title: fc.option(title),
    method: fc.constantFrom(...MATERIAL_CHAPTER_METHODS),
    confidence: fc.constantFrom(...MATERIAL_CHAPTER_CONFIDENCE),
  });
  fc.assert(
    fc.property(fc.array(marker), (markers) => {
      // Two changes are expected: a run of line breaks comes back as one space, and an empty title
      // as null. Each marker takes one line, so its place in the list is its line index.
      expect(parseChapterMarkers(serializeChapterMarkers(markers))).toEqual(
        markers.map((written, lineIndex) => ({
          ...written,
          title: written.title?.replace(/[\r\n]+/g, " ") || null,
          lineIndex,
        })),
      );
    }),
  );
});

const unread = { index: 0, title: null, method: "manual" };

// 12a is read as 12, x falls back to 0, and Index is ignored because names are case-sensitive. Of
// two index values the last one counts. Text behind the end of the comment makes the line an
// ordinary one.
test.each([
  ["<!-- mat-chapter -->", unread],
  ["  <!--mat-chapter index = 12a  method=auto-->  ", { ...unread, index: 12 }],
  ["<!-- mat-chapter Index=3 index=x method=regex confidence=certain -->", { ...unread, method: "regex" }],
  ["<!-- mat-chapter index=1 index=-2 -->", { ...unread, index: -2 }],
  ["<!-- mat-chapter index=1 --> 正文", undefined],
  ["<!-- mat-chapterindex=1 -->", undefined],
  ["<!-- 作者的话 -->", undefined],
])("a marker edited by hand: %s", (line, marker) => {
  expect(parseChapterMarkers(`正文\n\n${line}`)).toEqual(marker ? [{ ...marker, lineIndex: 2 }] : []);
});
