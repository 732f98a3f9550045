/*
 * Turns the errors an author accepts into exemptions, one for each pair of check and scope that is
 * not exempt yet.
 */
import { compareCodeUnits, type SceneArtOverride, type SceneGraphIssue } from "@tessary/shared-contracts";

/** The exemptions that are missing among the existing ones. */
export function buildArtOverridesForErrors(
  errors: readonly SceneGraphIssue[],
  existing: readonly SceneArtOverride[],
): SceneArtOverride[] {
  // A missing and an empty scope share the key "*".
  const keyOf = ({ check, scope }: SceneArtOverride) => `${check}:${scope || "*"}`;
  const known = new Set(existing.map(keyOf));
  const added: SceneArtOverride[] = [];
  for (const { code, targets } of errors) {
    const scope = issueTargetSignature(targets);
    const override = { check: code, ...(scope && { scope }), reason: "accept-with-error override" };
    if (known.has(keyOf(override))) continue;
    // Two equal errors in one call thus add one exemption.
    known.add(keyOf(override));
    added.push(override);
  }
  return added;
}

/**
 * Targets b, a, b give "a,b": neither order nor repetition matters.
 */
const issueTargetSignature = (targets: SceneGraphIssue["targets"]): string =>
  [...new Set(targets.map(({ id }) => id))].sort(compareCodeUnits).join(",");
