/*
 * Turns the bytes of a material into passages for the search. The text is decoded and normalised,
 * divided into chapters or taken as one unit, and each unit is cut by the strategy for the
 * material's kind. Everything is cut, checked and hashed before the first answer, so a malformed
 * chunk fails the job before it has yielded anything.
 */
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import {
  batchesOf,
  buildChapterHeadings,
  type ChapterChunk,
  chapterChunkSchema,
  chapterShortLabel,
  type DerivedChapter,
  MATERIAL_CHUNK_STRATEGIES,
  type MaterialChunkSpan,
  normalizeMaterialText,
  scanParagraphBlocks,
} from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import type { TextJob } from "../../ground/text-thread/text-job";
import { chaptersOfText, type DividedText } from "./chapters-of-text";

export interface MaterialPassage extends MaterialChunkSpan {
  /** Names the chapter. */
  label: string;
  text: string;
}

export interface MaterialPassages {
  /** As the text shows them now. Missing where it shows none, and what is known of them holds. */
  divided?: DividedText;
  passages: MaterialPassage[];
  /** Of all that is searched. */
  hash: string;
}

const WHOLE_TEXT_LABEL = "全文";

/** Thousands at once would keep the window waiting while they arrive. */
const PASSAGES_TOGETHER = 1000;

export interface MaterialToCut {
  materialId: string;
  kind: string;
  bytes: Uint8Array;
}

/** The first answer tells of the chapters; more passages may follow. */
export const materialPassagesJob: TextJob<MaterialToCut, MaterialPassages> = {
  name: "passages of a material",
  *answers({ materialId, kind, bytes }) {
    const derived = normalizeMaterialText(decodeFileToUtf8(bytes));
    // Finds no chapters in some texts; then the whole text is the single unit, and the answer
    // leaves divided undefined.
    const divided = chaptersOfText(derived);
    const units = divided?.chapters ?? [wholeText(derived)];
    const headings = buildChapterHeadings(derived, units);
    const passages = units.flatMap(({ index, charStart, charEnd, paraStart }) => {
      const label = divided ? chapterShortLabel(headings.get(index), index) : WHOLE_TEXT_LABEL;
      // A kind without a strategy yields no passages and no error.
      const chunks = MATERIAL_CHUNK_STRATEGIES[kind]?.(derived.slice(charStart, charEnd)) ?? [];
      return chunks.map((given, chunkIndex): MaterialPassage => {
        // The chunker counts from the start of its slice, so the chapter's start is added below:
        // in a chapter that begins at 500, a chunk from 20 to 80 becomes 520 to 580. Chunk indexes
        // start again from 0 in each chapter.
        const chunk = checkedChunk(given, `material=${materialId}, chapter=${index}, position=${chunkIndex}`);
        return {
          chapterIndex: index,
          chunkIndex,
          label,
          text: chunk.text,
          charStart: charStart + chunk.charStart,
          charEnd: charStart + chunk.charEnd,
          paraStart: paraStart + chunk.paraStart,
          paraEnd: paraStart + chunk.paraEnd,
        };
      });
    });
    // Titles count besides the texts, so renaming one chapter changes the hash of the whole
    // material. Positions do not enter it.
    const hash = hashOf({ titles: units.map(({ title }) => title), chunks: passages.map(({ text }) => text) });
    // 2300 passages make answers of 1000, 1000 and 300. The default lets a text without passages
    // still give its first answer, with the chapters and the hash.
    const [first = [], ...others] = batchesOf(passages, PASSAGES_TOGETHER);
    yield { divided, passages: first, hash };
    for (const more of others) yield { passages: more, hash };
  },
};

const wholeText = (derived: string): DerivedChapter => ({
  index: 0,
  title: null,
  charStart: 0,
  charEnd: derived.length,
  paraStart: 0,
  paraEnd: scanParagraphBlocks(derived).length,
  method: "none",
  confidence: "low",
});

function checkedChunk(chunk: ChapterChunk, place: string): ChapterChunk {
  const checked = chapterChunkSchema.safeParse(chunk);
  if (checked.success) return checked.data;
  const issues = checked.error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ");
  throw new Error(`material reindex: chunker produced a schema-invalid chunk (${place}): ${issues}`);
}
