import type { SceneArtOverride } from "./scene-records";

/** Only an "error" keeps a batch of edits from being applied. */
export type IssueSeverity = "error" | "warning" | "info";

export interface SceneGraphIssueTarget {
  kind: "node" | "edge" | "line";
  id: string;
}

export interface SceneGraphIssue {
  code: string;
  severity: IssueSeverity;
  /** For the author, in Chinese, as is `suggestion`. */
  message: string;
  targets: SceneGraphIssueTarget[];
  suggestion?: string;
}

export function sceneTargets(sceneIds: readonly string[]): SceneGraphIssueTarget[] {
  return sceneIds.map((id) => ({ kind: "node", id }));
}

/** Lowers the findings that the author has exempted to "info"; a scoped exemption has to cover every target. */
export function applyArtOverrides(
  issues: SceneGraphIssue[],
  overrides: readonly SceneArtOverride[] = [],
): SceneGraphIssue[] {
  if (overrides.length === 0) return issues;
  const exemptions = overrides.map(({ check, scope = "" }) => ({
    check,
    ids: new Set(scope.split(",").filter((id) => id !== "")),
  }));
  return issues.map((issue) => {
    const exempt = exemptions.some(
      ({ check, ids }) => check === issue.code && (ids.size === 0 || issue.targets.every(({ id }) => ids.has(id))),
    );
    return exempt ? { ...issue, severity: "info" } : issue;
  });
}
