import { isFilledText, recordOf } from "@tessary/shared-contracts";

/** The chapter's text as it stands in the run, a record with `title` and `text`. */
export const DRAFT_KEY = "draft.initial";

/** The last paragraphs of the chapter before this one, if it is written. */
export const PREVIOUS_ENDING_KEY = "previous_ending";
export const NEXT_OPENING_KEY = "next_opening";

/** The newest review of the draft. */
export const REVIEW_KEY = "review.latest";

/** The episode that the run writes, from its artifact "chapter_brief_input". */
export function resolveEpisodeId(chapterBriefInput: unknown): string | undefined {
  const episodeId = recordOf(chapterBriefInput)?.episodeId;
  return isFilledText(episodeId) ? episodeId : undefined;
}
