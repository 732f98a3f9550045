/*
 * Hands a chapter's patches to the story_sync_apply tool and turns the returned metadata into one
 * of three outcomes: fields that have landed, patches that wait for review, or an empty object.
 * What the tool reports decides the outcome, not what was asked of it.
 */
import type { StorySyncProposal } from "@tessary/desktop-agent";
import {
  errorMessage,
  fieldPatchEntrySchema,
  formatStorySyncChapterLabel,
  type PermissionMode,
  recordsIn,
  STORY_SYNC_REVIEW_CAP,
  type StorySyncOutcome,
  textsIn,
  validItems,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ToolDispatcher } from "../tool-handlers/tool-dispatcher";

export interface StorySyncFeedbackNeeds {
  toolDispatcher: ToolDispatcher;
  log: Logger;
}

export interface StorySyncFeedback extends Pick<StorySyncProposal, "runId" | "patches"> {
  /** Empty when it is not known. */
  chapterId: string;
  projectPath: string;
  sessionId: string;
  permissionMode: PermissionMode;
  stop: AbortSignal;
}

/**
 * Carries what a chapter has changed into the story's settings, or has it wait for the author. Never fails: the chapter is
 * written either way.
 */
export async function stageStorySyncFeedback(
  { toolDispatcher, log }: StorySyncFeedbackNeeds,
  { runId, patches, chapterId, projectPath, sessionId, permissionMode, stop }: StorySyncFeedback,
): Promise<StorySyncOutcome> {
  const note = `${formatStorySyncChapterLabel(chapterId)} story-sync 提取`;
  // Both conditions must hold, and the cap itself still counts as few enough: with a cap of 8, 8
  // patches may be applied and 9 wait. When this is false the spread below adds no autoApply key
  // at all.
  const mayApply = permissionMode === "auto" && patches.length <= STORY_SYNC_REVIEW_CAP;
  try {
    const { metadata } = await toolDispatcher.handleToolExecute({
      toolId: "story_sync_apply",
      params: { runId, patches, ...(mayApply && { autoApply: true }), chapterNote: note },
      projectDir: projectPath,
      sessionId,
      abort: stop,
    });
    // Anything but a strict true, missing metadata included, goes on to the search for waiting
    // patches.
    if (metadata?.applied === true) return { storySyncLanded: { note, fields: textsIn(metadata.appliedFields) } };
    // The envelopes are reshaped before the schema sees them, so the version and the origin that
    // they may lack are already filled in.
    const waiting = validItems(fieldPatchEntrySchema, recordsIn(metadata?.patches).map(toReviewedPatch));
    if (waiting.length > 0) return { storySyncReview: { note, patches: waiting } };
    log.info({ projectPath, runId, chapterId, patches: patches.length }, "story sync: every patch was rejected");
  } catch (error) {
    const err = errorMessage(error);
    log.warn({ projectPath, runId, chapterId, patches: patches.length, err }, "story sync: patches were not staged");
  }
  return {};
}

/**
 * The version falls back to 0 only when it is undefined. The origin is set whatever the envelope
 * says, and other keys, such as type, are dropped.
 */
function toReviewedPatch({ field, action, data, fieldVersion = 0 }: Record<string, unknown>) {
  return { field, action, data, fieldVersion, generatedBy: "story-sync-agent" };
}
