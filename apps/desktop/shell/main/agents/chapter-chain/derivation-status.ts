/*
 * Compares the chapters of a project with the summary states kept in the world store and tells for
 * each whether its derived data is missing or outdated. A request passes the schema and the path
 * check before the project is loaded. The loaded document then gives the chapters and their
 * episodes, and the registered project id opens the way to the summaries. Whatever fails on that
 * way ends in an empty list.
 */
import {
  type ChapterDerivation,
  chapterDerivationStatusInputSchema,
  episodeIdsByChapter,
  givenFields,
} from "@tessary/shared-contracts";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { WorldStore } from "../../story/world-state/world-store";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import { loadProjectForRun, type ProjectLoadingNeeds, pathRejection } from "./chapter-run";

export interface DerivationStatusNeeds extends ProjectLoadingNeeds {
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  worldStore: Pick<WorldStore, "listSummaryStates">;
}

/** Which chapters the ledgers have not read as they are now. The page only marks them: it is never refused. */
export function createDerivationStatus(needs: DerivationStatusNeeds) {
  const { allowedPaths, projectRepository, worldStore, log } = needs;
  return async (input: unknown): Promise<{ chapters: ChapterDerivation[] }> => {
    const request = chapterDerivationStatusInputSchema.safeParse(input);
    // The path is checked before anything is loaded from it.
    if (!request.success || pathRejection(allowedPaths, request.data.projectPath)) return { chapters: [] };
    const { projectPath, chapterId } = request.data;
    try {
      const loaded = await loadProjectForRun(needs, projectPath);
      if ("refusal" in loaded) return { chapters: [] };
      const all = loaded.document.novel?.chapters ?? [];
      const episodes = episodeIdsByChapter(loaded.document);
      const projectId = registeredProjectId(projectRepository, projectPath);
      // A project without a registered id has no summaries to look up, so its chapters come out as
      // not present and stale.
      const summaries = projectId === undefined ? undefined : worldStore.listSummaryStates(projectId);
      // An empty chapterId filters nothing, just like a missing one.
      const chapters = all
        .filter(({ id }) => !chapterId || id === chapterId)
        .map(({ id }): ChapterDerivation => {
          const episodeId = episodes.get(id);
          const summary = summaries?.get(episodeId ?? "");
          const summaryPresent = summary !== undefined;
          // Without a summary there is nothing to be outdated: the chapter gives false here and is
          // stale through summaryPresent. An outdated summary gives true for all three flags.
          const synopsisStale = summary?.isOutdated ?? false;
          return givenFields({
            chapterId: id,
            episodeId,
            summaryPresent,
            synopsisStale,
            stale: synopsisStale || !summaryPresent,
          });
        });
      return { chapters };
    } catch (err) {
      log.warn({ projectPath, err }, "chapter derivation status could not be read");
      return { chapters: [] };
    }
  };
}
