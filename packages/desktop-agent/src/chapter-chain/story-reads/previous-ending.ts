import { hasProse, isFilledText, stripChapterFrontmatter } from "@tessary/shared-contracts";
import { findWaitingChapter } from "../../chapter-candidates/waiting-chapters";
import { callTool } from "../../tools/call-tool";
import { placedEpisodes } from "../episode-order";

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
  const previous = episodes.find((episode) => episode.index === index - 1);
  if (!previous) return undefined;
  const { output, metadata } = await callTool(
    "chapter_read",
    { chapterId: previous.id },
    {
      projectPath,
      warning: "the chapter before this one could not be read → the writer looks it up",
      details: { episodeId },
    },
  );
  const isWritten = isFilledText(output) && metadata?.ok !== false && hasProse(output);
  // A run that was stopped leaves a text, which may have no chapter yet.
  const told = { chapterId: previous.id, episodeId: previous.id };
  const written = isWritten ? output : findWaitingChapter(projectPath, told)?.data.candidate.content;
  if (!written) return undefined;
  const text = stripChapterFrontmatter(written).trim();
  const paragraph = text.indexOf("\n", text.length - ENDING_LENGTH);
  return text.length <= ENDING_LENGTH ? text : text.slice(paragraph === -1 ? -ENDING_LENGTH : paragraph).trim();
}
