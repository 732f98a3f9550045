import {
  hasProse,
  inReadingOrder,
  isFilledText,
  novelSchema,
  stripChapterFrontmatter,
} from "@tessary/shared-contracts";
import { findWaitingChapter } from "../../chapter-candidates/waiting-chapters";
import { callTool } from "../../tools/call-tool";
import { readProjectFor } from "../../tools/read-project";
import { type PlacedEpisode, placedEpisodes } from "../episode-order";

/** In characters: enough to hear the voice and to know who stands where. */
const ENDING_LENGTH = 1000;

/** The last paragraphs of the chapter before this one, from which the writer goes on. Undefined where it is not written. */
export async function fetchPreviousEnding(
  projectPath: string,
  episodeOutlines: unknown,
  episodeId: string | undefined,
): Promise<string | undefined> {
  const episodes = placedEpisodes(episodeOutlines);
  const index = episodes.find(({ id }) => id === episodeId)?.index ?? 0;
  if (index === 0) return undefined;
  const planned = episodes.find((episode) => episode.index === index - 1);
  const previous = planned?.id ?? (await chapterWithoutPlan(projectPath, episodes, index));
  if (previous === undefined) return undefined;
  const { output, metadata } = await callTool(
    "chapter_read",
    { chapterId: previous },
    {
      projectPath,
      warning: "the chapter before this one could not be read → the writer looks it up",
      details: { episodeId },
    },
  );
  const isWritten = isFilledText(output) && metadata?.ok !== false && hasProse(output);
  // A run that was stopped leaves a text, which may have no chapter yet.
  const told = { chapterId: previous, episodeId: previous };
  const written = isWritten ? output : findWaitingChapter(projectPath, told)?.data.candidate.content;
  if (!written) return undefined;
  const text = stripChapterFrontmatter(written).trim();
  const paragraph = text.indexOf("\n", text.length - ENDING_LENGTH);
  return text.length <= ENDING_LENGTH ? text : text.slice(paragraph === -1 ? -ENDING_LENGTH : paragraph).trim();
}

/** Who brings a written book along plans only what is to follow. */
async function chapterWithoutPlan(
  projectPath: string,
  episodes: PlacedEpisode[],
  index: number,
): Promise<string | undefined> {
  const project = await readProjectFor("the chapter before this one", projectPath);
  const { data: novel } = novelSchema.pick({ chapters: true, episode_chapters: true }).safeParse(project?.novel);
  if (!novel) return undefined;
  const inFolderOrder = novel.chapters.toSorted((one, other) => one.sort_order - other.sort_order);
  const chapters = inReadingOrder(inFolderOrder, { episode_outlines: episodes, novel });
  return chapters.findLast(({ place }) => place < index)?.chapter.id;
}
