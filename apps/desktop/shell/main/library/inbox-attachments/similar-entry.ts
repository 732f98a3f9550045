import { shingleOverlap, shinglesOf } from "@tessary/shared-contracts";
import type { AttachmentEntry } from "./attachment-meta";

const ATTACHMENT_SIMILARITY_THRESHOLD = 0.8;
/** Leaves room for what the marks of a text blur. */
const CANDIDATE_THRESHOLD = 0.7;

const RUN_UNITS = 5;
const MARK_WORDS = 4096;

/** The entry whose text is most like this one, if any is much like it. Of equals the first. */
export function findSimilarEntry(entries: readonly AttachmentEntry[], sample: string): AttachmentEntry | undefined {
  const marks = marksOf(sample);
  const shingles = shinglesOf(sample);
  let best: { entry: AttachmentEntry; similarity: number } | undefined;
  for (const entry of entries) {
    // To compare all runs of hundreds of texts takes seconds.
    if (markOverlap(marks, marksOf(entry.sample)) < CANDIDATE_THRESHOLD) continue;
    const similarity = shingleOverlap(shingles, shinglesOf(entry.sample));
    if (similarity >= ATTACHMENT_SIMILARITY_THRESHOLD && similarity > (best?.similarity ?? 0)) {
      best = { entry, similarity };
    }
  }
  return best?.entry;
}

/** One bit for each run of characters; a few runs share theirs. */
function marksOf(text: string): Uint32Array {
  const dense = text.replace(/\s+/g, "");
  const marks = new Uint32Array(MARK_WORDS);
  for (let start = 0; start + RUN_UNITS <= dense.length; start++) {
    let hash = 0;
    for (let at = start; at < start + RUN_UNITS; at++) hash = Math.imul(hash ^ dense.charCodeAt(at), 0x9e3779b1);
    const bit = hash >>> 15;
    marks[bit >>> 5] = (marks[bit >>> 5] ?? 0) | (1 << (bit & 31));
  }
  return marks;
}

function markOverlap(one: Uint32Array, other: Uint32Array): number {
  let shared = 0;
  let all = 0;
  for (let at = 0; at < MARK_WORDS; at++) {
    const [left, right] = [one[at] ?? 0, other[at] ?? 0];
    shared += bitCount(left & right);
    all += bitCount(left | right);
  }
  return all === 0 ? 0 : shared / all;
}

function bitCount(word: number): number {
  const pairs = word - ((word >>> 1) & 0x55555555);
  const fours = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333);
  return Math.imul((fours + (fours >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24;
}
