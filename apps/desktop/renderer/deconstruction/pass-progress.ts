import {
  DECON_PASS_UNIT_ALL,
  type DeconPassState,
  type DeconPassStatus,
  isIllegalDeconAllUnitPass,
} from "@tessary/shared-contracts";

export type PassStateRow = Pick<DeconPassState, "pass" | "unit" | "status" | "updatedAt">;

export interface DeconPassSummary extends Record<DeconPassStatus, number> {
  pass: string;
  total: number;
}

/** How far each pass has come, in the order of the rows. */
export function summarizeDeconPassStates(passStates: readonly PassStateRow[]): DeconPassSummary[] {
  const summaries = new Map<string, DeconPassSummary>();
  for (const row of passStates) {
    let summary = summaries.get(row.pass);
    if (!summary) {
      summary = { pass: row.pass, total: 0, done: 0, running: 0, failed: 0, capped: 0, pending: 0 };
      summaries.set(row.pass, summary);
    }
    if (isLeftOver(row)) continue;
    summary.total += 1;
    summary[row.status] += 1;
  }
  return [...summaries.values()].filter(({ total }) => total > 0);
}

/** A retry of the job removes such rows. */
const isLeftOver = ({ pass, unit, status }: PassStateRow) =>
  unit === DECON_PASS_UNIT_ALL && status === "failed" && isIllegalDeconAllUnitPass(pass);

/** The chapter, from 0, at which the extraction goes on. Null when it has not begun or is complete. */
export function deconResumeNextChapter(passStates: readonly PassStateRow[]): number | null {
  const chapters = passStates.filter(({ pass, unit }) => pass === "p1b" && /^\d+$/.test(unit));
  if (chapters.every(({ status }) => status === "done")) return null;
  return chapters.reduce((next, { status, unit }) => (status === "done" ? Math.max(next, Number(unit) + 1) : next), 0);
}

/** With fewer units done, their pace says nothing. */
const ETA_MIN_DONE_UNITS = 3;

/** What is left of a pass at the pace so far; null while that cannot be told. */
export function deconPassEtaMs(passStates: readonly PassStateRow[], pass: string): number | null {
  const rows = passStates.filter((row) => row.pass === pass);
  const remaining = rows.filter(({ status }) => status === "pending" || status === "running").length;
  const doneAt = rows
    .filter(({ status }) => status === "done")
    .map(({ updatedAt }) => Date.parse(updatedAt))
    .filter((instant) => !Number.isNaN(instant))
    .sort((a, b) => a - b);
  if (doneAt.length < ETA_MIN_DONE_UNITS || remaining === 0) return null;

  const pace = medianMs(doneAt.slice(1).map((instant, index) => instant - (doneAt[index] ?? instant)));
  // Rows taken over from an earlier job all carry the same instant.
  return pace > 0 ? Math.round(pace * remaining) : null;
}

function medianMs(durations: readonly number[]): number {
  const sorted = [...durations].sort((a, b) => a - b);
  const upper = sorted[Math.floor(sorted.length / 2)] ?? 0;
  const lower = sorted[Math.floor((sorted.length - 1) / 2)] ?? upper;
  return Math.round((lower + upper) / 2);
}
