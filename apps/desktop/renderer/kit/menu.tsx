import { Menu as BaseMenu } from "@base-ui/react/menu";
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { Icon } from "./icon";
import styles from "./menu.module.css";
import { MenuEntry, type MenuEntryProps, MenuSheet } from "./menu-look";

interface MenuProps {
  /** The button that opens it: `Button` or `IconButton`. */
  trigger: ReactElement;
  align?: ComponentProps<typeof BaseMenu.Positioner>["align"];
  side?: ComponentProps<typeof BaseMenu.Positioner>["side"];
  /** Its name, when the trigger's does not fit. */
  "aria-label"?: string;
  /** `MenuItem`, `MenuChoice`, `MenuHeading` and `MenuLine`. */
  children: ReactNode;
}

export function Menu({ trigger, align = "start", side = "bottom", "aria-label": label, children }: MenuProps) {
  return (
    <BaseMenu.Root modal={false}>
      <BaseMenu.Trigger render={trigger} />
      <BaseMenu.Portal>
        <BaseMenu.Positioner className={styles.layer} align={align} side={side} sideOffset={4}>
          <BaseMenu.Popup render={<MenuSheet />} {...(label && { "aria-label": label, "aria-labelledby": undefined })}>
            {children}
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}

interface MenuItemProps extends Pick<MenuEntryProps, "icon" | "shortcut" | "danger"> {
  onSelect: () => void;
  disabled?: boolean;
  children: ReactNode;
}

/** Something that can be done. The menu closes and does it. */
export function MenuItem({ onSelect, disabled, children, ...look }: MenuItemProps) {
  return (
    <BaseMenu.Item nativeButton disabled={disabled} onClick={onSelect} render={<MenuEntry {...look} />}>
      {children}
    </BaseMenu.Item>
  );
}

interface MenuChoiceProps {
  chosen: boolean;
  onSelect: () => void;
  disabled?: boolean;
  children: ReactNode;
}

/** One of several values, or something that is on or off. */
export function MenuChoice({ chosen, onSelect, disabled, children }: MenuChoiceProps) {
  return (
    <BaseMenu.CheckboxItem
      checked={chosen}
      onCheckedChange={onSelect}
      disabled={disabled}
      closeOnClick
      className={styles.item}
    >
      <Icon name={chosen ? "check" : undefined} />
      <span className={styles.text}>{children}</span>
    </BaseMenu.CheckboxItem>
  );
}
