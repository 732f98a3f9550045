/*
 * Shows the canon of a job as headed groups of cards, one group for each domain. `CanonTab`
 * flattens headings and entries into one list of rows for `WindowedRows`; a card then shows either
 * its payload as JSON or the fields that `canonEntryFields` reads from it. The switch between the
 * two is owned by the parent and holds for all cards at once.
 */
import type { DeconCanonEntry } from "@tessary/shared-contracts";
import { memo, useMemo } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { WindowedRows } from "../../kit/windowed-rows";
import type { Lookup } from "../../locales/translate";
import type { ChapterLabels } from "../pass-labels";
import { isDeconCanonPayloadLike } from "../payload-shapes";
import { byDomain, type CanonField, canonEntryFields } from "./canon-fields";
import styles from "./canon-tab.module.css";

interface CanonTabProps {
  canon: readonly DeconCanonEntry[];
  chapterLabels: ChapterLabels;
  /** Entries show what is stored, letter for letter. */
  showsRaw: boolean;
  onShowRaw: (showsRaw: boolean) => void;
  t: Lookup;
}

/** What holds in the world of the book. */
export function CanonTab({ canon, chapterLabels, showsRaw, onShowRaw, t }: CanonTabProps) {
  // Kept between renders until one of its inputs changes. A heading has the domain as its key and
  // an entry the domain with its name, so one name may occur in two domains.
  const rows = useMemo(
    () =>
      byDomain(canon).flatMap(({ domain, entries }) => [
        {
          key: domain,
          // A function and not a finished element, so the row's content is built when the view is
          // called.
          view: () => (
            <h3>
              {t("decon.review.canonEntries", { domain: t(`decon.canonDomain.${domain}`), count: entries.length })}
            </h3>
          ),
        },
        ...entries.map((entry) => ({
          key: `${domain} ${entry.name}`,
          view: () => <CanonCard entry={entry} chapterLabels={chapterLabels} showsRaw={showsRaw} t={t} />,
        })),
      ]),
    [canon, chapterLabels, showsRaw, t],
  );
  // Stands after `useMemo`, because hooks must run in the same order on each render, with or
  // without entries.
  if (canon.length === 0) return <p className={styles.empty}>{t("decon.output.canonEmpty")}</p>;
  return (
    <>
      <Button small aria-pressed={showsRaw} className={styles.raw} onClick={() => onShowRaw(!showsRaw)}>
        {t("decon.canonCard.aiView")}
      </Button>
      <div className={styles.entries}>
        <WindowedRows rows={rows} />
      </div>
    </>
  );
}

interface CanonCardProps {
  entry: DeconCanonEntry;
  chapterLabels: ChapterLabels;
  showsRaw: boolean;
  t: Lookup;
}

/**
 * Memoised, so a card is drawn again when one of its props changes. New identities for `t` or
 * `chapterLabels` on each render would undo this.
 */
const CanonCard = memo(function CanonCard({ entry, chapterLabels, showsRaw, t }: CanonCardProps) {
  const { domain, name, payload, anchors, provenance } = entry;
  // The shape is checked before `evidence` is read. Anything but "exact", a payload of another
  // shape included, gets the badge for inferred.
  const isExact = isDeconCanonPayloadLike(payload) && payload.evidence === "exact";
  return (
    <article className={styles.entry}>
      <h4>
        {name}
        <Badge tone={isExact ? "success" : "settled"}>
          {t(isExact ? "decon.canonCard.evidenceExact" : "decon.canonCard.evidenceInferred")}
        </Badge>
      </h4>
      {showsRaw ? <code>{JSON.stringify(payload)}</code> : renderCanonEntryFields(domain, payload, chapterLabels, t)}
      <p className={styles.source}>
        {t("decon.canonCard.anchorsCount", { count: anchors.length })}
        {provenance.bookTitle !== null &&
          `${t("common.dot")}${t("decon.canonCard.provenance", { book: provenance.bookTitle })}`}
      </p>
    </article>
  );
});

/**
 * The raw view does not pass through here, so an entry whose payload fails this check can still be
 * seen as JSON.
 */
function renderCanonEntryFields(domain: string, payload: unknown, chapterLabels: ChapterLabels, t: Lookup) {
  if (!isDeconCanonPayloadLike(payload)) return null;
  const fields = canonEntryFields(domain, payload, chapterLabels, t);
  // Without fields this is false, which React draws as nothing, so no empty list is left on the
  // card.
  return fields.length > 0 && <dl>{fields.map((field, at) => canonField(field, at, t))}</dl>;
}

function canonField(field: CanonField, at: number, t: Lookup) {
  // Handled first, since a remark has no label; past this point the type is narrowed to the two
  // labelled shapes.
  if ("remark" in field) {
    return (
      <div key={at} className={styles.remark}>
        <dd>{field.remark}</dd>
      </div>
    );
  }
  // The hint below a list appears only when events were cut; traits carry a `notShown` of 0.
  return (
    <div key={at}>
      <dt>{field.label}</dt>
      {"text" in field ? (
        <dd>{field.text}</dd>
      ) : (
        <dd>
          <ul>
            {field.items.map(({ text, badge, note }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list is only read, and may hold a row twice
              <li key={place}>
                {text}
                {badge && <Badge tone="settled">{badge}</Badge>}
                {note && <span>{note}</span>}
              </li>
            ))}
          </ul>
          {field.notShown > 0 && <p>{t("decon.review.truncatedHint", { count: field.notShown })}</p>}
        </dd>
      )}
    </div>
  );
}
