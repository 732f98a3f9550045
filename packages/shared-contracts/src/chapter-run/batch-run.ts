import { z } from "zod";
import { participationGearSchema } from "../agent/participation";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";

/** The stamp on a message of a batch: written on the way, or its closing report. */
export const batchKindSchema = z.enum(["progress", "report"]);
export type BatchKind = z.infer<typeof batchKindSchema>;

export const batchStatusSchema = z.enum(["running", "paused", "done", "aborted"]);
export type BatchStatus = z.infer<typeof batchStatusSchema>;

/** The scenes of a line or an act that the leader writes in one go, chapter by chapter. */
export const batchRunStateSchema = z.object({
  batchId: nonEmptyText,
  /** Times in epoch milliseconds. */
  createdAt: countFromZero,
  /** The last change of `status`. */
  updatedAt: countFromZero.optional(),
  /** Absent when the scenes were chosen one by one. */
  lineTag: nonEmptyText.optional(),
  /** The anchor scene that the batch runs up to. */
  targetAnchorSceneId: nonEmptyText.optional(),
  /** Causes before their effects. */
  orderedSceneIds: z.array(nonEmptyText).min(1),
  doneSceneIds: z.array(nonEmptyText).default([]),
  /** Passed over until the author decides. A scene that is also done does not count as suspended. */
  suspendedSceneIds: z.array(nonEmptyText).optional(),
  /** Done, but their chapter's text waits for the author to accept it. */
  waitingSceneIds: z.array(nonEmptyText).optional(),
  /** The gear at the start; later changes do not touch it. */
  gear: participationGearSchema,
  status: batchStatusSchema,
  /** From scene to chapter: a chapter is written once, with all its scenes. */
  chapterMap: z.record(z.string(), z.string()),
  /** The session whose messages carry the batch's stamp; any session of the project when absent. */
  sessionId: nonEmptyText.optional(),
});
export type BatchRunState = z.infer<typeof batchRunStateSchema>;
