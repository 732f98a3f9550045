import { z } from "zod";
import { countFromZero, nonEmptyText, unitInterval } from "../record-rules/field-rules";
import type { Refused } from "../record-rules/refused";
import { type LintFixPatch, lintChapterReportSchema } from "./lint-report";

// What pages and main process say to each other about the lint of a whole manuscript.

/** `total`, `high`, `medium` and `low` count the issues of all chapters. */
export const lintFullStatsSchema = z.strictObject({
  chapters: countFromZero,
  total: countFromZero,
  high: countFromZero,
  medium: countFromZero,
  low: countFromZero,
  densityIssues: countFromZero,
});
export type LintFullStats = z.infer<typeof lintFullStatsSchema>;

export const lintFullReportSchema = z.strictObject({
  chapters: z.array(lintChapterReportSchema),
  /** ISO 8601. */
  generatedAt: nonEmptyText,
  stats: lintFullStatsSchema,
});
export type LintFullReport = z.infer<typeof lintFullReportSchema>;

export interface LintChapterFile {
  chapterId: string;
  title: string;
  filePath: string;
}
export interface LintSkippedChapter {
  chapterId: string;
  reason:
    | "no-content-file"
    | "escapes-project-dir"
    | "not-landed"
    /** Only the first section was scanned. */
    | "multi-section"
    | "unreadable"
    | "scan-failed";
  note?: string;
}
/** What a rule says to the author. */
export interface LintRuleText {
  title: string;
  /** What to do about its findings. Rules that say what to write instead have none. */
  message?: string;
}
export type LintScanReply =
  | {
      ok: true;
      report: LintFullReport;
      chapterFiles: LintChapterFile[];
      fixPatches: LintFixPatch[];
      skipped?: LintSkippedChapter[];
      /** By id, each rule that the reply names. */
      rules: Record<string, LintRuleText>;
    }
  | Refused<"no-project" | "project-not-found" | "engine-unavailable" | "operation-failed">;

/** What a model makes of the hits of one rule. */
export const lintVerdictSchema = z.object({
  ruleId: nonEmptyText,
  /** The share of the hits that are real faults. */
  truePositiveRatio: unitInterval,
  note: z.string(),
});
export type LintVerdict = z.infer<typeof lintVerdictSchema>;

export interface LintClassifyResult {
  verdicts: LintVerdict[];
  /** No judgement could be had: the empty list says nothing about the hits. */
  degraded: boolean;
  /** Some rules were left without a verdict. */
  partial?: boolean;
}

export interface LintFixResult {
  chapterId: string;
  filePath: string;
  changes: number;
  written: boolean;
  /** Why nothing was written. */
  note?: "chapter-not-found" | "unreadable" | "nothing-to-fix" | "write-failed" | "chapter-error";
}
export type LintFixReply =
  | { ok: true; results: LintFixResult[] }
  | Refused<"no-project" | "invalid-patches" | "project-not-found" | "engine-unavailable" | "operation-failed">;
