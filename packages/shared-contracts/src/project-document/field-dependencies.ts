import { z } from "zod";
import { countFromZero, nonEmptyText, utcDateTime } from "../record-rules/field-rules";
import { type CreativeFieldKey, creativeFieldKeySchema } from "./creative-fields";

/** The downstream field is drawn from the upstream one, and may no longer fit once that is written. */
export const fieldDependencyEdgeSchema = z.object({
  upstream: creativeFieldKeySchema,
  downstream: creativeFieldKeySchema,
});
export type FieldDependencyEdge = z.infer<typeof fieldDependencyEdgeSchema>;

export const fieldDependencyGraphSchema = z.object({ edges: z.array(fieldDependencyEdgeSchema) });
export type FieldDependencyGraph = z.infer<typeof fieldDependencyGraphSchema>;

const drawnFromOutline = [
  "growth_curve",
  "pacing_curve",
  "emotion_curve",
  "promise_registry",
  "episode_outlines",
] as const;
const drawnFromCards = ["world_setting", "outline", ...drawnFromOutline] as const;

const derivations: [CreativeFieldKey, readonly CreativeFieldKey[]][] = [
  ["asset_cards", drawnFromCards],
  ["relationship_graph", drawnFromCards],
  ["world_setting", ["outline", ...drawnFromOutline]],
  ["outline", drawnFromOutline],
  ["growth_curve", ["episode_outlines"]],
  ["pacing_curve", ["episode_outlines"]],
  ["emotion_curve", ["episode_outlines"]],
  ["promise_registry", ["episode_outlines"]],
  ["outline", ["scene_graph"]],
  ["asset_cards", ["scene_graph"]],
  ["relationship_graph", ["scene_graph"]],
  ["world_setting", ["scene_graph"]],
];

/** Free of loops. The order of the edges is the order in which affected fields are listed. */
export const DEPENDENCY_EDGES: readonly FieldDependencyEdge[] = derivations.flatMap(([upstream, fields]) =>
  fields.map((downstream) => ({ upstream, downstream })),
);

/** Every field that builds on `changedField`, directly or through others, nearest first. */
export function computeAffectedFields(changedField: CreativeFieldKey): CreativeFieldKey[] {
  const reached = new Set([changedField]);
  // A set that grows while it is walked also hands out what was added: it is the queue as well.
  for (const field of reached) {
    for (const { upstream, downstream } of DEPENDENCY_EDGES) if (upstream === field) reached.add(downstream);
  }
  return [...reached].slice(1);
}

export function markStaleFields(
  currentStale: readonly CreativeFieldKey[],
  changedField: CreativeFieldKey,
): CreativeFieldKey[] {
  return [...new Set([...currentStale, ...computeAffectedFields(changedField)])];
}

export function clearStaleFields(
  currentStale: readonly CreativeFieldKey[],
  resolvedFields: readonly CreativeFieldKey[],
): CreativeFieldKey[] {
  return currentStale.filter((field) => !resolvedFields.includes(field));
}

/** One change of a field, as it is reported to whoever asked for the change. */
export const workflowSyncEventSchema = z.object({
  id: nonEmptyText,
  createdAt: utcDateTime,
  source: z.enum(["user", "agent", "sync"]),
  field: creativeFieldKeySchema,
  /** The one entity of the field that the change concerns. */
  entityId: z.string().optional(),
  fromVersion: countFromZero,
  toVersion: countFromZero,
  reason: z.string(),
  affectedFields: z.array(creativeFieldKeySchema),
});
export type WorkflowSyncEvent = z.infer<typeof workflowSyncEventSchema>;

export function createSyncEvent(
  params: Omit<WorkflowSyncEvent, "id" | "createdAt" | "affectedFields">,
): WorkflowSyncEvent {
  return {
    id: `evt_${crypto.randomUUID()}`,
    createdAt: new Date().toISOString(),
    ...params,
    affectedFields: computeAffectedFields(params.field),
  };
}
