import { PENDING_CHAPTER_SENTINEL } from "@tessary/shared-contracts";
import type { Lookup } from "./translate";

/** The name of the chapter in which a scene is read, by its stored number, which counts from 0. */
export const chapterOfScene = (chapter: number, t: Lookup): string =>
  chapter === PENDING_CHAPTER_SENTINEL
    ? t("structure.workbench.pendingColumn")
    : t("structure.workbench.chapterColumn", { n: chapter + 1 });
