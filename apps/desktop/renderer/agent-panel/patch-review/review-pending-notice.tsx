import { Button } from "../../kit/button";
import type { IconName } from "../../kit/icon";
import { Notice } from "../../kit/notice";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { openChapterReview } from "./open-chapter-review";
import styles from "./review-pending-notice.module.css";

const KINDS = {
  "chapter-review": {
    icon: "rate_review",
    title: "agent.reviewPendingReviewTitle",
    text: "agent.reviewPendingReviewBody",
  },
  "chapter-patch": {
    icon: "pending_actions",
    title: "agent.reviewPendingPatchTitle",
    text: "agent.reviewPendingPatchBody",
  },
} as const satisfies Record<string, { icon: IconName; title: string; text: string }>;

interface ReviewPendingNoticeProps {
  kind: keyof typeof KINDS;
  /** The conversation whose chapter run waits; without one the button only opens the page. */
  sessionId?: string;
}

/** A drafted chapter is decided on the writing page; this leads there. */
export function ReviewPendingNotice({ kind, sessionId }: ReviewPendingNoticeProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { icon, title, text } = KINDS[kind];

  function open() {
    const { chainRunBySession, setActivePage, setSelectedChainSessionId } = useAppStore.getState();
    if (kind === "chapter-review") return openChapterReview(sessionId);
    setActivePage("writing");
    if (sessionId && chainRunBySession[sessionId]) setSelectedChainSessionId(sessionId);
  }

  return (
    <Notice tone="author" icon={icon} role="status" className={styles.notice}>
      <b>{t(title)}</b>
      <span>{t(text)}</span>
      <Button small onClick={open}>
        {t("agent.reviewPendingJump")}
      </Button>
    </Notice>
  );
}
