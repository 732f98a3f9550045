/*
 * Renews the indexes of one project in turn and makes one reply of their outcomes. Refusals come
 * before anything is written, and a failure in a later step becomes a reply too instead of a
 * rejection.
 */
import { errorMessage, type IndexRebuildReply } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { isRenewable } from "./renewable-projects";
import type { StoryIndex } from "./story-index";

export interface IndexRebuildNeeds {
  projectRepository: Pick<ProjectRepository, "getProjectById">;
  storyIndex: StoryIndex;
  log: Logger;
}

/** Embeds all of a project anew because the author asked for it. What was done before a failure stays done. */
export async function rebuildStoryIndex(
  { projectRepository, storyIndex, log }: IndexRebuildNeeds,
  projectId: string | undefined,
): Promise<IndexRebuildReply> {
  if (storyIndex.isEmbeddingSweepInflight()) {
    log.warn({ projectId }, "story index rebuild refused: all vectors are being renewed already");
    return { ok: false, error: "sweep-in-progress" };
  }
  const project = projectId ? projectRepository.getProjectById(projectId) : undefined;
  // An unknown id, a project put away and a folder that is not there all end in this one reply.
  if (!projectId || !project || !isRenewable(project)) {
    log.warn({ projectId }, "story index rebuild refused: the project has no folder");
    return { ok: false, error: "no-project-path" };
  }

  const { path } = project;
  const force = { force: true };
  try {
    // This step can reject for want of a model, and then none of the later indexes is touched.
    const { reindexed: assets, dimChanged, newDim } = await storyIndex.reindexAll(projectId);
    const cards = await storyIndex.reindexAssetCards(path, force);
    const documents = await storyIndex.reindexAllSettingMd(path, force);
    const chapters = await storyIndex.rebuildChapterChunks(projectId, path, force);
    const summaries = await storyIndex.renewChapterSummaryEntries(projectId, path);
    const runs = { cards, documents, chapters, summaries };
    // The sum starts from the assets: 2 assets and runs of 3, 1, 4 and 0 give 10.
    const reindexed = Object.values(runs).reduce((sum, run) => sum + run.reindexed, assets);
    log.info({ projectId, assets, ...runs, dimChanged, newDim }, "story index rebuilt");
    return { ok: true, reindexed, dimChanged, newDim };
  } catch (error) {
    const err = errorMessage(error);
    log.warn({ projectId, err }, "story index rebuild failed");
    // The cause is told by the wording of the message, so a change of that wording would turn the
    // reply into "operation-failed".
    return { ok: false, error: /no embedding model configured/i.test(err) ? "no-embedding-model" : "operation-failed" };
  }
}
