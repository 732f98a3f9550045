import {
  type FieldPatchEntry,
  patchField,
  type SceneGraph,
  type SceneGraphIssue,
  sceneGraphSchema,
  validateSceneGraph,
} from "@tessary/shared-contracts";
import { buildArtOverridesForErrors } from "./accepted-errors";
import type { WaitingPatch } from "./staged-patches";

const NO_ISSUES: SceneGraphIssue[] = [];

interface ProposedStructure {
  graph?: SceneGraph;
  issues: SceneGraphIssue[];
}

const known = new WeakMap<readonly WaitingPatch[], ProposedStructure & { present: unknown }>();

/** What would be wrong with the scene graph if the author applied the selected patches. */
export const proposedIssues = (present: unknown, patches: readonly WaitingPatch[]): SceneGraphIssue[] =>
  proposedStructure(present, patches).issues;

/** With the scene graph as it would be, which is there only when one is proposed and can be read. */
export function proposedStructure(present: unknown, patches: readonly WaitingPatch[]): ProposedStructure {
  const kept = known.get(patches);
  if (kept && kept.present === present) return kept;
  const selected = patches.filter(({ field, isSelected }) => field === "scene_graph" && isSelected);
  const value = selected.reduce((graph, patch) => patchField("scene_graph", graph, patch).value, present);
  const graph = selected.length > 0 ? sceneGraphSchema.safeParse(value).data : undefined;
  const structure = { present, graph, issues: graph ? validateSceneGraph(graph) : NO_ISSUES };
  known.set(patches, structure);
  return structure;
}

/** Errors that the author accepts with a scene graph are not to be reported again: that is one more edit of it. */
export function acceptedErrors(present: unknown, patches: readonly WaitingPatch[]): FieldPatchEntry[] {
  const { graph, issues } = proposedStructure(present, patches);
  const errors = issues.filter(({ severity }) => severity === "error");
  const added = graph ? buildArtOverridesForErrors(errors, graph.art_overrides) : [];
  if (!graph || added.length === 0) return [];
  const edit = { path: ["art_overrides"], value: [...graph.art_overrides, ...added] };
  return [{ field: "scene_graph", action: "edit", data: [edit], fieldVersion: 0, generatedBy: "accepted errors" }];
}
