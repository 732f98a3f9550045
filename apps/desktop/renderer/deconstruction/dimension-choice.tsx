/*
 * Draws the chips with which the author chooses dimensions for a tier, and holds no choice of its
 * own: the selection comes in as a prop and goes back through onChange. The tier decides which
 * chips are offered and which hint stands below them. An alert shows as long as the rules for jobs
 * reject the selection for this tier. For the coarse tier there is also a list, folded at first,
 * of the craft dimensions that it leaves out.
 */
import { DECON_CRAFT_DIMENSION_IDS, type DeconTier } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../kit/button";
import { FilterChip } from "../kit/chip";
import { Tooltip } from "../kit/tooltip";
import type { Lookup } from "../locales/translate";
import { deconCraftDimensionCount, deconDimensionSelectionIsValid, deconDimensionsForTier } from "./job-rules";
import styles from "./new-job-wizard.module.css";
import { deconDimensionGranularityKey, deconDimensionLabelKey } from "./pass-labels";

interface DimensionChoiceProps {
  tier: DeconTier;
  /** In the order of selection. */
  selected: string[];
  /**
   * Gets the whole new list and not the one id that changed, so the owner can store it as it is.
   */
  onChange: (selected: string[]) => void;
  t: Lookup;
}

/** What the author wants to know of the book. */
export function DimensionChoice({ tier, selected, onChange, t }: DimensionChoiceProps) {
  // Typed by tier, so a new tier does not compile until it has a hint. The three texts are made on
  // each render, though one is shown; the count in the fine one follows the selection.
  const hints: Record<DeconTier, string> = {
    coarse: t("decon.wizard.dimCoarseHint"),
    fine: t("decon.wizard.dimFineCount", { count: deconCraftDimensionCount(selected) }),
    deep: t("decon.wizard.dimDeepHint"),
  };
  // Builds a new array and leaves the prop untouched. An id that is taken out and chosen again
  // goes to the end: from [a, b], two presses on a give [b] and then [b, a].
  const toggle = (id: string) =>
    onChange(selected.includes(id) ? selected.filter((other) => other !== id) : [...selected, id]);
  return (
    <fieldset>
      <legend>{t("decon.wizard.dimensions")}</legend>
      <div className={styles.chips}>
        {deconDimensionsForTier(tier).map(({ id }) => (
          <Tooltip key={id} label={t(deconDimensionGranularityKey(id))} placement="top" multiline>
            <span>
              <FilterChip pressed={selected.includes(id)} onPress={() => toggle(id)}>
                {t(deconDimensionLabelKey(id))}
              </FilterChip>
            </span>
          </Tooltip>
        ))}
      </div>
      <p className={styles.hint}>{hints[tier]}</p>
      {tier === "coarse" && <LockedDimensions t={t} />}
      {!deconDimensionSelectionIsValid(tier, selected) && (
        <p role="alert" className={styles.invalid}>
          {t("decon.wizard.invalidDims")}
        </p>
      )}
    </fieldset>
  );
}

/** What the deeper tiers can answer. */
function LockedDimensions({ t }: { t: Lookup }) {
  // Lives as long as the coarse tier is chosen: another tier unmounts this component, and on
  // return the list is folded again.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <p className={styles.hint}>
        {t("decon.wizard.dimCoarseMore", { count: DECON_CRAFT_DIMENSION_IDS.length })}
        <Button quiet small aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          {t(isOpen ? "decon.wizard.dimPreviewHide" : "decon.wizard.dimPreviewShow")}
        </Button>
      </p>
      {isOpen && (
        <dl className={styles.locked}>
          {DECON_CRAFT_DIMENSION_IDS.map((id) => (
            <div key={id}>
              <dt>{t(deconDimensionLabelKey(id))}</dt>
              <dd>{t(deconDimensionGranularityKey(id))}</dd>
            </div>
          ))}
        </dl>
      )}
    </>
  );
}
