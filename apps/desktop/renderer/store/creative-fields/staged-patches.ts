import {
  type FieldPatchEntry,
  type FieldPatchSet,
  isFilledText,
  type PatchField,
  putByKey,
  recordOf,
  type SceneGraphIssue,
  sceneGraphSchema,
  validateSceneGraph,
} from "@tessary/shared-contracts";

/** What agents propose in one conversation, until the author applies or rejects it. */
export interface PendingPatchEntry {
  /** At most one patch for each `patchDedupKey`. */
  patch: FieldPatchSet;
  /** By field, not by patch: all drafted chapters are chosen together. */
  selections: Partial<Record<PatchField, boolean>>;
  /** What is wrong with the proposed scene graph. */
  issues: SceneGraphIssue[];
}

export function patchDedupKey(patch: FieldPatchEntry): string {
  const drafted = draftedChapterOf(patch);
  return drafted ? `${patch.field}::${drafted.episodeId ?? drafted.chapterId}` : patch.field;
}

/** The chapter that the patch brings a text for, and the episode that it tells. */
export function draftedChapterOf({
  field,
  data,
}: FieldPatchEntry): { chapterId: string; episodeId?: string } | undefined {
  const { chapterId, episodeId } = (field === "chapter_candidate" && recordOf(data)) || {};
  if (!isFilledText(chapterId)) return undefined;
  return { chapterId, ...(isFilledText(episodeId) && { episodeId }) };
}

/** What comes from the same run joins what waits already; another run's patches take its place. */
export function stagePatches(existing: PendingPatchEntry | undefined, patch: FieldPatchSet): PendingPatchEntry {
  const joined = existing?.patch.runId === patch.runId ? existing : undefined;
  const patches = [...(joined?.patch.patches ?? []), ...patch.patches].reduce<FieldPatchEntry[]>(
    (merged, entry) => putByKey(merged, entry, patchDedupKey),
    [],
  );
  return {
    patch: { ...(joined?.patch ?? patch), patches },
    selections: Object.fromEntries(patches.map(({ field }) => [field, joined?.selections[field] ?? true])),
    issues: patches.flatMap(sceneGraphIssues),
  };
}

/** What is left of a set when the rest has been applied or left out: nothing, when no patch is to wait any longer. */
export const keepPending = (set: FieldPatchSet, patches: readonly FieldPatchEntry[]): PendingPatchEntry | undefined =>
  patches.length === 0
    ? undefined
    : {
        patch: { ...set, patches: [...patches] },
        selections: allSelected(patches),
        issues: patches.flatMap(sceneGraphIssues),
      };

/** Patches that could not be applied wait again, except where a newer one has come for the same thing. */
export function putBackPatches(existing: PendingPatchEntry | undefined, failed: FieldPatchSet): PendingPatchEntry {
  const waiting = existing?.patch.patches ?? [];
  const newerKeys = new Set(waiting.map(patchDedupKey));
  const returned = failed.patches.filter((entry) => !newerKeys.has(patchDedupKey(entry)));
  return {
    patch: { ...(existing?.patch ?? failed), patches: [...returned, ...waiting] },
    selections: { ...existing?.selections, ...allSelected(returned) },
    issues: existing?.issues ?? [],
  };
}

const allSelected = (patches: readonly FieldPatchEntry[]): PendingPatchEntry["selections"] =>
  Object.fromEntries(patches.map(({ field }) => [field, true]));

function sceneGraphIssues({ field, action, data }: FieldPatchEntry): SceneGraphIssue[] {
  if (field !== "scene_graph" || action === "delete") return [];
  const graph = sceneGraphSchema.safeParse(data);
  if (graph.success) return validateSceneGraph(graph.data);
  console.warn("[creativeFields] scene_graph patch failed schema parse; validation skipped");
  return [];
}
