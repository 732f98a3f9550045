import type { MaterialSymbol } from "@material-symbols/font-400";
import type { CSSProperties } from "react";
import { classNames } from "./class-names";
import styles from "./icon.module.css";
import { Tooltip } from "./tooltip";

/** The font also answers to some older names, which its list leaves out. */
type OlderName =
  | "assistant"
  | "auto_awesome"
  | "auto_fix_high"
  | "expand_less"
  | "expand_more"
  | "insert_drive_file"
  | "insights"
  | "movie_creation"
  | "push_pin";

export type IconName = MaterialSymbol | OlderName;

export interface IconProps {
  /** Without a name the icon only keeps its place. */
  name?: IconName;
  /** 16 instead of 18 px, for dense rows. */
  small?: boolean;
  /** Work that is going on. */
  turning?: boolean;
  /** For an icon that says something no text beside it says: its name and its tooltip. */
  label?: string;
  className?: string;
  style?: CSSProperties;
}

export function Icon({ name, small, turning, label, className, style }: IconProps) {
  const classes = classNames(styles.icon, small && styles.small, turning && styles.turning, className);
  // The glyph's name is text of the page and must never be read out.
  if (!label) {
    return (
      <span className={classes} style={style} data-kit="icon" aria-hidden="true">
        {name}
      </span>
    );
  }
  return (
    <Tooltip label={label} placement="top">
      <span className={classes} style={style} data-kit="icon" role="img" aria-label={label}>
        {name}
      </span>
    </Tooltip>
  );
}
