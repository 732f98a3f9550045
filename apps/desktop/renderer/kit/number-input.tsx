import { useLayoutEffect, useRef } from "react";
import { TextInput, type TextInputProps } from "./text-input";

/** Stands for a text that is no number yet, such as "1e": a browser does not tell it. */
const UNREADABLE = "NaN";

interface NumberInputProps extends Omit<TextInputProps, "type" | "value" | "onValueChange" | "ref"> {
  value: string;
  /** Gets "NaN" while what stands in the field is no number. */
  onValueChange: (text: string) => void;
}

/** A number as it is typed. */
export function NumberInput({ value, onValueChange, ...rest }: NumberInputProps) {
  const element = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    // The browser takes the field for empty and would leave the text in it.
    if (value !== UNREADABLE && element.current?.validity.badInput) element.current.value = value;
  }, [value]);
  return (
    <TextInput
      {...rest}
      ref={element}
      type="number"
      value={value === UNREADABLE ? "" : value}
      onValueChange={(text, { event }) =>
        onValueChange((event.target as HTMLInputElement).validity.badInput ? UNREADABLE : text)
      }
    />
  );
}
