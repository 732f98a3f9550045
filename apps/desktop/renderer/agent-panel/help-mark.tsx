/*
 * Wraps a small info icon in a multiline tooltip and gives the same text to assistive technology
 * as the icon's accessible name, so the explanation does not depend on hovering.
 */
import { Icon } from "../kit/icon";
import { Tooltip } from "../kit/tooltip";
import type { Placement } from "../kit/tooltip-position";
import styles from "./help-mark.module.css";

interface HelpMarkProps {
  /** Several lines. */
  text: string;
  placement: Placement;
}

/** Explains the control before it. */
export function HelpMark({ text, placement }: HelpMarkProps) {
  return (
    <Tooltip label={text} placement={placement} multiline>
      <span role="img" aria-label={text} className={styles.help}>
        <Icon name="info" small />
      </span>
    </Tooltip>
  );
}
