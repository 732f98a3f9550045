import type { LandChapter } from "../contracts/production-functions";

let landChapter: LandChapter | undefined;

export function setLandChapterFn(land: LandChapter): void {
  landChapter = land;
}

export function getLandChapterFn(): LandChapter {
  if (!landChapter) throw new Error("landChapter not initialized — call setLandChapterFn first");
  return landChapter;
}
