import type { IssueSeverity, SceneGraphIssue } from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import type { IconName } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./issue-badges.module.css";
import { composeBadgeTitle, countBySeverity, SEVERITY_ORDER, type SeverityCounts } from "./structure-issues";

const LOOK = {
  error: { tone: "danger", icon: "error" },
  warning: { tone: "warning", icon: "warning" },
  info: { tone: "plain", icon: "info" },
} as const satisfies Record<IssueSeverity, { tone: string; icon: IconName }>;

type Issues = readonly SceneGraphIssue[];

/** How many issues of each severity a scene, edge, line or graph has. What they are shows under the pointer. */
export const ValidationBadges = ({ issues = [] }: { issues?: Issues }) =>
  issues.length > 0 && <IssueBadges issues={issues} />;

/** On its own: most of the thousands of scenes have no issue, and need not follow the language of the window. */
function IssueBadges({ issues }: { issues: Issues }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <span className={styles.group} title={composeBadgeTitle(issues, t)}>
      <SeverityBadges counts={countBySeverity(issues)} />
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
