/*
 * Times the reading of web pages and wiki text, with input built to be slow for pattern matching
 * and with an ordinary long page. The first two cases repeat openings that are never closed, and
 * the last turns a novel in paragraphs into Markdown.
 */
import { unpackMoeSkinTemplate } from "../apps/desktop/shell/main/library/research/online-sources/skin-template";
import { extractPageTitle, pageOrigin } from "../apps/desktop/shell/main/library/research/web-pages/page-facts";
import { pageTextJob } from "../apps/desktop/shell/main/library/research/web-pages/page-text";
import { cleanWikitext } from "../apps/desktop/shell/main/library/research/wiki/clean-wikitext";
import { sampleNovel } from "../tests/support/sample-project";
import { measure } from "./measure";

const PAGE_CHARS = 2 * 1024 * 1024;
/**
 * `repeat` drops the fraction, so the result may be short by part of a piece: half of 2 MiB holds
 * 52,428 of the 20-character tags, not 52,428.8.
 */
const fill = (piece: string, length = PAGE_CHARS) => piece.repeat(length / piece.length);
/**
 * Neither the title nor any tag after it is ever closed, so a search for an end can run through
 * the whole page from each start.
 */
const hostile = `<title>${fill("<meta name='author' ", PAGE_CHARS / 2)}${fill("<template>", PAGE_CHARS / 2)}`;
const references = fill("<ref ", 200_000);
const novel = sampleNovel({ seed: 7, chapters: 700, charactersPerChapter: 1_700 });
const page = novel
  .split(/\n+/)
  .map((line) => `<p>${line}</p>`)
  .join("\n");

const readFacts = () => [extractPageTitle(hostile, ""), pageOrigin(hostile), unpackMoeSkinTemplate(hostile)];
await measure("title, author and article of a hostile page of 2 MiB", readFacts, { limitMs: 100 });
await measure("wikitext of 200,000 characters made to hold it up", () => cleanWikitext(references), { limitMs: 50 });
// In the text thread, where nobody waits for it.
const convert = async () => {
  // Takes the first answer and leaves the loop, which also closes the iterator.
  for await (const markdown of pageTextJob.answers(page)) return markdown;
};
await measure(`page of ${page.length} characters to Markdown`, convert, { rounds: 3, limitMs: 10_000 });
