/*
 * Decodes a chapter's bytes, yields one fingerprint over synopsis, text and index, and then the
 * chunks in batches of up to 500. The cutting starts when a second answer is asked for, so a
 * consumer that stops at the fingerprint pays just for decoding and hashing.
 */
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import { batchesOf, type ChapterChunk, chapterChunkSchema, chunkChapter } from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import type { TextJob } from "../../ground/text-thread/text-job";

export interface ChapterToCut {
  chapterId: string;
  /** What its file holds. */
  bytes: Uint8Array;
  synopsis: string | undefined;
  chapterIndex: number | null;
}

const CHUNKS_AT_ONCE = 500;

/** First the fingerprint of all that the passages are made of: whoever has them already does not ask further. */
export const chapterPassagesJob: TextJob<ChapterToCut, { hash: string } | { chunks: ChapterChunk[] }> = {
  name: "chapter passages",
  *answers({ chapterId, bytes, synopsis = null, chapterIndex }) {
    const text = decodeFileToUtf8(bytes);
    yield { hash: hashOf({ synopsis, text, chapterIndex }) };
    for (const chunks of batchesOf(checkedChunks(chapterId, text), CHUNKS_AT_ONCE)) yield { chunks };
  },
};

function checkedChunks(chapterId: string, text: string): ChapterChunk[] {
  // The whole chapter is cut and checked before its first batch goes out, so one chunk that breaks
  // the schema fails the chapter and no part of it is delivered.
  return chunkChapter(text).map((chunk, position) => {
    const checked = chapterChunkSchema.safeParse(chunk);
    if (checked.success) return checked.data;
    const issues = checked.error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ");
    throw new Error(
      `chapter chunk reindex: chunker produced a schema-invalid chunk (chapter=${chapterId}, position=${position}): ${issues}`,
    );
  });
}
