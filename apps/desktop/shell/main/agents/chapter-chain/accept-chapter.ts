import type { RunSnapshot } from "@tessary/desktop-agent";
import type { ChapterAcceptance } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";

export interface ChapterLandingNeeds {
  projectDocuments: Pick<ProjectDocuments, "acceptChapterCandidate">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  /** Marks who appears in the chapter as read from an older text. Never fails. */
  degradeMentionLedgerForChapterFile(projectDir: string, chapterId: string): Promise<void>;
}

interface LandingOptions {
  /** The ledgers were brought up to this very text before it landed. */
  isReadBack?: boolean;
}

export type ChapterLanding = ReturnType<typeof createChapterLanding>;

/** The one way in which an accepted draft becomes the text of its chapter. */
export function createChapterLanding(needs: ChapterLandingNeeds) {
  const { projectDocuments, toolEvents, degradeMentionLedgerForChapterFile } = needs;
  return async (
    projectPath: string,
    { chapterId, runId, candidate, storyDecisions }: ChapterAcceptance,
    { isReadBack = false }: LandingOptions = {},
  ): Promise<string> => {
    const path = await withProjectLock(projectPath, () =>
      projectDocuments.acceptChapterCandidate(projectPath, chapterId, runId, candidate, storyDecisions),
    );
    toolEvents.notifyUI({ type: "chapter:changed", projectPath, chapterId });
    toolEvents.notifyUI({ type: "file:changed", projectPath, path });
    if (!isReadBack) await degradeMentionLedgerForChapterFile(projectPath, chapterId);
    return path;
  };
}

export type AcceptedTexts = ReturnType<typeof createAcceptedTexts>;

/** What became of the text of each accepted run, by the run's stored record. */
export function createAcceptedTexts(landChapter: ChapterLanding) {
  const texts = new WeakMap<RunSnapshot, { text: string; isWritten: boolean }>();
  const note = (run: RunSnapshot, text: string, isWritten: boolean): void => void texts.set(run, { text, isWritten });
  return {
    note,

    /** A run that is over and has nothing left to write. The author may have changed the chapter since. */
    isSettled: (run: RunSnapshot): boolean => run.status === "completed" && texts.get(run)?.isWritten !== false,

    /** Writes a text once: a run that is accepted again, since its ledgers failed, must not undo what was typed since. */
    async land(run: RunSnapshot, accepted: ChapterAcceptance, options?: LandingOptions): Promise<void> {
      const text = accepted.candidate.content;
      const former = texts.get(run);
      if (former?.isWritten && former.text === text) return;
      note(run, text, false);
      await landChapter(run.projectPath, accepted, options);
      note(run, text, true);
    },

    /** A run that goes on may get a new record. */
    carryOver(from: RunSnapshot, to: RunSnapshot | undefined): void {
      const former = texts.get(from);
      if (former && to) texts.set(to, former);
    },
  };
}
