import { Checkbox as BaseCheckbox } from "@base-ui/react/checkbox";
import type { ReactNode } from "react";
import styles from "./checkbox.module.css";
import { classNames } from "./class-names";
import { Icon } from "./icon";

interface CheckboxProps {
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  /** Some of the things it stands for are chosen. */
  indeterminate?: boolean;
  disabled?: boolean;
  /** Without words beside it. */
  "aria-label"?: string;
  className?: string;
  /** The words beside it; pressing them counts too. */
  children?: ReactNode;
}

export function Checkbox({ onCheckedChange, indeterminate, className, children, ...rest }: CheckboxProps) {
  const box = (
    <BaseCheckbox.Root
      {...rest}
      indeterminate={indeterminate}
      onCheckedChange={(checked) => onCheckedChange(checked)}
      className={classNames(styles.checkbox, !children && className)}
    >
      <BaseCheckbox.Indicator render={<Icon name={indeterminate ? "remove" : "check"} />} />
    </BaseCheckbox.Root>
  );
  if (!children) return box;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the box is its control
    <label className={classNames(styles.labelled, className)}>
      {box}
      {children}
    </label>
  );
}
