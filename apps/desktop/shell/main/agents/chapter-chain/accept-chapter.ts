/*
 * Writes an accepted chapter into the project and then tells the pages. The landing runs under the
 * project lock; the two events and the marking of the mention ledger follow in that order. If the
 * landing fails, none of them happens.
 */
import type { LandedChapter, LandingOptions } from "@tessary/desktop-agent";
import type { ChapterAcceptance } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";

export interface ChapterLandingNeeds {
  projectDocuments: Pick<ProjectDocuments, "landChapter">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  /** Marks who appears in the chapter as read from an older text. Never fails. */
  degradeMentionLedgerForChapterFile(projectDir: string, chapterId: string): Promise<void>;
}

export type ChapterLanding = ReturnType<typeof createChapterLanding>;

/** Has the text of a run land in the manuscript, and tells of it. */
export function createChapterLanding(needs: ChapterLandingNeeds) {
  const { projectDocuments, toolEvents, degradeMentionLedgerForChapterFile } = needs;
  return async (
    projectPath: string,
    accepted: ChapterAcceptance,
    { isReadBack = false }: LandingOptions = {},
  ): Promise<LandedChapter> => {
    // Only the landing runs inside the lock's callback, so the notices and the ledger work do not
    // lengthen it.
    const landed = await withProjectLock(projectPath, () => projectDocuments.landChapter(projectPath, accepted));
    const { chapterId, path } = landed;
    toolEvents.notifyUI({ type: "chapter:changed", projectPath, chapterId });
    toolEvents.notifyUI({ type: "file:changed", projectPath, path });
    // For a text that is flagged as read back, the ledger is not marked as older than the chapter.
    // The caller gets its answer only after the marking is done.
    if (!isReadBack) await degradeMentionLedgerForChapterFile(projectPath, chapterId);
    return landed;
  };
}
