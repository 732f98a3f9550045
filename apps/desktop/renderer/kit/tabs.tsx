/*
 * Draws a tab list whose choice the caller holds, and a panel if children are given. A choice goes
 * out through `onValueChange` and shows once it comes back as `value`. The one panel takes that
 * same `value`, so it belongs to the chosen tab while the caller swaps its children.
 */
import { Tabs as BaseTabs } from "@base-ui/react/tabs";
import type { CSSProperties, ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./tabs.module.css";

export interface TabItem<Value extends string = string> {
  /**
   * Also the React key, so it must be unique within `items`.
   */
  value: Value;
  label: ReactNode;
  /**
   * Zero is drawn as well; only undefined leaves the number out.
   */
  count?: number;
  disabled?: boolean;
}

interface TabsProps<Value extends string> {
  value: Value;
  onValueChange: (value: Value) => void;
  items: readonly TabItem<Value>[];
  "aria-label"?: string;
  className?: string;
  style?: CSSProperties;
  /** The chosen place. It lies beside the list, in the same container. */
  children?: ReactNode;
  panelClassName?: string;
}

/** Places to go to. A choice between values takes `Segmented`. */
export function Tabs<Value extends string>({
  value,
  onValueChange,
  items,
  className,
  style,
  children,
  panelClassName,
  "aria-label": label,
}: TabsProps<Value>) {
  // `activateOnFocus` makes arrow keys choose each tab they reach, so `onValueChange` may run
  // several times on the way.
  return (
    <BaseTabs.Root className={styles.root} value={value} onValueChange={(next: Value) => onValueChange(next)}>
      <BaseTabs.List className={classNames(styles.tabs, className)} style={style} aria-label={label} activateOnFocus>
        {items.map((item) => (
          <BaseTabs.Tab key={item.value} value={item.value} disabled={item.disabled}>
            {item.label}
            {item.count !== undefined && <span className={styles.count}>{item.count}</span>}
          </BaseTabs.Tab>
        ))}
      </BaseTabs.List>
      {children !== undefined && (
        <BaseTabs.Panel value={value} className={panelClassName}>
          {children}
        </BaseTabs.Panel>
      )}
    </BaseTabs.Root>
  );
}
