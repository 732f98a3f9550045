import { Toggle } from "@base-ui/react/toggle";
import { ToggleGroup } from "@base-ui/react/toggle-group";
import type { ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./segmented.module.css";

export interface SegmentedOption<Value extends string = string> {
  value: Value;
  label: ReactNode;
  disabled?: boolean;
}

interface SegmentedProps<Value extends string> {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly SegmentedOption<Value>[];
  /** What is chosen here. */
  "aria-label": string;
  small?: boolean;
  /** Read out as a question with answers, not as buttons that are pressed. */
  isQuestion?: boolean;
  disabled?: boolean;
  className?: string;
}

/** One value out of a few, all in sight. */
export function Segmented<Value extends string>({
  value,
  onValueChange,
  options,
  small,
  isQuestion,
  className,
  ...rest
}: SegmentedProps<Value>) {
  return (
    <ToggleGroup
      {...rest}
      {...(isQuestion && { role: "radiogroup" })}
      value={[value]}
      // A second press on the chosen one would clear the group.
      onValueChange={([next]) => next !== undefined && onValueChange(next)}
      className={classNames(styles.segmented, small && styles.small, className)}
    >
      {options.map((option) => (
        <Toggle
          key={option.value}
          value={option.value}
          disabled={option.disabled}
          {...(isQuestion && { role: "radio", "aria-checked": option.value === value, "aria-pressed": undefined })}
        >
          {option.label}
        </Toggle>
      ))}
    </ToggleGroup>
  );
}
