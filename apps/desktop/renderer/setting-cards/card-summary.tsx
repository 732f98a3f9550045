/*
 * Shows a card read-only: a head with its name, id, group and badges, then the whole stored record
 * as indented JSON, including fields that no form knows. A card without a type gets the "other"
 * label and no type line.
 */
import { Badge } from "../kit/badge";
import type { Lookup } from "../locales/translate";
import { CardBadges } from "./card-badges";
import { typeLabelFor } from "./card-labels";
import type { CardRow } from "./card-rows";
import { cardGroupKey } from "./field-table";
import styles from "./setting-page.module.css";

/** A card of a type that has no form: shown as it is stored. */
export function CardSummary({ row, t }: { row: CardRow; t: Lookup }) {
  return (
    <article className={styles.summary}>
      <h2>{row.name}</h2>
      <div>
        <span>id: {row.id}</span>
        <Badge>{typeLabelFor(cardGroupKey(row.type), t)}</Badge>
        <CardBadges row={row} t={t} />
        {row.type && <span>type: {row.type}</span>}
      </div>
      <p>{t("settingPage.other.readonlyHint")}</p>
      <pre>{JSON.stringify(row.raw, null, 2)}</pre>
    </article>
  );
}
