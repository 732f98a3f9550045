import { statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join, resolve } from "node:path";
import { followWrittenFiles } from "@tessary/desktop-agent";
import { mapInTurns } from "../../ground/in-turns";
import type { Logger } from "../../ground/logging/process-logger";
import { stateOf } from "../../workspace/folder-watching/watch-tree";
import { episodePairsOf } from "../../workspace/project-document/episode-pairs";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import type { WorldStore } from "../world-state/world-store";
import type { MentionStore } from "./mention-store";

export interface ChapterRewrittenNeeds {
  projectRepository: Pick<ProjectRepository, "getProject">;
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  mentionStore: Pick<MentionStore, "degradeEpisodeMentions">;
  log: Logger;
}

interface GoneChaptersNeeds {
  worldStore: Pick<WorldStore, "listSummaryStates">;
}

/**
 * For whoever has written a chapter's file: what the ledger holds was declared of the text before. Never fails, since the
 * text is written already.
 */
export function createMentionLedgerDegrade(needs: ChapterRewrittenNeeds) {
  const { projectRepository, projectDocuments, mentionStore, log } = needs;
  return async (projectDir: string, chapterId: string): Promise<void> => {
    try {
      const projectId = registeredProjectId(projectRepository, projectDir);
      if (projectId === undefined) return;
      await projectDocuments.readAhead(projectDir);
      const document = projectDocuments.loadProject(projectDir);
      const episodeId = document && episodePairsOf(document).episodeOf.get(chapterId);
      if (!episodeId) return;
      const degraded = mentionStore.degradeEpisodeMentions(projectId, episodeId);
      log.info(
        { projectDir, chapterId, episodeId, ...degraded },
        "mentionLedgerDegrade: chapter prose rewritten → mention ledger degraded to conservative (CR-001)",
      );
    } catch (err) {
      log.warn(
        { projectDir, chapterId, err },
        "mentionLedgerDegrade: best-effort degrade failed → skip (prose write stands, ledger stays until re-collect)",
      );
    }
  };
}

/**
 * For a return to an earlier version or to another branch, which may lack chapters: what they told stays in the ledgers
 * for the day when they come back, and says that it is of a former text until they are read anew. Never fails.
 */
export function createGoneChaptersNotice(needs: ChapterRewrittenNeeds & GoneChaptersNeeds) {
  const { projectRepository, projectDocuments, mentionStore, worldStore, log } = needs;
  return async (projectDir: string): Promise<void> => {
    try {
      const projectId = registeredProjectId(projectRepository, projectDir);
      if (projectId === undefined) return;
      await projectDocuments.readAhead(projectDir);
      const document = projectDocuments.loadProject(projectDir);
      if (!document) return;
      const { chapterOf } = episodePairsOf(document);
      // A version from before the first chapter lacks the folder.
      const files = new Set(await readdir(join(projectDir, "chapters")).catch(() => []));
      const gone = [...worldStore.listSummaryStates(projectId)].flatMap(([episodeId, { isOutdated }]) =>
        isOutdated || files.has(`${chapterOf.get(episodeId)}.md`) ? [] : [episodeId],
      );
      await mapInTurns(gone, (episodeId) => mentionStore.degradeEpisodeMentions(projectId, episodeId));
    } catch (err) {
      log.warn({ projectDir, err }, "the ledgers do not know which chapters are gone");
    }
  };
}

/** For whoever finds another text in a chapter's file. What this program has written there, its writer has told of. */
export function createOutsideRewriteNotice(tell: (projectDir: string, chapterId: string) => Promise<void>) {
  const written = new Map<string, string>();
  followWrittenFiles((path) => {
    const stats = CHAPTER_FILE.test(path) && statSync(path, { throwIfNoEntry: false });
    if (stats) written.set(resolve(path), stateOf(stats));
  });
  return async (projectDir: string, chapterId: string): Promise<void> => {
    const file = resolve(projectDir, "chapters", `${chapterId}.md`);
    const stats = statSync(file, { throwIfNoEntry: false });
    if (stats && written.get(file) !== stateOf(stats)) await tell(projectDir, chapterId);
  };
}

const CHAPTER_FILE = /[\\/]chapters[\\/][^\\/]+\.md$/i;
