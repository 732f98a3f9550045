/*
 * Joins a labelled setting row, a slider and a readout of its value, leaving the value itself to
 * the parent.
 */
import type { ReactNode } from "react";
import { SettingRow } from "../../kit/setting-row";
import { Slider } from "../../kit/slider";
import styles from "./user-preferences.module.css";

interface SliderRowProps {
  label: string;
  hint?: ReactNode;
  value: number;
  min: number;
  max: number;
  /** Stands behind the number. */
  unit: string;
  onChange: (value: number) => void;
}

/**
 * What is not named here, now value, min and max, goes straight to the Slider.
 */
export function SliderRow({ label, hint, unit, onChange, ...range }: SliderRowProps) {
  // One text for both slider and readout, such as "35%", so they cannot differ.
  const valueText = `${range.value}${unit}`;
  return (
    <SettingRow label={label} hint={hint}>
      <span className={styles.slider}>
        <Slider {...range} aria-label={label} valueText={valueText} onValueChange={onChange} />
        <output>{valueText}</output>
      </span>
    </SettingRow>
  );
}
