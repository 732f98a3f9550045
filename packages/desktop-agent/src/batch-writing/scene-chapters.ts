import { closeSync, openSync, readSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type Chapter,
  cutText,
  type EpisodeOutline,
  errorMessage,
  groupByKey,
  hasProse,
  isFilledText,
  leadingFrontmatterBlock,
  type SceneGraph,
  type SceneNode,
} from "@tessary/shared-contracts";
import { decodeFileToUtf8 } from "../files/decode-text";
import { isInside } from "../files/inside-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";
import type { BatchProject } from "./batch-project";

/** Of a chapter file: behind notes of the usual length, its first lines of prose are among them. */
const SAMPLE_BYTES = 1024;
/** Where a scene has no title. */
const MOST_SUMMARY_CHARACTERS = 30;
/** Read without a pause for other work. */
const FILES_A_TURN = 100;

export type OutlineById = ReadonlyMap<string, EpisodeOutline>;

export function outlinesById(episodeOutlines: readonly EpisodeOutline[]): OutlineById {
  return new Map([...groupByKey(episodeOutlines, ({ id }) => id)].map(([id, [first]]) => [id, first]));
}

/** A scene that is published across several episodes belongs to each of them. */
export function resolveSceneEpisodeCandidates({ presentationSpans = [], episodeId }: SceneNode): string[] {
  if (presentationSpans.length > 0) return presentationSpans.map((span) => span.episodeId);
  return episodeId ? [episodeId] : [];
}

/** The first of its episodes in the order of the book. */
export function resolveSceneEpisode(scene: SceneNode, outlineById: OutlineById): string | undefined {
  return episodesInOrder(scene, outlineById)[0];
}

function episodesInOrder(scene: SceneNode, outlineById: OutlineById): string[] {
  const placeOf = (episodeId: string) => outlineById.get(episodeId)?.index ?? Number.MAX_VALUE;
  return resolveSceneEpisodeCandidates(scene).sort((one, other) => placeOf(one) - placeOf(other));
}

/**
 * Chapters are written whole, each from the end of the one before: a flashback waits for its chapter, and what is told ahead
 * of its time does not. A scene without a chapter stays behind all those that happen before it.
 */
export function inChapterOrder(
  { nodes }: SceneGraph,
  sceneIds: readonly string[],
  episodeOutlines: readonly EpisodeOutline[],
): string[] {
  const scenes = new Map(nodes.map((scene) => [scene.id, scene]));
  const outlineById = outlinesById(episodeOutlines);
  let furthest = -1;
  return sceneIds
    .map((id) => {
      const scene = scenes.get(id);
      const episodeId = scene && resolveSceneEpisode(scene, outlineById);
      const place = outlineById.get(episodeId ?? "")?.index ?? furthest;
      furthest = Math.max(furthest, place);
      return { id, place };
    })
    .sort((one, other) => one.place - other.place)
    .map(({ id }) => id);
}

export interface ChapterGrouping {
  /** From scene to chapter, or to the episode as long as that has none. A chapter is written once, with all its scenes. */
  chapterMap: Record<string, string>;
  unmappedSceneIds: string[];
}

export function groupScenesByChapter(
  sceneGraph: SceneGraph,
  orderedSceneIds: readonly string[],
  episodeOutlines: readonly EpisodeOutline[],
  chapterOf: ReadonlyMap<string, string>,
): ChapterGrouping {
  const scenes = new Map(sceneGraph.nodes.map((scene) => [scene.id, scene]));
  const outlineById = outlinesById(episodeOutlines);

  const chapters = new Map<string, string>();
  const unmappedSceneIds: string[] = [];
  for (const sceneId of orderedSceneIds) {
    const scene = scenes.get(sceneId);
    const episodes = scene ? episodesInOrder(scene, outlineById) : [];
    const chapterId =
      episodes.map((id) => chapterOf.get(id)).find((id) => id !== undefined) ??
      episodes.find((id) => outlineById.has(id));
    if (chapterId === undefined) unmappedSceneIds.push(sceneId);
    else chapters.set(sceneId, chapterId);
  }
  return { chapterMap: Object.fromEntries(chapters), unmappedSceneIds };
}

/** The chapters that have prose on disk, under the names that the batch has for them. */
export async function findLandedChapters(
  projectPath: string,
  { novelChapters, chapterOf }: Pick<BatchProject, "novelChapters" | "chapterOf">,
  chapterIds: Iterable<string>,
): Promise<Set<string>> {
  const chapters = groupByKey(novelChapters, ({ id }) => id);
  const landed = new Set<string>();
  let looked = 0;
  for (const id of new Set(chapterIds)) {
    if (++looked % FILES_A_TURN === 0) await nextTurn();
    const chapterId = chapterOf.get(id) ?? id;
    if (chapterProseLanded(projectPath, chapters.get(chapterId) ?? [], chapterId)) landed.add(id);
  }
  return landed;
}

/** Chapters are registered from their files: a file alone says nothing. It counts when prose stands in it. */
export function chapterProseLanded(projectPath: string, chapters: readonly Chapter[], chapterId: string): boolean {
  const folder = resolve(projectPath);
  const chapter = chapters.find(({ id }) => id === chapterId);
  return (chapter?.sections ?? []).some(({ content_file: contentFile }) => {
    if (!isFilledText(contentFile)) return false;
    const file = resolve(folder, contentFile);
    if (isInside(folder, file)) return holdsProse(file);
    logger.warn(
      { projectPath, contentFile, chapterId },
      "batch tools: content_file escapes project dir → treat this section as not landed",
    );
    return false;
  });
}

function holdsProse(file: string): boolean {
  try {
    const { start, isWhole } = readStart(file);
    const text = decodeFileToUtf8(start);
    const mayEndInNotes = !isWhole && text.trimStart().startsWith("---") && !leadingFrontmatterBlock(text);
    if (!mayEndInNotes && hasProse(text)) return true;
    return !isWhole && hasProse(decodeFileToUtf8(readRegularFileSync(file)));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
      logger.warn({ file, err: errorMessage(error) }, "batch tools: chapter file unreadable → treat it as not landed");
    }
    return false;
  }
}

function readStart(file: string): { start: Uint8Array; isWhole: boolean } {
  const stats = statSync(file);
  // Opening a pipe never ends.
  if (!stats.isFile()) throw new Error("not a regular file");
  const { size } = stats;
  const descriptor = openSync(file, "r");
  try {
    const bytes = Buffer.alloc(Math.min(size, SAMPLE_BYTES));
    const length = readSync(descriptor, bytes, 0, bytes.length, 0);
    const isWhole = size <= SAMPLE_BYTES;
    return { start: bytes.subarray(0, isWhole ? length : endOfLastWhole(bytes, length)), isWhole };
  } finally {
    closeSync(descriptor);
  }
}

/** A character cut in half looks like damage, and all encodings would be tried on the text. */
function endOfLastWhole(utf8: Uint8Array, length: number): number {
  let end = length;
  while (end > 0 && (utf8[end - 1] ?? 0) >> 6 === 0b10) end--;
  return (utf8[end - 1] ?? 0) >> 6 === 0b11 ? end - 1 : end;
}

/** As the author knows it. */
export function sceneDisplayName(scene: SceneNode | undefined): string {
  const { title, summary, storyTimeLabel, id = "(unknown)" } = scene ?? {};
  return title || cutText(summary ?? "", MOST_SUMMARY_CHARACTERS) || storyTimeLabel || id;
}
