import { type ChainNodeArtifactSummary, characterBoundary } from "@tessary/shared-contracts";
import type { ReactNode } from "react";
import { Badge } from "../../kit/badge";
import type { Lookup } from "../../locales/translate";
import styles from "./artifact-card.module.css";
import { badgeToneOfChip } from "./artifact-chip";
import { FindingLine } from "./finding-line";
import { lineText } from "./node-summary";
import { routeDecisionTone } from "./project-feed";

const BRIEF_FIELDS = 30;
const VALUE_LENGTH = 200;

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
      const fields = Object.entries(summary.brief).slice(0, BRIEF_FIELDS);
      return (
        <>
          <Head title={t("chain.artifact.briefTitle")} />
          {fields.length === 0 ? (
            <p>{t("chain.artifact.empty")}</p>
          ) : (
            <dl>
              {fields.map(([name, value]) => (
                <div key={name}>
                  <dt>{name}</dt>
                  <dd>{formatArtifactValue(value)}</dd>
                </div>
              ))}
            </dl>
          )}
        </>
      );
    }
    case "items": {
      const { label, items, total } = summary;
      const isCut = total > items.length;
      return (
        <>
          <Head
            title={label || t("chain.artifact.lineTitle")}
            count={t("chain.artifact.count", { n: isCut ? `${items.length}/${total}` : total })}
          />
          {items.length > 0 && (
            <ul>
              {items.map((text, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the list comes whole and never changes
                <li key={at}>{text}</li>
              ))}
            </ul>
          )}
          {isCut && <small>{t("chain.artifact.truncated", { total })}</small>}
        </>
      );
    }
    case "findings": {
      const { verdict, summary: text, findings, total } = summary;
      const hasFindings = findings.length > 0;
      return (
        <>
          <Head
            title={t("chain.artifact.findingsTitle")}
            count={hasFindings ? t("chain.artifact.count", { n: total }) : undefined}
          />
          {verdict && <p className={styles.verdict}>{verdict}</p>}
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
    case "route-decision":
      return (
        <>
          <Badge tone={badgeToneOfChip[routeDecisionTone(summary.decision)]}>{summary.decision}</Badge>
          {summary.reason && <p>{summary.reason}</p>}
        </>
      );
    default:
      return <p>{lineText(summary.line, t)}</p>;
  }
}

const Head = ({ title, count }: { title: string; count?: string | undefined }) => (
  <header>
    <b>{title}</b>
    {count && <span>{count}</span>}
  </header>
);

/** One value of a chapter's brief, in a line. */
export function formatArtifactValue(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (typeof value !== "object") return String(value);
  const text = JSON.stringify(value);
  return text.length > VALUE_LENGTH ? `${text.slice(0, characterBoundary(text, VALUE_LENGTH))}…` : text;
}
