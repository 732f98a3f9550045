import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";

export const COMPLETENESS_VERIFY_RESULT_KEY = "completeness_verify_result";

/** Nothing is required, so that a missing source never keeps a chapter's run from going on. */
export const COMPLETENESS_VERIFY_CONTRACT = {
  nodeId: "completeness-verify-node",
  displayName: "Completeness Verify Node",
  inputSchemaName: "completenessVerifyInput",
  outputSchemaName: "completenessVerifyResult",
  requiredArtifactKeys: [],
  producedArtifactKeys: [COMPLETENESS_VERIFY_RESULT_KEY],
  sideEffects: ["call_model"],
} as const;

export const completenessCategorySchema = z.enum(["arc", "line", "emotion-arc", "promise", "theme"]);
export type CompletenessCategory = z.infer<typeof completenessCategorySchema>;

export const completenessVerdictSchema = z.enum(["missing", "under-developed"]);
export type CompletenessVerdict = z.infer<typeof completenessVerdictSchema>;

/** A long thread of the story that the chapters so far neglect. */
export const completenessFindingSchema = z.object({
  category: completenessCategorySchema,
  verdict: completenessVerdictSchema,
  /** A character, line or promise by its id, or the theme itself. */
  entityId: nonEmptyText,
  entityLabel: nonEmptyText,
  /** The words of the chapter that the finding rests on, and where they stand. */
  quote: nonEmptyText,
  location: nonEmptyText,
  explanation: nonEmptyText,
  /** Help for whoever plans the next chapter. */
  suggestedFix: nonEmptyText,
});
export type CompletenessFinding = z.infer<typeof completenessFindingSchema>;

/** What the model must answer. One finding without grounds refuses the whole answer. */
export const completenessVerifyResultSchema = z.object({
  findings: z.array(completenessFindingSchema).default([]),
  summary: z.string(),
  degraded: z.boolean().default(false),
  degradationNote: z.string().optional(),
});
export type CompletenessVerifyResult = z.infer<typeof completenessVerifyResultSchema>;
