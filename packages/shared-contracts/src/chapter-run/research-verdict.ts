import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { researchBriefDeviationSchema, researchBriefIssueSchema } from "./research-brief";

export const verificationChecklistSchema = z.object({
  /** Every entity and scene of the task card was looked up. */
  entities_checked: z.boolean(),
  /** The sources of the facts exist. */
  sources_grounded: z.boolean(),
  /** Nothing needed is missing. */
  gaps_cleared: z.boolean(),
  /** Task card and material agree. */
  contradictions_zero: z.boolean(),
});
export type VerificationChecklist = z.infer<typeof verificationChecklistSchema>;

/** What is missing, and where to look for it. */
export const verificationGapSchema = z.object({ desc: nonEmptyText, source_hint: nonEmptyText });
export type VerificationGap = z.infer<typeof verificationGapSchema>;

export const verificationSuggestionSchema = z.object({ text: nonEmptyText, basis: nonEmptyText });
export type VerificationSuggestion = z.infer<typeof verificationSuggestionSchema>;

/** A fault in a setting card. The author is told; the card stays as it is. */
export const archiveIssueSchema = z.object({ card_ref: nonEmptyText, problem: nonEmptyText });
export type ArchiveIssue = z.infer<typeof archiveIssueSchema>;

/** The verifier's answer to a research brief. */
export const verificationVerdictSchema = z
  .object({
    checklist: verificationChecklistSchema,
    /** The writer may begin. */
    pass: z.boolean(),
    gaps: z.array(verificationGapSchema),
    suggestions: z.array(verificationSuggestionSchema),
    archive_issues: z.array(archiveIssueSchema),
    /** The author has to decide about a deviation or a contradiction. */
    escalate: z.boolean().optional(),
  })
  .refine(({ checklist, pass }) => pass === Object.values(checklist).every(Boolean), {
    path: ["pass"],
    error: "pass 与 checklist 四判定不一致（许可=清单全过，非主观满足感）",
  })
  .refine(({ pass, gaps }) => !pass || gaps.length === 0, {
    path: ["gaps"],
    error: "pass=true 但缺漏清单非空（gaps_cleared 与 gaps 内容矛盾）",
  })
  .refine(({ pass, gaps }) => pass || gaps.length > 0, {
    path: ["gaps"],
    error: "pass=false 但缺漏清单为空（未过许可必须给出缺什么——空清单会让补查回合无从下手）",
  });
export type VerificationVerdict = z.infer<typeof verificationVerdictSchema>;

/** Why a chapter waits for the author before a word of it is written. */
export const researchSuspensionSchema = z.object({
  kind: z.enum(["verify_exhausted", "research_contradiction"]),
  /** Verification rounds used, the last one included. */
  rounds: countFromZero,
  /** What was still missing when the rounds ran out. */
  gaps: z.array(verificationGapSchema).optional(),
  /** What contradicts what. */
  evidence: z
    .object({
      contradictions: z.array(researchBriefIssueSchema),
      deviations: z.array(researchBriefDeviationSchema),
      /** Missing when the contradiction was seen before the verifier was asked. */
      verdict: verificationVerdictSchema.optional(),
    })
    .optional(),
});
export type ResearchSuspension = z.infer<typeof researchSuspensionSchema>;
