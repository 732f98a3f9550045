/*
 * Renders two badges for a card row: its tier, with a small default mark when the tier is not
 * explicit, and its status, in the warning tone for a draft and in the plain one otherwise.
 */
import { Badge } from "../kit/badge";
import type { Lookup } from "../locales/translate";
import { statusLabelFor, tierLabelFor } from "./card-labels";
import { type CardRow, cardStatus, cardTier } from "./card-rows";
import styles from "./setting-page.module.css";

/** How much the card counts in writing prompts, and how settled it is. */
export function CardBadges({ row, t }: { row: CardRow; t: Lookup }) {
  const { tier, isExplicit } = cardTier(row);
  const status = cardStatus(row);
  return (
    <span className={styles.badges}>
      <Badge>
        {tierLabelFor(tier, t)}
        {!isExplicit && <small>{t("settingPage.tier.defaultBadge")}</small>}
      </Badge>
      <Badge tone={status === "draft" ? "warning" : "plain"}>{statusLabelFor(status, t)}</Badge>
    </span>
  );
}
