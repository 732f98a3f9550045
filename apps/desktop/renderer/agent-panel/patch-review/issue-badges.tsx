import type { IssueSeverity, SceneGraphIssue } from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import type { IconName } from "../../kit/icon";
import styles from "./issue-badges.module.css";
import { SEVERITY_ORDER, type SeverityCounts, summarizeIssues } from "./structure-issues";

const LOOK = {
  error: { tone: "danger", icon: "error" },
  warning: { tone: "warning", icon: "warning" },
  info: { tone: "plain", icon: "info" },
} as const satisfies Record<IssueSeverity, { tone: string; icon: IconName }>;

/** How many issues of each severity a scene, edge, line or graph has. What they are shows under the pointer. */
export function ValidationBadges({ issues = [] }: { issues?: readonly SceneGraphIssue[] }) {
  if (issues.length === 0) return null;
  const { counts, title } = summarizeIssues(issues);
  return (
    <span className={styles.group} title={title}>
      <SeverityBadges counts={counts} />
    </span>
  );
}

interface SeverityBadgesProps {
  counts: SeverityCounts;
  /** Those that are shown, the others are not. */
  severities?: readonly IssueSeverity[];
  titleOf?: (severity: IssueSeverity, count: number) => string;
}

export function SeverityBadges({ counts, severities = SEVERITY_ORDER, titleOf }: SeverityBadgesProps) {
  return severities.map((severity) => {
    const count = counts[severity];
    if (count === 0) return null;
    return (
      <span key={severity} className={styles.group} title={titleOf?.(severity, count)}>
        <Badge {...LOOK[severity]}>{count}</Badge>
      </span>
    );
  });
}
