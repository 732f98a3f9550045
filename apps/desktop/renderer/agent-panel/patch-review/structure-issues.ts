import type { IssueSeverity, SceneGraphIssue, SceneGraphIssueTarget } from "@tessary/shared-contracts";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";

/** From the worst to the mildest. */
export const SEVERITY_ORDER = ["error", "warning", "info"] as const satisfies readonly IssueSeverity[];

export type SeverityCounts = Record<IssueSeverity, number>;

export interface IssueSummary {
  counts: SeverityCounts;
  worst: IssueSeverity | undefined;
  count: number;
}

/** By the scene, edge or line that an issue names. */
export type IssueIndex = Record<SceneGraphIssueTarget["kind"], Map<string, SceneGraphIssue[]>>;

/** A severity that nobody knows counts as an error. */
export function countBySeverity(issues: readonly SceneGraphIssue[]): SeverityCounts {
  const counts = { error: 0, warning: 0, info: 0 };
  for (const { severity } of issues) counts[Object.hasOwn(counts, severity) ? severity : "error"] += 1;
  return counts;
}

/** All issues with their suggestions, one below the other. */
export function composeBadgeTitle(issues: readonly SceneGraphIssue[], t: Lookup): string {
  const told = (text: string) => toldText(text, t) ?? text;
  return issues
    .map(({ message, suggestion }) => (suggestion ? `${told(message)}\n→ ${told(suggestion)}` : told(message)))
    .join("\n");
}

export function summarizeIssues(issues: readonly SceneGraphIssue[]): IssueSummary {
  const counts = countBySeverity(issues);
  const worst = SEVERITY_ORDER.find((severity) => counts[severity] > 0);
  return { counts, worst, count: issues.length };
}

export function indexIssuesByTarget(issues: readonly SceneGraphIssue[]): IssueIndex {
  const index: IssueIndex = { node: new Map(), edge: new Map(), line: new Map() };
  for (const issue of issues) {
    for (const { kind, id } of issue.targets) {
      const known = index[kind].get(id);
      if (known) known.push(issue);
      else index[kind].set(id, [issue]);
    }
  }
  return index;
}
