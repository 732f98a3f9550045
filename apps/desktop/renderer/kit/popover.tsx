import { Popover as BasePopover } from "@base-ui/react/popover";
import type { ComponentProps, CSSProperties, ReactElement, ReactNode } from "react";
import { classNames } from "./class-names";
import { IconButton } from "./icon-button";
import styles from "./popover.module.css";

type PositionerProps = ComponentProps<typeof BasePopover.Positioner>;

interface PopoverProps {
  /** The button that opens it. Without one, `open` and `anchor` say when and where. */
  trigger?: ReactElement;
  anchor?: PositionerProps["anchor"];
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  title?: ReactNode;
  /** `IconButton`s behind the title. */
  actions?: ReactNode;
  /** Draws a closing button with this name. */
  closeLabel?: string;
  /** Its name, when it has no title. */
  "aria-label"?: string;
  side?: PositionerProps["side"];
  align?: PositionerProps["align"];
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

/** Something to read or fill in beside what it belongs to. The page stays usable. */
export function Popover({
  trigger,
  anchor,
  open,
  onOpenChange,
  title,
  actions,
  closeLabel,
  side = "bottom",
  align = "start",
  className,
  style,
  children,
  "aria-label": label,
}: PopoverProps) {
  return (
    <BasePopover.Root open={open} onOpenChange={(next) => onOpenChange?.(next)}>
      {trigger && <BasePopover.Trigger render={trigger} />}
      <BasePopover.Portal>
        <BasePopover.Positioner className={styles.layer} anchor={anchor} side={side} align={align} sideOffset={6}>
          <BasePopover.Popup className={classNames(styles.popover, className)} style={style} aria-label={label}>
            {(title || actions || closeLabel) && (
              <header>
                <BasePopover.Title className={styles.title}>{title}</BasePopover.Title>
                {actions}
                {closeLabel && <BasePopover.Close render={<IconButton icon="close" label={closeLabel} />} />}
              </header>
            )}
            <div className={styles.body}>{children}</div>
          </BasePopover.Popup>
        </BasePopover.Positioner>
      </BasePopover.Portal>
    </BasePopover.Root>
  );
}
