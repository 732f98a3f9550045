import { DECON_CANON_DOMAINS, DECON_P4_GRANULARITY, deconChaptersRead } from "@tessary/shared-contracts";
import type { ChapterLabels } from "../pass-labels";
import type { DeconPassSummary, PassStateRow } from "../pass-progress";

/** From 0. Undefined for a unit that is no chapter. */
function chapterOf(unit: string | null | undefined): number | undefined {
  const [, index] = /^(?:ch:)?(\d+)$/.exec(unit ?? "") ?? [];
  return index === undefined ? undefined : Number(index);
}

/** The chapters that a pass reads, or the domains of the canon. Of other passes it is not known before what they do. */
function unitsOf(pass: string, chapterLabels: ChapterLabels): readonly string[] {
  if (pass === "p2") return DECON_CANON_DOMAINS;
  const chapters = Object.keys(chapterLabels);
  if (pass === "p1b" || pass === "p3a") return chapters;
  const dimension = pass.startsWith("p4:") ? pass.slice("p4:".length) : "";
  const isReadByChapter = pass === "p5:chapter_review" || DECON_P4_GRANULARITY[dimension]?.includes("chapter");
  if (!isReadByChapter) return [];
  return chapters.slice(0, deconChaptersRead(dimension, chapters.length)).map((index) => `ch:${index}`);
}

/**
 * The states with those of the units to come, for the pass at work: a chapter gets its own only when its turn comes, and
 * without the others thirty chapters of four hundred would look like the whole book.
 */
export function withUnitsToCome(
  passStates: readonly PassStateRow[],
  runningPass: string | null,
  chapterLabels: ChapterLabels,
): readonly PassStateRow[] {
  const pass = runningPass ?? passAtWorkLast(passStates);
  if (pass === undefined) return passStates;
  const begun = new Set(passStates.filter((row) => row.pass === pass).map(({ unit }) => unit));
  const units = unitsOf(pass, chapterLabels).filter((unit) => !begun.has(unit));
  return [...passStates, ...units.map((unit) => ({ pass, unit, status: "pending", updatedAt: "" }) as const)];
}

/** Of a job that was interrupted. */
function passAtWorkLast(passStates: readonly PassStateRow[]): string | undefined {
  const [first, ...others] = passStates;
  return others.reduce((last, row) => (row.updatedAt > (last?.updatedAt ?? "") ? row : last), first)?.pass;
}

export interface RunningPass {
  done: number;
  total: number;
  /** Null while the pace is not known. */
  leftMs: number | null;
}

/** How far a pass is that was at `summary` when the job was last read, and is at `unit` now. */
export function runningPassAt(summary: DeconPassSummary, etaMs: number | null, unit?: string | null): RunningPass {
  const { total } = summary;
  const chaptersBehind = chapterOf(unit) ?? 0;
  const done = Math.max(summary.done, chaptersBehind < total ? chaptersBehind : 0);
  const share = (total - done) / Math.max(1, total - summary.done);
  return { done, total, leftMs: etaMs === null ? null : Math.round(etaMs * share) };
}

/** The chapter at work "of so many". Other units do not count through the book. */
export const countsThroughBook = (unit: string): boolean => chapterOf(unit) !== undefined;
