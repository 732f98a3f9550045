import type { LintUpstream } from "@tessary/shared-contracts";

/** Stamped on every report, so that a stored one tells by which rules it was made. The rules are kept right here. */
export const LINT_UPSTREAM_REPO = "tessary/rulesets";
/** The state of the project on which rules and detectors were written. */
export const LINT_UPSTREAM_COMMIT = "24426e5";
export const VARBECK_VERSION = "3.0.0";

export const LINT_UPSTREAM: LintUpstream = {
  repo: LINT_UPSTREAM_REPO,
  commit: LINT_UPSTREAM_COMMIT,
  ruleVersion: VARBECK_VERSION,
};
