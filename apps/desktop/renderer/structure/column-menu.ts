import type { Lookup } from "../locales/translate";
import { addSceneInChapter, insertChapter } from "./chapter-edits";
import type { TimelineMenuItem } from "./context-menu";

/** What can be done in a chapter's column, in either half of the page. `isBuilt`: the chapter has an episode. */
export const columnMenuItems = (chapter: number, isBuilt: boolean, t: Lookup): TimelineMenuItem[] => [
  {
    kind: "action",
    key: "add-scene",
    label: isBuilt ? t("structure.ctx.addSceneAt", { col: chapter + 1 }) : t("structure.ctx.addSceneBlocked"),
    disabled: !isBuilt,
    onPick: () => addSceneInChapter(chapter),
  },
  {
    kind: "action",
    key: "insert-chapter",
    label: isBuilt ? t("structure.ctx.insertChapterLeft", { n: chapter + 1 }) : t("structure.ctx.insertChapterBlocked"),
    disabled: !isBuilt,
    onPick: () => insertChapter(chapter),
  },
];
