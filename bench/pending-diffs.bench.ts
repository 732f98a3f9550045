/*
 * Times the text work behind pending changes and the editor: looking for a passage in a huge file,
 * comparing two paragraphs by words, and converting a chapter from Markdown to HTML and back. The
 * texts come from a seeded generator, so each run sees the same ones as long as the order of the
 * draws stays.
 */
import { locatePassage } from "../apps/desktop/renderer/agent-panel/pending/locate-passage";
import { editorHtml, htmlToMarkdown } from "../apps/desktop/renderer/markdown/editor-markdown";
import { diffLineWords } from "../apps/desktop/renderer/text-diff/word-diff";
import { measure } from "./measure";

let seed = 7;
const next = (below: number) => {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % below;
};
const sentence = () => `${Array.from({ length: 12 }, () => String.fromCharCode(0x4e00 + next(3_000))).join("")}。`;
const sentences = (count: number) => Array.from({ length: count }, sentence);
/**
 * A sentence has 13 characters and a paragraph five of them, hence 65; indent and line breaks are
 * not counted. For 135,000 this gives 2,076 paragraphs, the fraction being dropped.
 */
const paragraphs = (length: number) =>
  Array.from({ length: length / 65 }, () => `　　${sentences(5).join("")}`).join("\n");

const novel = paragraphs(5_000_000);
/**
 * Twenty sentences without a break cannot occur in the novel, whose paragraphs end after five, so
 * no exact match can cut the search short.
 */
const passage = sentences(20).join("");
await measure("a passage that a file of 5 million characters no longer holds", () => locatePassage(novel, passage), {
  limitMs: 1_000,
  rounds: 3,
  baseline: () => novel.split("\n").length,
});

/**
 * Both sides are drawn separately, so they have little in common beyond their full stops.
 */
const [before, after] = [sentences(2_000).join(""), sentences(2_000).join("")];
await measure("word diff of two paragraphs of 4,000 words", () => diffLineWords(before, after), { limitMs: 300 });

const chapter = paragraphs(135_000);
const html = editorHtml(chapter);
await measure("135,000 characters into the rich-text editor", () => editorHtml(chapter), { limitMs: 100 });
await measure("135,000 characters back, at every pause in typing", () => htmlToMarkdown(html), {
  limitMs: 100,
  baseline: () => html.replaceAll("\n", "\r"),
});
const inParagraphs = editorHtml(chapter.replaceAll("\n", "\n\n"));
await measure("the same in 2,000 paragraphs", () => htmlToMarkdown(inParagraphs), { limitMs: 200 });
