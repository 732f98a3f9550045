/*
 * Sets up automatic saving and the editor's writing aids. Switches go through PreferenceBox, which
 * reads and writes a store key by its name; the interval uses option buttons, and the word goal
 * has a field with a draft of its own. Everything else on the page is drawn straight from the
 * store.
 */
import { useState } from "react";
import { Checkbox } from "../../kit/checkbox";
import { NumberInput } from "../../kit/number-input";
import { SettingRow } from "../../kit/setting-row";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { OptionButtons } from "../controls/option-buttons";
import { SettingsHeader } from "../controls/settings-header";
import styles from "./user-preferences.module.css";

/** In milliseconds. */
const INTERVAL_OPTIONS = [
  { value: 1000, labelKey: "settings.interval1s" },
  { value: 1500, labelKey: "settings.interval1_5s" },
  { value: 3000, labelKey: "settings.interval3s" },
  { value: 5000, labelKey: "settings.interval5s" },
  { value: 10000, labelKey: "settings.interval10s" },
];

export function WritingSettingsPage({ t }: { t: Lookup }) {
  // The same key that the first PreferenceBox changes. Reading it here as well makes the interval
  // buttons turn off and on with that box, while the chosen interval stays stored.
  const autoSaveEnabled = useAppStore((state) => state.autoSaveEnabled);
  const autoSaveInterval = useAppStore((state) => state.autoSaveInterval);
  const { setPreferences } = useAppStore.getState();
  return (
    <>
      <SettingsHeader title={t("settings.writing")} />
      <SettingsHeader minor title={t("settings.autoSave")} />
      <PreferenceBox
        name="autoSaveEnabled"
        label={t("settings.autoSaveEnabled")}
        hint={t("settings.autoSaveEnabledHint")}
      />
      <SettingRow label={t("settings.autoSaveInterval")} hint={t("settings.autoSaveIntervalHint")}>
        <OptionButtons
          aria-label={t("settings.autoSaveInterval")}
          options={INTERVAL_OPTIONS.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))}
          value={autoSaveInterval}
          onChoose={(autoSaveInterval) => setPreferences({ autoSaveInterval })}
          disabled={!autoSaveEnabled}
        />
      </SettingRow>

      <SettingsHeader minor title={t("settings.editor")} />
      <PreferenceBox
        name="paragraphIndent"
        label={t("settings.paragraphIndent")}
        hint={t("settings.paragraphIndentHint")}
      />
      <PreferenceBox name="showWordCount" label={t("settings.showWordCount")} hint={t("settings.showWordCountHint")} />
      <PreferenceBox name="spellCheck" label={t("settings.spellCheck")} hint={t("settings.spellCheckHint")} />
      <SettingRow label={t("settings.wordCountGoal")} hint={t("settings.wordCountGoalHint")}>
        <GoalField />
      </SettingRow>
    </>
  );
}

interface PreferenceBoxProps {
  /**
   * Limited to keys that hold booleans, because the value goes to the checkbox and the checkbox's
   * answer goes back under the same key. Another switch needs its name added here.
   */
  name: "autoSaveEnabled" | "paragraphIndent" | "showWordCount" | "spellCheck";
  label: string;
  hint: string;
}

function PreferenceBox({ name, label, hint }: PreferenceBoxProps) {
  // Subscribes to the one named key, so a box redraws for its own preference and not for the
  // others.
  const isOn = useAppStore((state) => state[name]);
  return (
    <SettingRow label={label} hint={hint}>
      <Checkbox
        checked={isOn}
        onCheckedChange={(checked) => useAppStore.getState().setPreferences({ [name]: checked })}
      />
    </SettingRow>
  );
}

/** Shows what is typed, also while it is no goal yet; stored is the number that it stands for. */
function GoalField() {
  const goal = useAppStore((state) => state.wordCountGoal);
  // Undefined while nobody is typing, and the field then shows the stored goal. An empty text is a
  // draft too, which is why it is told apart with ?? and not ||: clearing the field leaves it
  // empty, though 0 is stored.
  const [typed, setTyped] = useState<string>();
  // Each keystroke is stored at once, not on blur. "12" gives 12, while "", "abc" and "-5" all
  // give 0. Blur only drops the draft, so "007" turns into "7" when the field is left.
  return (
    <NumberInput
      min={0}
      className={styles.goal}
      value={typed ?? String(goal)}
      onValueChange={(text) => {
        setTyped(text);
        useAppStore.getState().setPreferences({ wordCountGoal: Math.max(0, Number(text) || 0) });
      }}
      onBlur={() => setTyped(undefined)}
    />
  );
}
