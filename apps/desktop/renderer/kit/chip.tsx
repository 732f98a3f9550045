import type { ReactNode } from "react";
import styles from "./chip.module.css";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import { Tooltip } from "./tooltip";

interface ChipProps {
  icon?: IconName;
  className?: string;
  /** Its whole text, when it can be cut off. */
  title?: string;
  onRemove?: () => void;
  /** Names the thing: "删除 沈哥儿". */
  removeLabel?: string;
  /** It cannot be taken away now. */
  disabled?: boolean;
  children: ReactNode;
}

/** A value that can be taken away. */
export function Chip({ icon, className, title, onRemove, removeLabel, disabled, children }: ChipProps) {
  return (
    <span data-kit="chip" className={classNames(styles.chip, className)} title={title}>
      {icon && <Icon name={icon} small />}
      {children}
      {onRemove && (
        <Tooltip label={removeLabel} placement="top">
          <button
            type="button"
            className={styles.remove}
            aria-label={removeLabel}
            disabled={disabled}
            // The next chip has moved up by the second press of a double click.
            onClick={({ detail: presses }) => presses !== 2 && onRemove()}
          >
            <Icon name="close" />
          </button>
        </Tooltip>
      )}
    </span>
  );
}

interface FilterChipProps {
  pressed: boolean;
  onPress: () => void;
  count?: number;
  icon?: IconName;
  disabled?: boolean;
  className?: string;
  children: ReactNode;
}

/** A filter that can be pressed. */
export function FilterChip({ pressed, onPress, count, icon, disabled, className, children }: FilterChipProps) {
  return (
    <button
      type="button"
      data-kit="chip"
      aria-pressed={pressed}
      disabled={disabled}
      className={classNames(styles.chip, className)}
      onClick={onPress}
    >
      {icon && <Icon name={icon} small />}
      {children}
      {count !== undefined && <span className={styles.count}>{count}</span>}
    </button>
  );
}
