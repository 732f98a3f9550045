import { existsSync } from "node:fs";
import { join } from "node:path";
import { autoCreatedChapterFileContent, hasProse, planAutoCreateChapter } from "@tessary/shared-contracts";
import { decodeFileToUtf8 } from "../files/decode-text";
import { readRegularFileSync } from "../files/read-regular-file";
import type { ChapterPlace } from "./accept-builder";

export interface NewChapterFile {
  chapterId: string;
  title: string;
  /** The file's text around the chapter's prose. Without prose, the file only marks the place. */
  textWith(prose?: string): string;
}

/** Under a name that no text has yet. Nothing for an episode that has its chapter, or is not in the outline. */
export function planNewChapterFile(
  projectPath: string,
  { episodeId, document }: ChapterPlace,
  title?: string,
): NewChapterFile | undefined {
  const textOf = (stem: string) => {
    const file = join(projectPath, "chapters", `${stem}.md`);
    return existsSync(file) ? decodeFileToUtf8(readRegularFileSync(file)) : "";
  };
  const isTaken = (stem: string) => hasProse(textOf(stem));
  const plan = planAutoCreateChapter({ episodeId, document, title, isTaken });
  if (!plan) return undefined;
  const previousText = plan.previousId === undefined ? "" : textOf(plan.previousId);
  return {
    chapterId: plan.stem,
    title: plan.title,
    textWith: (prose) => autoCreatedChapterFileContent(plan, prose, previousText),
  };
}
