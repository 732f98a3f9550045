import {
  compareCodeUnits,
  type FieldPatchEntry,
  type SceneArtOverride,
  type SceneGraphIssue,
  sceneGraphSchema,
} from "@tessary/shared-contracts";

/** The patch as it is written. Errors that the author accepted with its scene graph are not to be reported again. */
export function withAcceptedErrors(patch: FieldPatchEntry, issues: readonly SceneGraphIssue[]): FieldPatchEntry {
  const errors = issues.filter(({ severity }) => severity === "error");
  if (patch.field !== "scene_graph" || patch.action !== "set" || errors.length === 0) return patch;
  const graph = sceneGraphSchema.safeParse(patch.data).data;
  if (!graph) {
    console.warn("[creativeFields] scene_graph patch failed schema parse on apply; persisting as-is");
    return patch;
  }
  const added = buildArtOverridesForErrors(errors, graph.art_overrides);
  if (added.length === 0) return patch;
  return { ...patch, data: { ...graph, art_overrides: [...graph.art_overrides, ...added] } };
}

/** The exemptions that are missing among the existing ones. */
export function buildArtOverridesForErrors(
  errors: readonly SceneGraphIssue[],
  existing: readonly SceneArtOverride[],
): SceneArtOverride[] {
  const keyOf = ({ check, scope }: SceneArtOverride) => `${check}:${scope || "*"}`;
  const known = new Set(existing.map(keyOf));
  const added: SceneArtOverride[] = [];
  for (const { code, targets } of errors) {
    const scope = issueTargetSignature(targets);
    const override = { check: code, ...(scope && { scope }), reason: "accept-with-error override" };
    if (known.has(keyOf(override))) continue;
    known.add(keyOf(override));
    added.push(override);
  }
  return added;
}

const issueTargetSignature = (targets: SceneGraphIssue["targets"]): string =>
  [...new Set(targets.map(({ id }) => id))].sort(compareCodeUnits).join(",");
