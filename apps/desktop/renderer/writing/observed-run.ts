import { CHAPTER_HEADING_NUM_RE, isFilledText, parseChapterHeadingNumber } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";
import type { AppState } from "../store/app-store";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { normalizeProjectPathForCompare } from "../store/project/project-paths";

interface ObservedInput
  extends Pick<AppState, "selectedChainSessionId" | "chainRunBySession" | "chainRunAnchorByProject"> {
  projectPath: string | undefined;
}

/** The conversation whose chapter run the page follows: the chosen one, else the one that spoke last in the project. */
export function resolveObservedChainSession({
  selectedChainSessionId,
  chainRunBySession,
  chainRunAnchorByProject,
  projectPath,
}: ObservedInput): string | null {
  const withRun = (sessionId: string | null | undefined) =>
    sessionId && chainRunBySession[sessionId] ? sessionId : null;
  const anchor = projectPath && chainRunAnchorByProject[normalizeProjectPathForCompare(projectPath)];
  return withRun(selectedChainSessionId) ?? withRun(anchor);
}

type RunState = Pick<AppState, "chainRunBySession" | "pausedReviewBySession">;

/** The chapter that a run writes. Nothing while the story does not have it yet. */
export function chapterOfRun(
  { chainRunBySession, pausedReviewBySession, novelChapters }: RunState & Pick<AppState, "novelChapters">,
  sessionId: string,
): ChapterRecord | undefined {
  const { chapterId: written, episodeId } = chainRunBySession[sessionId] ?? {};
  const chapterId = pausedReviewBySession[sessionId]?.chapterId ?? written;
  const known = chapterId === undefined ? undefined : novelChapters.find(({ id }) => id === chapterId);
  // Its file may have another name by now, and with it the chapter another id.
  return known ?? (episodeId ? novelChapters.find((chapter) => chapter.episodeId === episodeId) : undefined);
}

/** The only name of a chapter that the story does not have yet. */
export const draftTitleOfRun = (
  { chainRunBySession, pausedReviewBySession }: RunState,
  sessionId: string,
): string | undefined => pausedReviewBySession[sessionId]?.draftTitle ?? chainRunBySession[sessionId]?.draftTitle;

/** From 1; nothing for a chapter without a place. */
export const chapterNumber = ({ sortOrder }: ChapterRecord): number | null =>
  Number.isFinite(sortOrder) ? sortOrder + 1 : null;

export const chapterLabel = ({ id, title }: Pick<ChapterRecord, "id" | "title">, t: Lookup): string =>
  isFilledText(title) ? title : t("novelChapter.unnamed", { id });

export const chapterTitle = (chapter: ChapterRecord, t: Lookup): string =>
  t("writing.run.chapter", { n: chapterNumber(chapter) ?? chapter.id, title: titleBesideNumber(chapter, t) });

/** Without the number that it begins with, if that is the one beside it and something is left. */
export function titleBesideNumber(chapter: ChapterRecord, t: Lookup): string {
  const title = chapterLabel(chapter, t);
  const [opening = "", raw = ""] = CHAPTER_HEADING_NUM_RE.exec(title) ?? [];
  const rest = title.slice(opening.length).replace(/^[】\]\s：:、.．·—-]+/, "");
  return rest && parseChapterHeadingNumber(raw) === chapterNumber(chapter) ? rest : title;
}

/** In characters. A chapter that is only planned has a heading and its place in the book, and both count. */
const LONGEST_MARK = 100;

/** Whether a draft would replace words that the chapter has now. */
export const isWritten = (chapter: ChapterRecord | undefined): boolean =>
  (chapter?.sections[0]?.wordCount ?? 0) > LONGEST_MARK;
