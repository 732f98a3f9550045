import { Switch as BaseSwitch } from "@base-ui/react/switch";
import { classNames } from "./class-names";
import styles from "./switch.module.css";

interface SwitchProps {
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  disabled?: boolean;
  /** Outside a `Field`, a `SettingRow` and a `label`. */
  "aria-label"?: string;
  className?: string;
}

/** A setting that works at once. What is only noted down takes a `Checkbox`. */
export function Switch({ onCheckedChange, className, ...rest }: SwitchProps) {
  return (
    <BaseSwitch.Root
      {...rest}
      onCheckedChange={(checked) => onCheckedChange(checked)}
      className={classNames(styles.switch, className)}
    />
  );
}
