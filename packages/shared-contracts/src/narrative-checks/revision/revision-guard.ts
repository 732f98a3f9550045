import { z } from "zod";
import { lockAuthoritySchema } from "../../chapter-run/revision-intent";
import { bracketSpan, parseJson } from "../../model-replies/json-candidates";
import { findInReply } from "../../model-replies/reply-json";
import { nonEmptyText } from "../../record-rules/field-rules";
import { validItems } from "../../record-rules/valid-items";

/** The drift patterns that the judging model is told of. It may name others, which are shown as they are. */
export const GUARD_DRIFT_PATTERN_LABELS_ZH: Readonly<Record<string, string>> = {
  "semantic-retreat": "语义/动作倒退",
  "viewpoint-loss": "视角丢失",
  "agency-removal": "角色主体性消除",
  "tone-rhythm-cut": "语气/节奏/性格词删除",
  "verbal-tic": "AI 口癖注入",
  "imagery-downgrade": "意象降级",
};

/** A place where a revision touched what was locked. */
export const guardFindingSchema = z.object({
  pattern: nonEmptyText,
  violatedScope: nonEmptyText,
  authority: lockAuthoritySchema,
  evidence: z.object({ before: z.string(), after: z.string(), explanation: nonEmptyText }),
});
export type GuardFinding = z.infer<typeof guardFindingSchema>;

export const GUARD_VERDICTS = ["clean", "soft-violation", "hard-violation"] as const;
export const guardVerdictSchema = z.enum(GUARD_VERDICTS);
export type GuardVerdict = z.infer<typeof guardVerdictSchema>;

/** What the guard of a chapter's run leaves behind. */
export const revisionGuardArtifact = z.object({
  verdict: guardVerdictSchema,
  findings: z.array(guardFindingSchema).default([]),
  summary: z.string().default(""),
  /** How much the passage changed, as measured for the judging model. */
  l1Report: z.unknown().optional(),
  beforeText: z.string().optional(),
  afterText: z.string().optional(),
  /** The author took the revision in spite of a soft violation. */
  forceAccepted: z.boolean().optional(),
  /** The revision concerned the whole chapter, which has no passage to guard. */
  skipped: z.boolean().optional(),
});
export type RevisionGuardArtifact = z.infer<typeof revisionGuardArtifact>;

/** The model's own part of the artifact. Only the verdict has to be right. */
const guardReplySchema = z.object({
  verdict: guardVerdictSchema,
  findings: z.unknown().optional().transform(filterValidFindings),
  summary: z.string().catch(""),
});
export type GuardReply = z.infer<typeof guardReplySchema>;

export function parseRevisionGuard(content: string): GuardReply | undefined {
  return findInReply(content, bracketSpan, tryExtractGuard);
}

export function tryExtractGuard(candidate: string): GuardReply | undefined {
  return guardReplySchema.safeParse(parseJson(candidate)).data;
}

export function filterValidFindings(raw: unknown): GuardFinding[] {
  return validItems(guardFindingSchema, raw);
}
