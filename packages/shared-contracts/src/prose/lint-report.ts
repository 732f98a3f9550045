import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";

export const lintLevelSchema = z.enum(["high", "medium", "low"]);
export type LintLevel = z.infer<typeof lintLevelSchema>;

/** Who looks at a hit: the reviewing model of the chapter chain, the author, or nobody. */
export const lintReviewSchema = z.enum(["agent", "human", "none"]);
export type LintReview = z.infer<typeof lintReviewSchema>;

/** Only "auto" lets a rule's replacement be applied without the author. */
export const lintFixabilitySchema = z.enum(["auto", "candidate", "manual"]);
export type LintFixability = z.infer<typeof lintFixabilitySchema>;

/** Lines and columns count from 1, columns in code points. */
const position = z.number().int().min(1);

export const lintSpanSchema = z.object({
  line: position,
  column: position,
  endLine: position,
  endColumn: position,
});
export type LintSpan = z.infer<typeof lintSpanSchema>;

/** A replacement may be empty: it deletes the hit. */
const replacements = z.array(z.string()).min(1);

/** One hit of a rule. */
export const lintIssueSchema = z.strictObject({
  ruleId: nonEmptyText,
  /** The rule's category. */
  namespace: nonEmptyText,
  title: nonEmptyText,
  level: lintLevelSchema,
  review: lintReviewSchema,
  fixability: lintFixabilitySchema,
  chapterId: nonEmptyText,
  sceneId: nonEmptyText.optional(),
  ...lintSpanSchema.shape,
  match: z.string(),
  /** What the rule has to add about this hit, such as a count. */
  detail: z.string().optional(),
  /** The hit's line, shortened on both sides. */
  context: z.object({ before: z.string(), current: z.string(), after: z.string() }),
  /** What the rule would write instead; whether it may is up to `fixability`. */
  fix: z.object({ replacements }).optional(),
});
export type LintIssue = z.infer<typeof lintIssueSchema>;

/** A rule whose hits are harmless one by one and too many in this chapter. */
export const lintDensityIssueSchema = z.strictObject({
  ruleId: nonEmptyText,
  chapterId: nonEmptyText,
  /** Where the first hit stands. */
  line: position,
  column: position,
  hits: countFromZero,
  /** Hits per thousand visible characters. */
  perKilo: z.number().min(0),
  samples: z.array(z.string()),
});
export type LintDensityIssue = z.infer<typeof lintDensityIssueSchema>;

/** Counts `issues` alone, not the density issues. */
export const lintSummarySchema = z.object({
  total: countFromZero,
  high: countFromZero,
  medium: countFromZero,
  low: countFromZero,
  visibleChars: countFromZero,
});
export type LintSummary = z.infer<typeof lintSummarySchema>;

/** Where the rules come from. */
export const lintUpstreamSchema = z.object({
  repo: nonEmptyText,
  commit: nonEmptyText,
  ruleVersion: nonEmptyText,
});
export type LintUpstream = z.infer<typeof lintUpstreamSchema>;

export const lintChapterReportSchema = z.strictObject({
  chapterId: nonEmptyText,
  issues: z.array(lintIssueSchema),
  densityIssues: z.array(lintDensityIssueSchema),
  summary: lintSummarySchema,
  upstream: lintUpstreamSchema,
  /** True when no scan could run: the empty lists then say nothing about the chapter. */
  degraded: z.boolean().optional(),
});
export type LintChapterReport = z.infer<typeof lintChapterReportSchema>;

/** One change that an automatic fix made, or would make, in a chapter file. */
export const lintFixPatchSchema = z.strictObject({
  chapterId: nonEmptyText,
  filePath: nonEmptyText,
  ruleId: nonEmptyText,
  /** Where the inserted text lies in the fixed text. */
  span: lintSpanSchema,
  /** As written in the rule, with tokens such as "$1" left as they are. */
  replacements,
});
export type LintFixPatch = z.infer<typeof lintFixPatchSchema>;
