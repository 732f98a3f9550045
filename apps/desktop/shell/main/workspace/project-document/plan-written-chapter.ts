/*
 * Adds an episode to the outline at the sort_order of a chapter that has prose but no episode, and
 * pairs the two in the novel. Where that place is taken, the later episodes and scenes make room.
 * The changed document is planned in memory first and saved only when no locked field stands in
 * the way, so a refusal changes nothing.
 */
import {
  applyEpisodeActions,
  applySceneGraphActions,
  buildInsertChapterActions,
  type CreativeFieldKey,
  episodeIdsByChapter,
  hasProse,
  mentionedIds,
  newEpisodeId,
  type ProjectDocument,
  withPair,
} from "@tessary/shared-contracts";
import { describeField } from "./describe-fields";
import { nextVersion } from "./new-document";
import type { ProjectDocuments } from "./project-documents";
import { withProjectLock } from "./project-lock";

type Documents = Pick<ProjectDocuments, "readAhead" | "loadProject" | "saveProject" | "loadChapterMarkdown">;

/**
 * Gives a written chapter without an episode one of its own, since the ledgers file by episode what they read. Answers
 * why it could not, if so.
 */
export async function planWrittenChapter(
  { readAhead, loadProject, saveProject, loadChapterMarkdown }: Documents,
  projectDir: string,
  chapterId: string,
): Promise<string | undefined> {
  // The waiting is done before the lock; under it, loading, planning and saving run without a
  // pause, so the saved plan builds on the document just loaded.
  await readAhead(projectDir);
  return withProjectLock(projectDir, () => {
    const document = loadProject(projectDir);
    const chapter = document?.novel?.chapters.find(({ id }) => id === chapterId);
    const file = chapter?.sections[0]?.content_file;
    // Undefined means that there is nothing to do. A repeated call for the same chapter ends here.
    if (!document || !chapter || !file || episodeIdsByChapter(document).has(chapterId)) return undefined;
    if (!hasProse(loadChapterMarkdown(projectDir, file) ?? "")) return undefined;
    const planned = withEpisodeFor(document, chapter);
    if ("refusal" in planned) return planned.refusal;
    saveProject(projectDir, nextVersion(planned.document));
    return undefined;
  });
}

function withEpisodeFor(
  document: ProjectDocument,
  { id, title, sort_order: place }: { id: string; title: string; sort_order: number },
): { document: ProjectDocument } | { refusal: string } {
  const { episode_outlines: episodes = [], scene_graph: graph, novel = { chapters: [] }, field_metadata } = document;
  const isTaken = episodes.some(({ index }) => index === place);
  // Ids that are only mentioned or paired count as used too, so that the new episode does not
  // inherit what refers to another.
  const episodeId = newEpisodeId([...episodes, ...mentionedIds("ep", document)], novel.episode_chapters);
  const episode = { id: episodeId, title, status: "drafted" } as const;
  const insertion = buildInsertChapterActions(graph?.nodes ?? [], episodes, place, episode);
  // At a free place only the last action is needed, the one that adds the episode. With episodes
  // at 0 and 5 and a chapter at 3, the one at 5 stays there.
  const episodeActions = isTaken ? insertion.episodeActions : insertion.episodeActions.slice(-1);
  const sceneActions = isTaken ? insertion.sceneActions : [];

  if (field_metadata?.episode_outlines?.locked) {
    return { refusal: `「${title}」还不在大纲里，而集纲已锁定。请先解锁集纲，再重新提取。` };
  }
  // The lock on the scenes matters only if some have to move; the outline changes in any case.
  if (sceneActions.length > 0 && field_metadata?.scene_graph?.locked) {
    return { refusal: `「${title}」还不在大纲里，要为它挪动后面的场，而场景图已锁定。请先解锁场景图，再重新提取。` };
  }
  const episode_chapters = withPair(novel.episode_chapters, episodeId, id);
  let planned: ProjectDocument = {
    ...document,
    novel: { ...novel, episode_chapters },
    episode_outlines: applyEpisodeActions(episodes, episodeActions),
  };
  planned = asNextVersion(planned, "episode_outlines");
  if (!graph || sceneActions.length === 0) return { document: planned };
  return {
    document: asNextVersion({ ...planned, scene_graph: applySceneGraphActions(graph, sceneActions) }, "scene_graph"),
  };
}

function asNextVersion(document: ProjectDocument, field: CreativeFieldKey): ProjectDocument {
  // A field without metadata counts as version 0, so this change makes it 1. Otherwise source and
  // lock stay as they are.
  const known = document.field_metadata?.[field] ?? {
    version: 0,
    source: "user",
    locked: false,
    dependsOn: [],
    stale: false,
  };
  return describeField(document, field, { ...known, version: known.version + 1 });
}
