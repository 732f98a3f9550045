/*
 * Offers a model for one application-wide setting in a select whose first entry stands for the
 * automatic choice. It stores nothing itself: the pick goes to the caller as a model reference.
 */
import type { ModelRef, RedactedModelConfig } from "@tessary/shared-contracts";
import { Select } from "../../kit/select";
import { SettingRow } from "../../kit/setting-row";
import type { Lookup } from "../../locales/translate";
import {
  buildEnabledModelOptions,
  modelOptionValue,
  readModelOption,
  staleOption,
} from "../model-settings/model-options";

interface SidecarModelPickerProps {
  keys: RedactedModelConfig["keys"];
  labelKey: string;
  autoLabelKey: string;
  hintKey: string;
  current: ModelRef | undefined;
  /**
   * Undefined puts the setting back to automatic.
   */
  onChoose: (model: ModelRef | undefined) => void;
  t: Lookup;
}

/** A model for the whole application. Without one, whichever can do the work is taken. */
export function SidecarModelPicker(props: SidecarModelPickerProps) {
  const { keys, labelKey, autoLabelKey, hintKey, current, onChoose, t } = props;
  // A stored model keeps the row visible after the last key is gone, so that it can still be
  // reset.
  if (keys.length === 0 && !current) return null;
  const groups = buildEnabledModelOptions(keys);
  const stale = staleOption(current, groups, t);
  // With keys but nothing to choose, the hint takes the place of the select. A stale entry counts
  // as a choice, since the way back to automatic must stay open.
  if (groups.length === 0 && stale.length === 0) {
    return (
      <SettingRow label={t(labelKey)} hint={t(hintKey)}>
        {null}
      </SettingRow>
    );
  }
  return (
    <SettingRow label={t(labelKey)}>
      <Select
        value={modelOptionValue(current)}
        onValueChange={(value) => onChoose(readModelOption(value))}
        options={[{ value: "", label: t(autoLabelKey) }, ...stale, ...groups]}
        style={{ width: "20rem" }}
      />
    </SettingRow>
  );
}
