/*
 * Times the functions that cut a whole novel into pieces: splitting it into chapters, finding
 * lines that may be headings, reading chapter markers and making search chunks. The chapters found
 * by the first split also supply the input of the last two measurements.
 */
import {
  chunkChapter,
  extractHeadingCandidates,
  parseChapterMarkers,
  serializeChapterMarkers,
  splitChapters,
} from "@tessary/shared-contracts";
import { sampleNovel } from "../tests/support/sample-project";
import { measure } from "./measure";

const novel = sampleNovel({ seed: 7, chapters: 3_000, charactersPerChapter: 1_700 });
const { chapters } = splitChapters(novel);
/**
 * The split gives only offsets into the novel; the texts are cut out by them.
 */
const texts = chapters.map(({ charStart, charEnd }) => novel.slice(charStart, charEnd));
/**
 * Puts a marker before each chapter, so the parser meets thousands of them in a text of full
 * length.
 */
const markedNovel = chapters
  .map(({ index, title }, at) => `${serializeChapterMarkers([{ index, title, method: "regex" }])}\n\n${texts[at]}`)
  .join("");

const size = `${(novel.length / 1_000_000).toFixed(1)} million characters`;
const baseline = () => novel.split("\n").length;

await measure(`chapters of ${size}`, () => splitChapters(novel), { limitMs: 1000, baseline });
await measure(`lines of ${size} that may be headings`, () => extractHeadingCandidates(novel), {
  limitMs: 1000,
  baseline,
});
await measure(`chapter markers in ${size}`, () => parseChapterMarkers(markedNovel), { limitMs: 200, baseline });
await measure(`search chunks of ${texts.length} chapters`, () => texts.map(chunkChapter), { limitMs: 2000, baseline });
