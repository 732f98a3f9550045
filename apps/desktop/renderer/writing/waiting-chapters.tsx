/*
 * Shows the chapter drafts that conversations offer, each with its name, length and foldable text.
 * For each session id the pending patch is read from the store, its chapter_candidate entries
 * become drafts, and one PatchReviewPanel below them serves the whole session. Patch data is
 * loosely typed, so it is read through recordOf and isFilledText, and an entry without text draws
 * nothing.
 */
import { type FieldPatchEntry, isFilledText, recordOf } from "@tessary/shared-contracts";
import { PatchReviewPanel } from "../agent-panel/patch-review/patch-review-panel";
import { Badge } from "../kit/badge";
import { Fold, useFold } from "../kit/fold";
import type { Lookup } from "../locales/translate";
import { formatCount } from "../shell/format-count";
import { useAppStore } from "../store/use-app-store";
import { Manuscript } from "./manuscript";
import { chapterTitle, isWritten } from "./observed-run";
import { countChars } from "./timeline/run-times";
import styles from "./waiting-chapters.module.css";

interface WaitingChaptersProps {
  sessionIds: readonly string[];
  /** Shows their text at once. */
  areOpen?: boolean;
  t: Lookup;
}

/** Written chapters, to be read and then taken or left. */
export const WaitingChapters = ({ sessionIds, areOpen = false, t }: WaitingChaptersProps) =>
  sessionIds.map((sessionId) => <Offer key={sessionId} sessionId={sessionId} isOpen={areOpen} t={t} />);

function Offer({ sessionId, isOpen, t }: { sessionId: string; isOpen: boolean; t: Lookup }) {
  // Selects the stored array as it is; filtering inside the selector would hand back a new array
  // on each call. It is undefined when the session has no pending patch.
  const patches = useAppStore((state) => state.pendingPatchBySession[sessionId]?.patch.patches);
  return (
    <div className={styles.offer}>
      {patches
        ?.filter(({ field }) => field === "chapter_candidate")
        .map(({ data }, at) => (
          <WaitingChapter key={String(recordOf(data)?.chapterId ?? at)} data={data} isOpen={isOpen} t={t} />
        ))}
      <PatchReviewPanel sessionId={sessionId} />
    </div>
  );
}

interface WaitingChapterProps {
  data: FieldPatchEntry["data"];
  isOpen: boolean;
  t: Lookup;
}

function WaitingChapter({ data, isOpen, t }: WaitingChapterProps) {
  const { chapterId, candidate } = recordOf(data) ?? {};
  const { title, content } = recordOf(candidate) ?? {};
  // Undefined while the story has no chapter with this id; the name below then comes from the
  // draft alone.
  const chapter = useAppStore((state) => state.novelChapters.find(({ id }) => id === chapterId));
  const fold = useFold(isOpen);
  // Stands after the hooks, which must run in the same order on each render.
  if (!isFilledText(content)) return null;
  const draftTitle = isFilledText(title) ? title : "";
  // The draft's title goes before the stored one: a stored "灯" with a draft "灯油" is named by "灯油".
  const name = chapter
    ? chapterTitle({ ...chapter, title: draftTitle || chapter.title }, t)
    : draftTitle || t("writing.run.fallbackTitle");
  return (
    <section aria-label={name}>
      <Fold {...fold} className={styles.name}>
        <Badge tone="author">{t("writing.chip.badge")}</Badge>
        <b>{name}</b>
        {t("chain.prose.words", { n: formatCount(countChars(content)) })}
      </Fold>
      {isWritten(chapter) && <p>{t("writing.review.final.replaces")}</p>}
      {fold.open && <Manuscript text={content} />}
    </section>
  );
}
