import { z } from "zod";
import { countFromZero, nonEmptyText, utcDateTime } from "../record-rules/field-rules";
import { storyDecisionSchema } from "../story-ledgers/story-decisions";
import { creativeFieldKeys } from "./creative-fields";
import type { ProjectDocument } from "./project-document";

/** What a patch may change: a creative field, the texts of the project's meta, a drafted chapter or the decisions. */
export const patchFieldSchema = z.enum([...creativeFieldKeys, "overview", "chapter_candidate", "story_decisions"]);
export type PatchField = z.infer<typeof patchFieldSchema>;

/** The tool message and the call in it that a proposal came from. Call ids alone are not enough: providers repeat them. */
export const proposalOriginSchema = z.object({ messageId: nonEmptyText, callId: z.string() });
export type ProposalOrigin = z.infer<typeof proposalOriginSchema>;

/** One change that an agent proposes. Agents never write a creative field in any other way. */
export const fieldPatchEntrySchema = z.object({
  /** Tells it from other patches of its field where that matters. */
  id: nonEmptyText.optional(),
  field: patchFieldSchema,
  /**
   * "edit" makes single changes, `ValueEdit[]`, in whatever is stored by then. "merge" appends the items of a list, or
   * overlays the keys of a record one level deep.
   */
  action: z.enum(["edit", "set", "merge", "delete"]),
  data: z.unknown().optional(),
  /**
   * The version that the field takes with this patch. In a proposal of the story sync it is the version that was read.
   * Either way a field that has moved past it makes the patch out of date, unless it is made of edits.
   */
  fieldVersion: countFromZero,
  /** The tool or step that made the patch, as the author sees it. */
  generatedBy: nonEmptyText,
  /** None in what a chapter run proposes after its conversation has answered. */
  origin: proposalOriginSchema.optional(),
});
export type FieldPatchEntry = z.infer<typeof fieldPatchEntrySchema>;

/** What one run or tool call proposes, reviewed and applied together. */
export const fieldPatchSetSchema = z.object({
  runId: nonEmptyText,
  createdAt: utcDateTime,
  patches: z.array(fieldPatchEntrySchema),
});
export type FieldPatchSet = z.infer<typeof fieldPatchSetSchema>;

/** What became of a set of patches. */
export interface AppliedPatches {
  /** The saved document. */
  applied: ProjectDocument;
  skipped: SkippedPatch[];
}

export interface SkippedPatch extends Pick<FieldPatchEntry, "id" | "field"> {
  /** "unfit": what it changes is gone, or has become something else. */
  reason: "locked" | "outdated" | "unfit";
  /** What the author calls the thing that an unfit patch would change, if it is still there. */
  name?: string;
}

/** The data of a "chapter_candidate" patch: a drafted chapter that waits to be accepted into the novel. */
export const chapterCandidatePatchDataSchema = z.object({
  chapterId: nonEmptyText,
  /** The episode that it tells. */
  episodeId: nonEmptyText.optional(),
  runId: nonEmptyText,
  candidate: z.object({
    title: nonEmptyText.optional(),
    /** The chapter's prose. */
    content: nonEmptyText,
    summary: nonEmptyText.optional(),
    wordCount: countFromZero.optional(),
  }),
  /** Decisions that accepting the chapter registers, such as a departure from the plan. */
  storyDecisions: z.array(storyDecisionSchema).optional(),
});
export type ChapterCandidatePatchData = z.infer<typeof chapterCandidatePatchDataSchema>;

export const storySyncApplyRequestSchema = z.object({
  runId: nonEmptyText,
  patches: z.array(fieldPatchEntrySchema).min(1),
  /** Write at once instead of handing the patches to the author. */
  autoApply: z.boolean().optional(),
  /** Names the chapter that the patches were read from. */
  chapterNote: z.string().optional(),
});
export type StorySyncApplyRequest = z.infer<typeof storySyncApplyRequestSchema>;

/** What the story sync proposes after it has read a chapter. */
export const novelStorySyncPayloadSchema = z.object({
  runId: nonEmptyText,
  chapterId: nonEmptyText,
  patches: z.array(fieldPatchEntrySchema),
  summary: nonEmptyText,
});
export type NovelStorySyncPayload = z.infer<typeof novelStorySyncPayloadSchema>;
