/*
 * Renders the summary of a node's output in the shape that its kind calls for. The kind selects a
 * branch that builds the body, and the card around it carries the same kind as a data attribute.
 * Briefs, item lists and findings open with a shared header, while a route decision is a badge and
 * the remaining kinds are a single line of text.
 */
import type { ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import type { ReactNode } from "react";
import { Badge } from "../../kit/badge";
import { errorText } from "../../locales/error-text";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import styles from "./artifact-card.module.css";
import { badgeToneOfChip } from "./artifact-chip";
import { briefFields } from "./brief-fields";
import { FindingLine } from "./finding-line";
import { nodeText } from "./node-summary";
import { routeDecisionTone } from "./project-feed";

interface ArtifactCardProps {
  summary: ChainNodeArtifactSummary;
  t: Lookup;
}

/** What a node produced. */
export function ArtifactCard({ summary, t }: ArtifactCardProps) {
  return (
    <div className={styles.card} data-kind={summary.kind}>
      {bodyOf(summary, t)}
    </div>
  );
}

function bodyOf(summary: ChainNodeArtifactSummary, t: Lookup): ReactNode {
  switch (summary.kind) {
    case "brief-card": {
      // Fields without text have already been dropped here, so an empty list means that the brief
      // has nothing to tell, and a note takes the place of the list.
      const fields = briefFields(summary.brief);
      return (
        <>
          <Head title={t("chain.artifact.briefTitle")} />
          {fields.length === 0 ? (
            <p>{t("chain.artifact.empty")}</p>
          ) : (
            <dl>
              {fields.map(({ name, value }) => (
                <div key={name}>
                  <dt>{t(`chain.brief.${name}`)}</dt>
                  <dd>{value}</dd>
                </div>
              ))}
            </dl>
          )}
        </>
      );
    }
    case "items": {
      const { label, items, total } = summary;
      // The summary may carry fewer items than there were. With 5 items of 12 the header counts
      // "5/12" and a note gives the total; with 12 of 12 it counts plain 12 and the note is left
      // out.
      const isCut = total > items.length;
      return (
        <>
          <Head
            title={nodeText(label, t) || t("chain.artifact.lineTitle")}
            count={t("chain.artifact.count", { n: isCut ? `${items.length}/${total}` : total })}
          />
          {items.length > 0 && (
            <ul>
              {items.map((text, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the list comes whole and never changes
                <li key={at}>{nodeText(text, t)}</li>
              ))}
            </ul>
          )}
          {isCut && <small>{t("chain.artifact.truncated", { total })}</small>}
        </>
      );
    }
    case "findings": {
      // Renamed to text because the parameter is already called summary.
      const { verdict, summary: text, findings, total } = summary;
      // Without findings both the count and the list are left out, but a verdict or a text can
      // still show. The count is the total, which may differ from the number of lines listed.
      const hasFindings = findings.length > 0;
      return (
        <>
          <Head
            title={t("chain.artifact.findingsTitle")}
            count={hasFindings ? t("chain.artifact.count", { n: total }) : undefined}
          />
          {verdict && <p className={styles.verdict}>{nameOf(verdict, t)}</p>}
          {text && <p>{text}</p>}
          {hasFindings && (
            <ul className={styles.findings}>
              {findings.map((finding, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the list comes whole and never changes
                <li key={at}>
                  <FindingLine {...finding} t={t} />
                </li>
              ))}
            </ul>
          )}
        </>
      );
    }
    // The decision gets its colour in two steps, first to a chip tone and then to a badge tone, so
    // card and chip agree. The reason goes through the error texts before it is shown.
    case "route-decision":
      return (
        <>
          <Badge tone={badgeToneOfChip[routeDecisionTone(summary.decision)]}>{nameOf(summary.decision, t)}</Badge>
          {summary.reason && <p>{errorText(summary.reason, t)}</p>}
        </>
      );
    // Takes the kinds not handled above, which must carry a line. A new kind without one fails
    // type checking here.
    default:
      return <p>{nodeText(summary.line, t)}</p>;
  }
}

/**
 * An absent or empty count leaves out its span.
 */
const Head = ({ title, count }: { title: string; count?: string | undefined }) => (
  <header>
    <b>{title}</b>
    {count && <span>{count}</span>}
  </header>
);
