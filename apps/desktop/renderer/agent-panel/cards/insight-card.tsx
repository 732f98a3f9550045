/*
 * Draws one finding as a card that folds and unfolds. Folded, it shows the title, the quote and a
 * row of badges and buttons; unfolded, the quote moves into the body, where the before and after
 * texts and the children join it. Being open is the card's own state, while applying and ignoring
 * are left to the caller's callbacks.
 */
import { type ReactNode, useState } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./insight-card.module.css";
import type { InsightSeverity } from "./insight-labels";

/** What the finding rests on. */
export interface InsightGrounding {
  quote?: string;
  location?: string;
  before?: string;
  after?: string;
}

interface InsightCardProps {
  title: string;
  severity?: InsightSeverity;
  /** The key of the text that names who found it. */
  source: string;
  /**
   * Put on its badge as it is, unlike source, which is looked up as a key; the caller has to
   * translate it first.
   */
  dimension?: string;
  grounding?: InsightGrounding;
  /**
   * Without a handler its button is not drawn at all, whereas applyDisabled keeps the button and
   * blocks it. The same holds for onIgnore and ignoreDisabled.
   */
  onApply?: () => void;
  onIgnore?: () => void;
  /** The key of a text. */
  applyLabel?: string;
  /** Below the grounding, when open. */
  children?: ReactNode;
  /**
   * Read for the first render only; changing it later neither opens nor closes the card.
   */
  defaultExpanded?: boolean;
  applyDisabled?: boolean;
  ignoreDisabled?: boolean;
}

/** Something that a review or check has found. */
export function InsightCard(props: InsightCardProps) {
  const { title, severity, source, dimension, grounding = {}, onApply, onIgnore, children } = props;
  const { applyLabel = "agent.insight.apply", applyDisabled, ignoreDisabled, defaultExpanded = false } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const { quote, location, before, after } = grounding;
  // A location "p. 3" becomes "（p. 3）" and is put right after the quote. It is shown through
  // Quotation alone, so a location without a quote does not appear.
  const place = location ? `（${location}）` : "";
  return (
    <article className={styles.insight} data-severity={severity ?? "none"} data-expanded={isExpanded || undefined}>
      <p className={styles.title}>{title}</p>
      {!isExpanded && quote && <Quotation quote={quote} place={place} />}
      <div className={styles.meta}>
        <Badge>{t(source)}</Badge>
        {dimension && <Badge>{dimension}</Badge>}
        <span className={styles.actions}>
          {onApply && (
            <Button small disabled={applyDisabled} onClick={onApply}>
              {t(applyLabel)}
            </Button>
          )}
          {onIgnore && (
            <Button small quiet disabled={ignoreDisabled} onClick={onIgnore}>
              {t("agent.insight.ignore")}
            </Button>
          )}
          <Button small quiet aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
            {t(isExpanded ? "agent.insight.collapse" : "agent.insight.expand")}
          </Button>
        </span>
      </div>
      {isExpanded && (
        <div className={styles.body}>
          {quote && <Quotation quote={quote} place={place} />}
          {(before || after) && <p>{[before, after].filter(Boolean).join(" → ")}</p>}
          {children}
        </div>
      )}
    </article>
  );
}

function Quotation({ quote, place }: { quote: string; place: string }) {
  return (
    <p className={styles.quote} title={`${quote}${place}`}>
      “{quote}”{place}
    </p>
  );
}
