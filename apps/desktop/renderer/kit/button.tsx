import { Button as BaseButton } from "@base-ui/react/button";
import { type ComponentProps, type CSSProperties, type MouseEvent, useRef, useState } from "react";
import styles from "./button.module.css";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";

export interface ButtonProps extends Omit<ComponentProps<typeof BaseButton>, "className" | "style" | "render"> {
  /** The step that carries the work on: one in a view. */
  primary?: boolean;
  quiet?: boolean;
  /** Destroys something; with `primary` it is the answer to the question before the loss. */
  danger?: boolean;
  /** For rows, cards and toolbars. */
  small?: boolean;
  icon?: IconName;
  /** Its work is going on: width, words and focus stay, presses do nothing. */
  busy?: boolean;
  className?: string;
  style?: CSSProperties;
}

let lastPressed: EventTarget | undefined;

/**
 * A press often takes away what it answers. The second one of a double click was not meant for the button that has moved
 * there meanwhile.
 */
function isMeant({ detail: presses, currentTarget }: MouseEvent): boolean {
  const isSecondElsewhere = presses === 2 && lastPressed !== currentTarget;
  lastPressed = currentTarget;
  return !isSecondElsewhere;
}

export function Button({
  primary,
  quiet,
  danger,
  small,
  icon,
  busy = false,
  className,
  style,
  disabled,
  onClick,
  children,
  ...rest
}: ButtonProps) {
  const element = useRef<HTMLButtonElement>(null);
  const [held, setHeld] = useState<{ busy: boolean; width?: number }>({ busy });
  if (held.busy !== busy) {
    setHeld({ busy, width: busy ? element.current?.getBoundingClientRect().width : undefined });
  }
  return (
    <BaseButton
      {...rest}
      data-kit="button"
      className={classNames(
        styles.button,
        primary && styles.primary,
        quiet && styles.quiet,
        danger && styles.danger,
        small && styles.small,
        held.width !== undefined && !icon && styles.squeezed,
        className,
      )}
      style={{ minWidth: held.width, ...style }}
      render={<button type={rest.type ?? "button"} ref={element} />}
      onClick={(event) => {
        if (isMeant(event)) return onClick?.(event);
        event.preventDefault();
        // Nor is it meant for what is around the button: a toast would go, with all that it offers.
        event.stopPropagation();
      }}
      disabled={disabled || busy}
      focusableWhenDisabled={busy || rest.focusableWhenDisabled}
      aria-busy={busy || undefined}
    >
      {busy ? <Icon name="progress_activity" turning /> : icon && <Icon name={icon} />}
      {children}
    </BaseButton>
  );
}
