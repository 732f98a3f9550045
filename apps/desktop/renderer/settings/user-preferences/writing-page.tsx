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
  const autoSaveEnabled = useAppStore((state) => state.autoSaveEnabled);
  const autoSaveInterval = useAppStore((state) => state.autoSaveInterval);
  const paragraphIndent = useAppStore((state) => state.paragraphIndent);
  const showWordCount = useAppStore((state) => state.showWordCount);
  const spellCheck = useAppStore((state) => state.spellCheck);
  const settings = useAppStore.getState();
  const tickBox = (label: string, hint: string, checked: boolean, onCheckedChange: (checked: boolean) => void) => (
    <SettingRow label={t(label)} hint={t(hint)}>
      <Checkbox checked={checked} onCheckedChange={onCheckedChange} />
    </SettingRow>
  );
  return (
    <>
      <SettingsHeader title={t("settings.writing")} />
      <SettingsHeader minor title={t("settings.autoSave")} />
      {tickBox("settings.autoSaveEnabled", "settings.autoSaveEnabledHint", autoSaveEnabled, (isOn) => {
        settings.setAutoSaveEnabled(isOn);
        settings.persistPreferences();
      })}
      <SettingRow label={t("settings.autoSaveInterval")} hint={t("settings.autoSaveIntervalHint")}>
        <OptionButtons
          aria-label={t("settings.autoSaveInterval")}
          options={INTERVAL_OPTIONS.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))}
          value={autoSaveInterval}
          onChoose={settings.setAutoSaveInterval}
          disabled={!autoSaveEnabled}
        />
      </SettingRow>

      <SettingsHeader minor title={t("settings.editor")} />
      {tickBox(
        "settings.paragraphIndent",
        "settings.paragraphIndentHint",
        paragraphIndent,
        settings.setParagraphIndent,
      )}
      {tickBox("settings.showWordCount", "settings.showWordCountHint", showWordCount, settings.setShowWordCount)}
      {tickBox("settings.spellCheck", "settings.spellCheckHint", spellCheck, settings.setSpellCheck)}
      <SettingRow label={t("settings.wordCountGoal")} hint={t("settings.wordCountGoalHint")}>
        <GoalField />
      </SettingRow>
    </>
  );
}

/** Shows what is typed, also while it is no goal yet; stored is the number that it stands for. */
function GoalField() {
  const goal = useAppStore((state) => state.wordCountGoal);
  const [typed, setTyped] = useState<string>();
  return (
    <NumberInput
      min={0}
      className={styles.goal}
      value={typed ?? String(goal)}
      onValueChange={(text) => {
        setTyped(text);
        useAppStore.getState().setWordCountGoal(Math.max(0, Number(text) || 0));
      }}
      onBlur={() => setTyped(undefined)}
    />
  );
}
