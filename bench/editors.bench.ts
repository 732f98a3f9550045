/*
 * Times what the editors do with very long texts: counting, finding headings, choosing an editor,
 * comparing lines, and replacing a word in many places. The first measure takes the whole novel,
 * the others its first 300,000 characters. For the replacement these become an editor document
 * with one paragraph for each block of text.
 */
import { getSchema } from "@tiptap/core";
import { EditorState } from "@tiptap/pm/state";
import { countMarkup } from "../apps/desktop/renderer/file-editors/count-text";
import { extractHeadings } from "../apps/desktop/renderer/file-editors/extract-headings";
import { needsSourceMode } from "../apps/desktop/renderer/file-editors/needs-source-mode";
import { computeMatches } from "../apps/desktop/renderer/rich-text/compute-matches";
import { textKit } from "../apps/desktop/renderer/rich-text/editor-kit";
import { replaceInDocument } from "../apps/desktop/renderer/rich-text/replace-in-document";
import { buildTextPositionMap, documentRange } from "../apps/desktop/renderer/rich-text/text-position-map";
import { changedLines } from "../apps/desktop/renderer/text-diff/changed-lines";
import { sampleNovel } from "../tests/support/sample-project";
import { measure } from "./measure";

/**
 * Asks for 5.2 million characters and cuts them down to five million.
 */
const novel = sampleNovel({ chapters: 1_300, charactersPerChapter: 4_000 }).slice(0, 5_000_000);
const longest = novel.slice(0, 300_000);
const paragraphs = longest.split("\n\n");

await measure("counts of a text of 5 million characters", () => countMarkup(novel), {
  limitMs: 50,
  baseline: () => novel.replace(/\s/g, "").length,
});
await measure("counts and outline of 300,000 characters", () => [countMarkup(longest), extractHeadings(longest)], {
  limitMs: 30,
});
await measure("which editor can carry 300,000 characters", () => needsSourceMode(longest), { limitMs: 50 });

const lines = longest.split("\n");
const edited = lines.map((line, at) => (at % 2 === 0 ? `${line}。` : line));
await measure("half of all lines changed, found again", () => changedLines(lines, edited), { limitMs: 50 });

const schema = getSchema(textKit);
/**
 * ProseMirror refuses empty text nodes, so an empty paragraph is made without content.
 */
const doc = schema.node(
  "doc",
  null,
  paragraphs.map((text) => schema.node("paragraph", null, text ? schema.text(text) : undefined)),
);
const state = EditorState.create({ doc });
/**
 * Takes the first of the four characters that occurs more than 3,000 times. If none does, the
 * default is used, so the title gives the real count.
 */
const [name = "的"] = [..."的了一不"].filter((word) => computeMatches(longest, word, true).length > 3_000);
const count = computeMatches(longest, name, true).length;
await measure(
  `${count} places replaced in 300,000 characters`,
  () => {
    // The map is built anew in each round, as part of the cost. Matches are places in its plain
    // text, and documentRange turns them into places in the document.
    const map = buildTextPositionMap(state.doc);
    const ranges = computeMatches(map.text, name, true).map((match) => documentRange(map, match));
    // Applying gives a new state and leaves this one as it was, so each round replaces the same
    // places.
    state.apply(replaceInDocument(state, ranges, "林晚秋"));
  },
  { limitMs: 1_000 },
);
