/*
 * Shows stored texts as chips that can be removed, next to an input whose draft lives in local
 * state. Adding and removing are only reported upwards, and the chips change when a new `value`
 * comes down.
 */
import { textsIn } from "@tessary/shared-contracts";
import { useState } from "react";
import { Chip } from "../../kit/chip";
import { ChipBox } from "../../kit/chip-box";
import type { Lookup } from "../../locales/translate";
import { onEnter } from "../../shell/keys";

interface ChipsControlProps {
  label: string;
  /** As stored, of whatever kind. */
  value: unknown;
  onAdd: (item: string) => void;
  onRemove: (item: string) => void;
  disabled: boolean;
  t: Lookup;
}

/** Several texts in one field. Enter adds one, and so does leaving the field. */
export function FormChipsControl({ label, value, onAdd, onRemove, disabled, t }: ChipsControlProps) {
  const [typed, setTyped] = useState("");
  const add = () => {
    // Enter empties the draft, so leaving the field afterwards finds nothing and does not add the
    // item twice.
    if (typed.trim() === "") return;
    onAdd(typed);
    setTyped("");
  };
  // The text is both the React key and what `onRemove` gets, so equal texts must share a chip: a,
  // b, a gives two chips.
  return (
    <ChipBox>
      {[...new Set(textsIn(value))].map((item) => (
        <Chip
          key={item}
          onRemove={() => onRemove(item)}
          removeLabel={t("settingPage.chipRemoveAria", { item })}
          disabled={disabled}
        >
          {item}
        </Chip>
      ))}
      <input
        aria-label={label}
        placeholder={disabled ? undefined : t("settingPage.addChip")}
        value={typed}
        disabled={disabled}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={onEnter(add)}
        onBlur={add}
      />
    </ChipBox>
  );
}
