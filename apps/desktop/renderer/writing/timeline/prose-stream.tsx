import { useMemo } from "react";
import { extractChainDraftView } from "../../agent-panel/list/chain-draft";
import type { Lookup } from "../../locales/translate";
import { Manuscript } from "../manuscript";
import styles from "./node-details.module.css";
import { countChars } from "./run-times";

interface ProseStreamProps {
  streamText: string;
  streaming: boolean;
  t: Lookup;
}

/** The chapter while it is written, and what is left of it after a failure. */
export function ProseStream({ streamText, streaming, t }: ProseStreamProps) {
  const prose = useMemo(() => extractChainDraftView(streamText).text, [streamText]);
  const label = t("chain.prose.label");
  return (
    <section className={styles.prose}>
      <header>
        {label}
        <span>·</span>
        <span>{t("chain.prose.words", { n: countChars(prose).toLocaleString() })}</span>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, so the keyboard has to reach it */}
      <div tabIndex={0}>
        {prose ? (
          <Manuscript text={prose} isGrowing={streaming} />
        ) : (
          <p className={styles.waiting}>{t("chain.prose.generating")}</p>
        )}
      </div>
    </section>
  );
}
