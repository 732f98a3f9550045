import { Input } from "@base-ui/react/input";
import type { ComponentProps, CSSProperties, ReactNode } from "react";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";
import styles from "./input.module.css";

export interface TextInputProps extends Omit<ComponentProps<typeof Input>, "className" | "style"> {
  /** Before the text, as in a search. */
  icon?: IconName;
  /** Behind the text: an `IconButton` that shows, clears or picks. */
  action?: ReactNode;
  className?: string;
  style?: CSSProperties;
}

/** One line of text. `onValueChange` gets the text itself. */
export function TextInput({ icon, action, className, style, ...input }: TextInputProps) {
  if (!icon && !action) {
    return <Input {...input} data-kit="input" className={classNames(styles.input, className)} style={style} />;
  }
  return (
    <span data-kit="input" className={classNames(styles.input, className)} style={style}>
      {icon && <Icon name={icon} small />}
      <Input {...input} />
      {action}
    </span>
  );
}
