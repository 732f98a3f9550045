import type { DeconPassState } from "@tessary/shared-contracts";
import type { ChapterLabels } from "../pass-labels";
import type { DeconPassSummary } from "../pass-progress";

type PassStateRow = Pick<DeconPassState, "pass" | "unit" | "status" | "updatedAt">;

const isChapter = (unit: string | null | undefined): unit is string => /^\d+$/.test(unit ?? "");

/** These read one chapter of the book after the other. */
const CHAPTER_PASSES = ["p1b", "p3a"];

/**
 * The states with those of the chapters to come, for the passes that have begun: a chapter gets its own only when its turn
 * comes, and without the others thirty chapters of four hundred would look like the whole book.
 */
export function withChaptersToCome(
  passStates: readonly PassStateRow[],
  runningPass: string | null,
  chapterLabels: ChapterLabels,
): readonly PassStateRow[] {
  const toCome = CHAPTER_PASSES.flatMap((pass) => {
    const begun = new Set(passStates.filter((row) => row.pass === pass).map(({ unit }) => unit));
    if (begun.size === 0 && pass !== runningPass) return [];
    const units = Object.keys(chapterLabels).filter((unit) => !begun.has(unit));
    return units.map((unit) => ({ pass, unit, status: "pending", updatedAt: "" }) as const);
  });
  return toCome.length === 0 ? passStates : [...passStates, ...toCome];
}

export interface RunningPass {
  done: number;
  total: number;
  /** Null while the pace is not known. */
  leftMs: number | null;
}

/** How far a pass is that was at `summary` when the job was last read, and is at `unit` now. */
export function runningPassAt(summary: DeconPassSummary, etaMs: number | null, unit?: string | null): RunningPass {
  const { pass, total } = summary;
  const chaptersBehind = CHAPTER_PASSES.includes(pass) && isChapter(unit) && Number(unit) < total ? Number(unit) : 0;
  const done = Math.max(summary.done, chaptersBehind);
  const share = (total - done) / Math.max(1, total - summary.done);
  return { done, total, leftMs: etaMs === null ? null : Math.round(etaMs * share) };
}

/** The chapter at work "of so many". Other units do not count through the book. */
export const countsThroughBook = isChapter;
