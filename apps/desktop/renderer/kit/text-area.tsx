/*
 * Renders a textarea through Base UI's `Field.Control`, which ties it to the label and state of an
 * enclosing field.
 */
import { Field } from "@base-ui/react/field";
import type { ComponentProps, CSSProperties } from "react";
import { classNames } from "./class-names";
import styles from "./input.module.css";

export interface TextAreaProps extends Omit<ComponentProps<"textarea">, "defaultValue" | "value" | "style"> {
  value?: string;
  defaultValue?: string;
  onValueChange?: (value: string) => void;
  style?: CSSProperties;
}

/** Several lines of text. It grows with them; `rows` is its least height. */
export function TextArea({
  value,
  defaultValue,
  onValueChange,
  rows = 2,
  className,
  style,
  ...textarea
}: TextAreaProps) {
  // `rows` goes to the element and, as `--rows`, to the stylesheet. `style` is spread last, so a
  // caller's own `--rows` would win there.
  return (
    <Field.Control
      data-kit="input"
      value={value}
      defaultValue={defaultValue}
      onValueChange={onValueChange}
      className={classNames(styles.input, className)}
      style={{ "--rows": rows, ...style } as CSSProperties}
      render={<textarea rows={rows} {...textarea} />}
    />
  );
}
