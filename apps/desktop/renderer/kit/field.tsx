import { Field as BaseField } from "@base-ui/react/field";
import type { CSSProperties, ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./field.module.css";
import { Icon } from "./icon";

interface FieldProps {
  /** Also the control's name. */
  label: ReactNode;
  hint?: ReactNode;
  /** Stands in the place of the hint and marks the control. */
  error?: ReactNode;
  disabled?: boolean;
  className?: string;
  style?: CSSProperties;
  /** One control of the kit: it finds its label, hint and error by itself. */
  children: ReactNode;
}

export function Field({ label, hint, error, disabled, className, style, children }: FieldProps) {
  return (
    <BaseField.Root
      className={classNames(styles.field, className)}
      style={style}
      invalid={Boolean(error)}
      disabled={disabled}
    >
      <BaseField.Label className={styles.label}>{label}</BaseField.Label>
      {children}
      {error ? (
        <BaseField.Error match className={styles.error} role="alert">
          <Icon name="error" small />
          <span>{error}</span>
        </BaseField.Error>
      ) : (
        hint && <BaseField.Description className={styles.hint}>{hint}</BaseField.Description>
      )}
    </BaseField.Root>
  );
}
