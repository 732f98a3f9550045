import type { ChapterAcceptance } from "@tessary/shared-contracts";
import type { LandChapter } from "../contracts/production-functions";

let landChapter: LandChapter | undefined;

export function setLandChapterFn(land: LandChapter): void {
  landChapter = land;
}

export function getLandChapterFn(): LandChapter {
  if (!landChapter) throw new Error("landChapter not initialized — call setLandChapterFn first");
  return landChapter;
}

/** Makes the chapter of a text that goes on waiting: until the author has accepted it, the file has its heading alone. */
export async function makeChapterOf(
  accepted: ChapterAcceptance,
  land: (accepted: ChapterAcceptance) => ReturnType<LandChapter>,
): Promise<ChapterAcceptance> {
  const { candidate } = accepted;
  const { chapterId, text } = await land({ ...accepted, candidate: { ...candidate, content: "" } });
  return { ...accepted, chapterId, candidate: { ...candidate, content: `${text}\n${candidate.content}` } };
}
