/*
 * Renders one card of a craft list as a pressable row with its badges, chips, tags and time of
 * last change. What the author does goes back through `onOpen` and `onToggleTag`; the row itself
 * keeps no state and reads only the locale from the store.
 */
import type { CraftCardSummary, CraftTerm } from "@tessary/shared-contracts";
import { memo } from "react";
import { Badge } from "../kit/badge";
import { PressableRow } from "../kit/pressable-row";
import { useI18n } from "../locales/use-i18n";
import { formatMoment } from "../shell/format-moment";
import { useAppStore } from "../store/use-app-store";
import styles from "./card-row.module.css";
import { CategoryChip, ConfidenceChip, DisputeBadge, StatusBadge, TermChip } from "./craft-chips";
import { termDisplay } from "./craft-view";

interface CraftCardRowProps {
  card: CraftCardSummary;
  /**
   * Needed only for a card without a `termName`; the name is then looked up by `termId`, and the
   * id itself is shown if no term matches.
   */
  terms: readonly CraftTerm[];
  /**
   * Tags are compared whole and by case: with "Plot" in the filter, a "plot" button is not
   * pressed.
   */
  tagFilter: readonly string[];
  onOpen: (cardId: string) => void;
  onToggleTag: (tag: string) => void;
}

/**
 * Leaves out the year. Held outside the component so that every render passes the same object.
 */
const UPDATED_AT = { month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" } as const;

/**
 * `memo` compares the props one by one, so a caller must keep `terms`, `tagFilter` and both
 * callbacks the same between renders, or the rows of a long list render again for nothing.
 */
export const CraftCardRow = memo(({ card, terms, tagFilter, onOpen, onToggleTag }: CraftCardRowProps) => {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  return (
    <PressableRow
      className={styles.row}
      name={card.title}
      title={card.title}
      text={card.condensed}
      onOpen={() => onOpen(card.cardId)}
    >
      <span className={styles.badges}>
        <StatusBadge status={card.status} t={t} />
        {card.staleTeachingCount > 0 && (
          <Badge tone="warning" hint={t("craft.badge.staleHint", { count: card.staleTeachingCount })}>
            {t("craft.badge.stale")}
          </Badge>
        )}
        {card.dispute && <DisputeBadge t={t} />}
      </span>
      <span className={styles.chips}>
        <ConfidenceChip confidence={card.confidence} t={t} />
        <CategoryChip category={card.category} t={t} />
        <TermChip name={card.termName ?? termDisplay(card.termId, terms)} />
      </span>
      <span className={styles.count}>{t("craft.card.teachingCount", { count: card.teachingCount })}</span>
      <span className={styles.tags}>
        {card.tags.map((tag) => (
          <button
            key={tag}
            type="button"
            title={t("craft.tagFilterHint")}
            aria-pressed={tagFilter.includes(tag)}
            onClick={() => onToggleTag(tag)}
          >
            #{tag}
          </button>
        ))}
      </span>
      <time className={styles.time} dateTime={card.updatedAt}>
        {formatMoment(card.updatedAt, locale, UPDATED_AT)}
      </time>
    </PressableRow>
  );
});
// The arrow function given to `memo` has no name of its own for React's developer tools to show.
CraftCardRow.displayName = "CraftCardRow";
