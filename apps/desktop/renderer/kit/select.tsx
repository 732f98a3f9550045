/*
 * Wraps the select of Base UI in the looks of the kit's inputs and menus. The caller owns the
 * value: `Select` finds its label among the options, draws the trigger and the list, and reports a
 * new choice through `onValueChange`. Plain options and groups may be mixed, and both end in
 * `Option`, which draws one line of the list.
 */
import { Select as BaseSelect } from "@base-ui/react/select";
import type { CSSProperties, ReactNode } from "react";
import { classNames } from "./class-names";
import { Icon } from "./icon";
import input from "./input.module.css";
import menu from "./menu.module.css";

/**
 * Values serve as React keys too, so they must differ among the options of one group and among
 * those standing alone.
 */
export interface SelectOption<Value extends string = string> {
  value: Value;
  label: ReactNode;
  /** A few faint words behind the label. */
  note?: ReactNode;
  disabled?: boolean;
}

/**
 * Told from a plain option by its `options` property, so an option must never carry a property of
 * that name.
 */
export interface SelectGroup<Value extends string = string> {
  heading: ReactNode;
  options: readonly SelectOption<Value>[];
}

interface SelectProps<Value extends string> {
  /**
   * Null means that nothing is chosen yet, and lets the placeholder show.
   */
  value: Value | null;
  onValueChange: (value: Value) => void;
  /** Groups have headings; options may stand beside them. */
  options: readonly (SelectOption<Value> | SelectGroup<Value>)[];
  /** While nothing is chosen. */
  placeholder?: string;
  disabled?: boolean;
  /** What was chosen is still being done. */
  busy?: boolean;
  /** As small and unframed as a quiet button, for toolbars. */
  quiet?: boolean;
  /** Outside a `Field`. */
  "aria-label"?: string;
  className?: string;
  style?: CSSProperties;
}

/** One value out of a list that opens. For a few short ones, all in sight, take `Segmented`. */
export function Select<Value extends string>({
  value,
  onValueChange,
  options,
  placeholder,
  disabled,
  busy = false,
  quiet,
  className,
  style,
  "aria-label": label,
}: SelectProps<Value>) {
  // Runs parallel to `options`: a plain option followed by a group gives undefined, then the
  // group. Positions must stay equal, since the list looks up `groups[at]`.
  const groups = options.map((entry) => ("options" in entry ? entry : undefined));
  // Lays groups and single options in one row and takes the first match. If the value is not among
  // them, `chosen` is undefined and the trigger shows the bare value.
  const chosen = options
    .flatMap((entry) => ("options" in entry ? entry.options : entry))
    .find((o) => o.value === value);
  // Null from the base select is not passed on, so callers get real values alone. While busy it is
  // read-only and not disabled: the value cannot be changed, but the trigger does not count as
  // switched off.
  return (
    <BaseSelect.Root
      value={value}
      onValueChange={(next) => next !== null && onValueChange(next as Value)}
      disabled={disabled}
      readOnly={busy}
      modal={false}
    >
      <BaseSelect.Trigger
        data-kit="input"
        className={classNames(input.input, input.select, quiet && input.quiet, className)}
        style={style}
        aria-label={label}
        aria-busy={busy || undefined}
      >
        <BaseSelect.Value className={input.chosen}>{() => chosen?.label ?? value ?? placeholder}</BaseSelect.Value>
        {busy ? <Icon name="progress_activity" turning /> : <Icon name="expand_more" />}
      </BaseSelect.Trigger>
      <BaseSelect.Portal>
        <BaseSelect.Positioner className={menu.layer} alignItemWithTrigger={false} sideOffset={4} align="start">
          <BaseSelect.Popup className={classNames(menu.menu, menu.asWide)}>
            {options.map((entry, at) => {
              const group = groups[at];
              // The casts are needed because a test on `group` tells the compiler nothing about
              // `entry`, though both come from the same position.
              if (!group) return <Option key={(entry as SelectOption).value} option={entry as SelectOption} />;
              return (
                // biome-ignore lint/suspicious/noArrayIndexKey: headings are no keys, and groups keep their places
                <BaseSelect.Group key={at} className={menu.group}>
                  <BaseSelect.GroupLabel className={menu.heading}>{group.heading}</BaseSelect.GroupLabel>
                  {group.options.map((option) => (
                    <Option key={option.value} option={option} />
                  ))}
                </BaseSelect.Group>
              );
            })}
          </BaseSelect.Popup>
        </BaseSelect.Positioner>
      </BaseSelect.Portal>
    </BaseSelect.Root>
  );
}

/**
 * Takes the value as a plain string, which is why `Select` casts it back to `Value`. The check
 * appears on the chosen item alone, as the base indicator sees to that.
 */
function Option({ option }: { option: SelectOption }) {
  return (
    <BaseSelect.Item value={option.value} disabled={option.disabled} className={menu.item}>
      <BaseSelect.ItemText className={menu.text}>{option.label}</BaseSelect.ItemText>
      {option.note && <span className={menu.shortcut}>{option.note}</span>}
      <BaseSelect.ItemIndicator className={menu.check}>
        <Icon name="check" small />
      </BaseSelect.ItemIndicator>
    </BaseSelect.Item>
  );
}
