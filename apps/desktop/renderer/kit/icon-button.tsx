import { Button as BaseButton } from "@base-ui/react/button";
import type { ButtonProps } from "./button";
import styles from "./button.module.css";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import { Tooltip } from "./tooltip";
import type { Placement } from "./tooltip-position";

export interface IconButtonProps extends Omit<ButtonProps, "quiet" | "small" | "children" | "aria-label"> {
  icon: IconName;
  /** Its name and its tooltip. */
  label: string;
  /** Says something else than the name, such as why it cannot be pressed. */
  tooltip?: string;
  /** 30 instead of 24 px. */
  large?: boolean;
  placement?: Placement;
}

/** After the first press, the next of a list has moved up: the second one of a double click would take it away, too. */
const TAKE_AWAY: ReadonlySet<IconName> = new Set(["close", "delete"]);

/** One icon that can be pressed. Quiet, unless it is the primary step. */
export function IconButton({
  icon,
  label,
  tooltip = label,
  large,
  placement = "bottom",
  primary,
  danger,
  busy = false,
  className,
  disabled,
  onClick,
  ...rest
}: IconButtonProps) {
  return (
    <Tooltip label={tooltip} placement={placement}>
      <BaseButton
        {...rest}
        data-kit="button"
        aria-label={label}
        className={classNames(
          styles.button,
          styles.square,
          primary ? styles.primary : styles.quiet,
          danger && styles.danger,
          !large && styles.small,
          className,
        )}
        onClick={(event) => {
          if (event.detail !== 2 || !TAKE_AWAY.has(icon)) onClick?.(event);
          // Nor is it meant for the tab or row around the button.
          else event.stopPropagation();
        }}
        disabled={disabled || busy}
        focusableWhenDisabled={busy || rest.focusableWhenDisabled}
        aria-busy={busy || undefined}
      >
        <Icon name={busy ? "progress_activity" : icon} turning={busy} />
      </BaseButton>
    </Tooltip>
  );
}
