import type { ReactNode } from "react";
import { Segmented } from "../../kit/segmented";

interface OptionButtonsProps<Value extends string | number | boolean> {
  /** What is chosen here: the label of the row. */
  "aria-label": string;
  options: readonly { value: Value; label: ReactNode }[];
  /** A value that equals none of the options leaves them all unmarked. */
  value: Value | undefined;
  onChoose: (value: Value) => void;
  disabled?: boolean;
}

/** A setting with a few values, all in sight. It stands at the end of a `SettingRow`. */
export function OptionButtons<Value extends string | number | boolean>({
  options,
  value,
  onChoose,
  ...rest
}: OptionButtonsProps<Value>) {
  return (
    <Segmented
      {...rest}
      value={value === undefined ? "" : String(value)}
      options={options.map((option) => ({ value: String(option.value), label: option.label }))}
      onValueChange={(chosen) => {
        const option = options.find((each) => String(each.value) === chosen);
        if (option) onChoose(option.value);
      }}
    />
  );
}
