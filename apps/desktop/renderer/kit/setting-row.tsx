import { Field } from "@base-ui/react/field";
import type { ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./setting-row.module.css";

interface SettingRowProps {
  /** Also the name of the control. */
  label: ReactNode;
  hint?: ReactNode;
  disabled?: boolean;
  className?: string;
  /** The control, at the end of the line. */
  children: ReactNode;
}

/** A label and its control on one line. Several of them are parted by hairlines. */
export function SettingRow({ label, hint, disabled, className, children }: SettingRowProps) {
  return (
    <Field.Root className={classNames(styles.setting, className)} disabled={disabled}>
      <div>
        <Field.Label>{label}</Field.Label>
        {hint && <Field.Description className={styles.hint}>{hint}</Field.Description>}
      </div>
      {children}
    </Field.Root>
  );
}
