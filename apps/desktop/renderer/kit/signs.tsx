import { Fragment } from "react";
import type { IconName } from "./icon";
import styles from "./signs.module.css";

/** Characters for which many systems have no font. */
const DRAWN: Readonly<Record<string, IconName>> = {
  "⏱": "timer",
  "⏸": "pause",
  "▤": "history",
  "⧉": "content_copy",
  "📄": "description",
  "🌍": "public",
  "🧵": "gesture",
};
const SIGNS = new RegExp(`(${Object.keys(DRAWN).join("|")})`, "u");

/** A text with such characters. They stay in it, to be read and copied, and the icon font draws them. */
export const Signs = ({ children: text }: { children: string }) =>
  text.split(SIGNS).map((part, at) => {
    const icon = DRAWN[part];
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text keep their places
    if (!icon) return <Fragment key={at}>{part}</Fragment>;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text keep their places
      <span key={at} className={styles.sign} data-sign={icon}>
        {part}
      </span>
    );
  });
