/*
 * Turns the distillation state of one material into a single badge. States that the author can
 * only wait for or read give a plain badge, while a finished or failed run gives a button with a
 * tooltip around it. The component keeps no state: a click goes back to the caller, to open the
 * cards after a finished run or to distill again after a failed one.
 */
import { craftDoneTooltipLines, type MaterialDistillBadge } from "../craft/craft-view";
import { phaseAndTime } from "../craft/distillations";
import { Badge } from "../kit/badge";
import { Tooltip } from "../kit/tooltip";
import { errorText } from "../locales/error-text";
import type { Lookup } from "../locales/translate";
import styles from "./material-row.module.css";

interface DistillBadgeProps {
  badge: MaterialDistillBadge;
  onDistill: () => void;
  onOpenCraft: () => void;
  t: Lookup;
}

/** How far a material is on its way into craft cards. */
export function DistillBadge({ badge, onDistill, onOpenCraft, t }: DistillBadgeProps) {
  // There is no default branch, so a new state needs a case of its own here.
  switch (badge.state) {
    case "idle":
      return <Badge tone="settled">{t("craft.distill.idleBadge")}</Badge>;
    case "pending":
      return <Badge tone="work">{t("craft.distill.pendingBadge")}</Badge>;
    case "running": {
      // Worked out once and used for both texts, so that the badge and its hint agree on phase and
      // time.
      const run = phaseAndTime(badge, t);
      return (
        <Badge tone="work" hint={t("craft.distill.runningTooltip", run)}>
          {t("craft.distill.runningBadge", run)}
        </Badge>
      );
    }
    case "done":
      return (
        <Tooltip label={craftDoneTooltipLines(badge, t).join("\n")} placement="top" multiline>
          <button type="button" className={styles.badgeButton} title={t("craft.distill.jump")} onClick={onOpenCraft}>
            <Badge>{t("craft.distill.doneBadge", { count: badge.cardCount })}</Badge>
          </button>
        </Tooltip>
      );
    case "failed":
      // The tooltip gives the reason of the failure, or repeats the words of the badge when no
      // error came with it.
      return (
        <Tooltip
          label={badge.error ? errorText(badge.error, t) : t("craft.distill.failedBadge")}
          placement="top"
          multiline
        >
          <button type="button" className={styles.badgeButton} onClick={onDistill}>
            <Badge tone="danger">{t("craft.distill.failedBadge")}</Badge>
          </button>
        </Tooltip>
      );
    case "material-deleted":
      return <Badge tone="settled">{t("craft.distill.deletedBadge")}</Badge>;
  }
}
