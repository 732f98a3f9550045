import { z } from "zod";
import { fieldPatchEntrySchema, proposalOriginSchema } from "../project-document/field-patches";
import { nonEmptyText, utcDateTime } from "../record-rules/field-rules";
import { settingMdActionSchema } from "../setting-documents/document-actions";
import { selectionAnchorSchema } from "../setting-documents/selection-anchor";
import { listOf, recordOf } from "../text/record";

const proposal = { id: nonEmptyText, origin: proposalOriginSchema.optional() };

/** A rewritten passage; nothing is written before it is accepted. */
export const passageProposalSchema = z.object({
  ...proposal,
  kind: z.literal("passage"),
  toolId: z.string(),
  sourceType: z.enum(["chapter", "file"]),
  chapterId: z.string().optional(),
  /** As the tool gave it. */
  filePath: z.string().optional(),
  originalText: z.string(),
  replacement: z.string(),
  anchor: selectionAnchorSchema.optional(),
});
export type PassageProposal = z.infer<typeof passageProposalSchema>;

/** A change of a setting document, with its text before and after to be shown. */
export const settingProposalSchema = z.object({
  ...proposal,
  kind: z.literal("setting"),
  settingId: nonEmptyText,
  actions: z.array(settingMdActionSchema).min(1),
  before: z.string(),
  after: z.string(),
  summary: z.string().optional(),
});
export type SettingProposal = z.infer<typeof settingProposalSchema>;

/** An observation about the author that an agent would like to keep. */
export const profileProposalSchema = z.object({
  ...proposal,
  kind: z.literal("profile"),
  note: nonEmptyText,
  before: z.string(),
  after: z.string(),
  filePath: z.string().optional(),
});
export type ProfileProposal = z.infer<typeof profileProposalSchema>;

const waitingProposalSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("plan"), createdAt: utcDateTime, patch: fieldPatchEntrySchema }),
  /** The text has a record of its own, which also outlives the conversation. */
  z.object({
    kind: z.literal("chapter"),
    chapterId: nonEmptyText,
    episodeId: nonEmptyText.optional(),
    origin: proposalOriginSchema,
  }),
  passageProposalSchema,
  settingProposalSchema,
  profileProposalSchema,
]);
export type WaitingProposal = z.infer<typeof waitingProposalSchema>;

const answeredProposalSchema = z.object({ origin: proposalOriginSchema, outcome: z.enum(["applied", "rejected"]) });
export type AnsweredProposal = z.infer<typeof answeredProposalSchema>;

/** What a conversation lays before the author, in the order of its arrival, and what became of all that they answered. */
export interface ConversationProposals {
  waiting: WaitingProposal[];
  answered: AnsweredProposal[];
}

/** What is damaged is left out. */
export function readConversationProposals(stored: unknown): ConversationProposals {
  const { waiting, answered } = recordOf(stored) ?? {};
  const read = <Value>(schema: z.ZodType<Value>, values: unknown): Value[] =>
    listOf(values).flatMap((value) => schema.safeParse(value).data ?? []);
  return { waiting: read(waitingProposalSchema, waiting), answered: read(answeredProposalSchema, answered) };
}
