import type { Lookup } from "../../locales/translate";
import { formatCount } from "../../shell/format-count";
import { Manuscript } from "../manuscript";
import styles from "./node-details.module.css";
import type { LiveProse } from "./node-summary";
import { countChars } from "./run-times";

/** The chapter while it is written, and what is left of it after a failure. */
export function ProseStream({ prose: { text, streaming }, t }: { prose: LiveProse; t: Lookup }) {
  const label = t("chain.prose.label");
  return (
    <section className={styles.prose}>
      <header>
        {label}
        <span>·</span>
        <span>{t("chain.prose.words", { n: formatCount(countChars(text)) })}</span>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, so the keyboard has to reach it */}
      <div tabIndex={0}>
        {text ? (
          <Manuscript text={text} isGrowing={streaming} />
        ) : (
          <p className={styles.waiting}>{t("chain.prose.generating")}</p>
        )}
      </div>
    </section>
  );
}
