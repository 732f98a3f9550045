/*
 * Draws one card for each tier in the shared list and marks the chosen one as pressed. The choice
 * is held by the parent: a click just reports the tier, and the mark moves when the new value
 * comes back as a prop.
 */
import { DECON_TIERS, type DeconTier } from "@tessary/shared-contracts";
import { Card } from "../kit/card";
import type { Lookup } from "../locales/translate";
import styles from "./new-job-wizard.module.css";
import { deconTierLabelKey } from "./pass-labels";

interface TierChoiceProps {
  tier: DeconTier;
  /**
   * Called on a click on the pressed card too, with the same tier.
   */
  onChoose: (tier: DeconTier) => void;
  t: Lookup;
}

/** How deep the job goes. */
export const TierChoice = ({ tier, onChoose, t }: TierChoiceProps) => (
  <fieldset>
    <legend>{t("decon.wizard.tier")}</legend>
    <div className={styles.tiers}>
      {DECON_TIERS.map((each) => (
        <Card
          key={each}
          as="button"
          title={t(deconTierLabelKey(each))}
          text={t(`decon.tier.${each}Hint`)}
          aria-pressed={each === tier}
          onClick={() => onChoose(each)}
        />
      ))}
    </div>
  </fieldset>
);
