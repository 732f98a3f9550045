import {
  chaptersByEpisode,
  hasProse,
  inReadingOrder,
  isFilledText,
  novelSchema,
  stripChapterFrontmatter,
  textUnlessBlank,
} from "@tessary/shared-contracts";
import { findWaitingChapter } from "../../chapter-candidates/waiting-chapters";
import { callTool } from "../../tools/call-tool";
import { readProjectFor } from "../../tools/read-project";
import { type PlacedEpisode, placedEpisodes } from "../episode-order";

/** In characters: enough to hear the voice and to know who stands where. */
const ENDING_LENGTH = 1000;

/**
 * The last paragraphs of the chapter before this one, from which the writer goes on. Where it is not written, what it is
 * planned to tell; undefined where there is none.
 */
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
  // A run that was stopped leaves a text, which may have no chapter yet.
  const told =
    (await readChapter(projectPath, previous)) ??
    findWaitingChapter(projectPath, { chapterId: previous, episodeId: previous })?.data.candidate.content;
  if (!told) return planned && planOf(planned);
  const text = stripChapterFrontmatter(told).trim();
  const paragraph = text.indexOf("\n", text.length - ENDING_LENGTH);
  return text.length <= ENDING_LENGTH ? text : text.slice(paragraph === -1 ? -ENDING_LENGTH : paragraph).trim();
}

/** In characters. */
const OPENING_LENGTH = 600;

/** The first paragraphs of the chapter behind this one, where it is written already: this one has to lead up to it. */
export async function fetchNextOpening(
  projectPath: string,
  episodeOutlines: unknown,
  episodeId: string | undefined,
): Promise<string | undefined> {
  const episodes = placedEpisodes(episodeOutlines);
  const index = episodes.find(({ id }) => id === episodeId)?.index;
  const next = episodes.find((episode) => index !== undefined && episode.index === index + 1);
  const project = next && (await readProjectFor("the chapter behind this one", projectPath));
  const { data: novel } = novelSchema.pick({ chapters: true, episode_chapters: true }).safeParse(project?.novel);
  if (!next || !chaptersByEpisode({ episode_outlines: episodes, novel }).has(next.id)) return undefined;
  const text = stripChapterFrontmatter((await readChapter(projectPath, next.id)) ?? "").trim();
  const paragraph = text.lastIndexOf("\n", OPENING_LENGTH);
  return text.length <= OPENING_LENGTH ? text : text.slice(0, paragraph > 0 ? paragraph : OPENING_LENGTH).trim();
}

async function readChapter(projectPath: string, chapterId: string): Promise<string | undefined> {
  const { output, metadata } = await callTool(
    "chapter_read",
    { chapterId },
    {
      projectPath,
      warning: "a chapter beside this one could not be read → the writer looks it up",
      details: { chapterId },
    },
  );
  return isFilledText(output) && metadata?.ok !== false && hasProse(output) ? output : undefined;
}

function planOf({ title, summary }: PlacedEpisode): string | undefined {
  const plan = textUnlessBlank(summary);
  const name = textUnlessBlank(title);
  return plan && `（上一章${name ? `《${name}》` : ""}还没有写，不要替它写。大纲里它讲的是：${plan}）`;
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
