/*
 * Shows what a job has produced at a checkpoint, with the button that approves it. The checkpoint
 * picks the view: findings of the craft, names from the dictionary and the entities, or entries of
 * the canon by domain. The last two turn their data into plain strings and share one list, which
 * cuts them to a limit and says how many were left out. Approval goes through the actions of the
 * job panel, so the button is disabled while another action is under way.
 */
import type { DeconJobDetail, DeconReviewCheckpoint } from "@tessary/shared-contracts";
import { type ReactNode, useMemo } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { FindingsReview } from "../findings/findings-review";
import { byDomain } from "../outputs/canon-fields";
import styles from "./gate.module.css";
import type { JobActions } from "./job-actions";

interface ReviewGateProps {
  detail: DeconJobDetail;
  checkpoint: DeconReviewCheckpoint;
  actions: JobActions;
  t: Lookup;
}

/** What the author is to look through before the job goes on. */
export function ReviewGate({ detail, checkpoint, actions, t }: ReviewGateProps) {
  const { jobId } = detail.job;
  const title = t(`decon.review.${checkpoint}`);
  // The title names the region for screen readers as well as on the badge.
  return (
    <section className={styles.gate} aria-label={title}>
      <header>
        <Badge tone="author" className={styles.title}>
          {title}
        </Badge>
        <Button primary disabled={actions.isBusy} onClick={() => actions.approve(jobId, checkpoint)}>
          {t("decon.review.approve")}
        </Button>
      </header>
      {checkpoint === "craft" ? (
        <FindingsReview job={detail.job} t={t} />
      ) : (
        <div className={styles.body}>
          {checkpoint === "dictionary" && <DictionaryReview detail={detail} t={t} />}
          {checkpoint === "canon" && <CanonReview detail={detail} t={t} />}
        </div>
      )}
    </section>
  );
}

interface ReviewProps {
  detail: DeconJobDetail;
  t: Lookup;
}

/**
 * Applies to the dictionary and to the entities separately. With 120 entries the heading says 120,
 * the list holds 50 and the hint below counts the other 70.
 */
const DICTIONARY_SHOWN = 50;
/**
 * Counted for each domain by itself, so a large domain does not crowd out a small one.
 */
const DOMAIN_NAMES_SHOWN = 20;

function DictionaryReview({ detail: { dictionary, entities }, t }: ReviewProps) {
  // A job without a dictionary is shown with a count of 0 and not as an error.
  const entries = dictionary?.entries ?? [];
  const typeName = (type: string) => t(`decon.entityType.${type}`);
  // Sorted before the cut, so that the names left out are those mentioned least. The copy made by
  // toSorted leaves the shared job detail as it was.
  const mostFrequent = entities.toSorted((a, b) => b.mentionsTotal - a.mentionsTotal);
  return (
    <>
      <Names
        heading={t("decon.review.dictionaryEntries", { count: entries.length })}
        names={entries.map(({ name, type }) => t("decon.review.dictionaryRow", { name, type: typeName(type) }))}
        limit={DICTIONARY_SHOWN}
        t={t}
      />
      <Names
        heading={t("decon.review.entities", { count: entities.length })}
        names={mostFrequent.map(({ canonicalName, aliases, type, mentionsTotal: count }) => {
          // The aliases are shown with the name so that the author can judge what was merged; an
          // entity without them keeps its plain name.
          const merged = { name: canonicalName, aliases: aliases.join("、") };
          const name = aliases.length === 0 ? canonicalName : t("decon.review.mergedNames", merged);
          return t("decon.review.entityRow", { name, type: typeName(type), count });
        })}
        limit={DICTIONARY_SHOWN}
        t={t}
      />
    </>
  );
}

function CanonReview({ detail: { canon }, t }: ReviewProps) {
  // Has to stay above the early return, as React needs the same hooks in the same order on each
  // render.
  const domains = useMemo(() => byDomain(canon), [canon]);
  if (domains.length === 0) return <p className={styles.faint}>{t("decon.output.canonEmpty")}</p>;
  return domains.map(({ domain, entries }) => (
    <Names
      key={domain}
      heading={t("decon.review.canonEntries", { domain: t(`decon.canonDomain.${domain}`), count: entries.length })}
      names={entries.map(({ name }) => name)}
      limit={DOMAIN_NAMES_SHOWN}
      t={t}
    />
  ));
}

interface NamesProps {
  heading: ReactNode;
  names: readonly string[];
  limit: number;
  t: Lookup;
}

/**
 * Headings come ready made with the full count, since this list knows nothing of what it holds.
 * The hint needs more names than the limit: exactly 50 of 50 show none. The title on a name gives
 * it in full when the pointer rests on it.
 */
function Names({ heading, names, limit, t }: NamesProps) {
  return (
    <section>
      <h3>{heading}</h3>
      <div className={styles.names}>
        {names.slice(0, limit).map((name, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list is only read, and may hold a name twice
          <Badge key={index} className={styles.name}>
            <span title={name}>{name}</span>
          </Badge>
        ))}
      </div>
      {names.length > limit && (
        <p className={styles.faint}>{t("decon.review.truncatedHint", { count: names.length - limit })}</p>
      )}
    </section>
  );
}
