/*
 * Shows the participation gear as radio buttons and, below them, the choices that belong to the
 * gear in force: the ask categories for "balanced", one checkbox for "hands_off". The component
 * keeps no state of its own. Values come from the app store and changes go back through
 * `setAgentParticipationGear`, so a control moves only when the store does.
 */
import { useId } from "react";
import { Checkbox } from "../../kit/checkbox";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { ASK_CATEGORY_OPTIONS, GEAR_OPTIONS, withCategory } from "./gear-options";
import styles from "./gear-settings.module.css";

/** How much the author takes part, with what only one gear or another asks. A run keeps what it began with. */
export function GearSettings() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const gear = useAppStore((state) => state.agentParticipationGear);
  const categories = useAppStore((state) => state.agentBalancedAskCategories);
  const trustAdjudication = useAppStore((state) => state.agentTrustAdjudication);
  // Disables radios and checkboxes alike for as long as the active session runs.
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  // Radio buttons exclude each other by their common name; an id of this instance keeps the group
  // apart from others on the page.
  const group = useId();
  const { setAgentParticipationGear } = useAppStore.getState();

  return (
    <>
      <p>{t("agent.gearSettingsHint")}</p>
      <div className={styles.gears} role="radiogroup" aria-label={t("agent.gearTitle")}>
        {GEAR_OPTIONS.map(({ value, key }) => (
          <label key={value}>
            <input
              type="radio"
              name={group}
              checked={gear === value}
              disabled={isRunning}
              onChange={() => setAgentParticipationGear(value)}
            />
            {t(key)}
          </label>
        ))}
      </div>
      {gear === "balanced" && (
        <fieldset className={styles.choices}>
          <legend>{t("agent.gearAskCategories")}</legend>
          {ASK_CATEGORY_OPTIONS.map(({ value, key }) => (
            <Checkbox
              key={value}
              checked={categories.includes(value)}
              disabled={isRunning}
              onCheckedChange={(isTicked) => {
                // With only "direction_turn" ticked, ticking "information_gap" gives both, in the
                // table's order. Unticking the last one gives undefined: the store is not called,
                // and the box stays ticked because `checked` comes from there.
                const balancedAskCategories = withCategory(categories, value, isTicked);
                if (balancedAskCategories) setAgentParticipationGear(gear, { balancedAskCategories });
              }}
            >
              {t(key)}
            </Checkbox>
          ))}
        </fieldset>
      )}
      {gear === "hands_off" && (
        <div className={styles.choices}>
          <Checkbox
            checked={trustAdjudication}
            disabled={isRunning}
            onCheckedChange={(trust) => setAgentParticipationGear("hands_off", { trustAdjudication: trust })}
          >
            {t("agent.gearTrustAdjudication")}
          </Checkbox>
          <p>{t("agent.gearTrustAdjudicationHint")}</p>
        </div>
      )}
    </>
  );
}
