/** More patches than this from one chapter wait for the author, whatever the session may do alone. */
export const STORY_SYNC_REVIEW_CAP = 8;

/** The chapter that a batch of patches was read from, as the author reads it; `chapterId` may be empty. */
export function formatStorySyncChapterLabel(chapterId: string): string {
  if (chapterId === "") return "本章";
  return /^\d+$/.test(chapterId) ? `第 ${chapterId} 章` : `章节 ${chapterId}`;
}
