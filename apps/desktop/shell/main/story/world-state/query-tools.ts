/*
 * Offers three tools that let a model read the world state: the folded state of one subject, the
 * slices with their patches, and the references to a subject. Each handler reads from `worldStore`
 * and answers a text for the model along with metadata that hold the data itself. Long texts are
 * cut by `latestWithinBounds`, which gets single entries and a function that renders those it
 * keeps. The helpers below prepare these entries and lines, and sort out which references still
 * hold.
 */
import {
  createSubjectRef,
  type FoldedState,
  findWorldRefsRequestSchema,
  getPath,
  type JsonValue,
  parsePointer,
  queryWorldSliceRequestSchema,
  queryWorldStateRequestSchema,
  type ReducedState,
  type WorldPatch,
} from "@tessary/shared-contracts";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { fitsConversation, latestWithinBounds, MOST_OUTPUT_CHARACTERS } from "../../workspace/tool-calls/tool-replies";
import { listLatestInTurns, listSlicesInTurns } from "./in-turns";
import { containsSubjectRef } from "./subject-references";
import type { ListedSlice, WorldRef } from "./world-listings";
import type { WorldStore } from "./world-store";
import { listedValue, outdatedNote, stateBlock, type WorldToolNeeds, worldTool } from "./world-tool";

const TOO_MANY_PATCHES = "（补丁太多，没有全部随结果保存。可传 subjectIds、episodeId、axes 或 at 缩小范围。）";

export function createWorldQueryTools(needs: WorldToolNeeds): [toolId: string, handler: ToolHandler][] {
  const { worldStore } = needs;
  return [
    worldTool(needs, {
      toolId: "query_world_state",
      parameters: queryWorldStateRequestSchema,
      failure: { output: "状态查询失败", reason: "reduce_failed" },
      subject: ({ subjectId }) => ({ subjectId }),
      work({ subjectId, at, attrs }, { projectId }) {
        const { state, issues } = worldStore.reduceWorldSubject(projectId, subjectId, at, { attrs });
        // Options that were not given are put down as null, since JSON drops keys that are
        // undefined.
        const asked = { subjectId, at: at ?? null, attrs: attrs ?? null };
        return {
          title: `query_world_state: ${subjectId}`,
          output: formatStateOutput(subjectId, { state, issues }) + outdatedNote(worldStore, projectId),
          metadata: { ok: true, ...asked, state, issues, issueCount: issues.length },
        };
      },
    }),
    worldTool(needs, {
      toolId: "query_world_slice",
      parameters: queryWorldSliceRequestSchema,
      failure: { output: "切面查询失败", reason: "list_failed" },
      async work({ axis, axes = [], latestOnly, ...request }, { projectId, sessionId }) {
        // Joins the two ways to name axes: `physical` with `["emotional"]` gives both, and neither
        // of them gives an empty list.
        const filter = { ...request, axis: axis ? [axis, ...axes] : axes };
        // Counts only when patches are asked for; without them the slices are listed directly and
        // `latestOnly` has no effect.
        const listWithPatches = latestOnly ? listLatestInTurns : listSlicesInTurns;
        const slices: ListedSlice[] = filter.withPatches
          ? await listWithPatches(worldStore, projectId, filter)
          : worldStore.listWorldSlices(projectId, filter);
        // Decides about the metadata alone: if the slices do not fit, they are passed on without
        // patches and the output says so. The text is bounded separately.
        const fits = fitsConversation(sessionId, slices);
        const heading = `## 切面 ${filter.at === undefined ? "" : `(≤ storyTime ${filter.at})`}`;
        const list = latestWithinBounds(
          listedChanges(slices),
          (kept) => [heading, ...changeLines(kept)].join("\n"),
          "可传 subjectIds、type、episodeId 或 at 缩小范围。",
        );
        return {
          title: `query_world_slice (${slices.length})`,
          output: slices.length === 0 ? "未找到匹配的切面。" : fits ? list : `${list}\n${TOO_MANY_PATCHES}`,
          metadata: {
            ok: true,
            count: slices.length,
            slices: fits ? slices : slices.map(({ patches, ...slice }) => slice),
          },
        };
      },
    }),
    worldTool(needs, {
      toolId: "find_world_refs",
      parameters: findWorldRefsRequestSchema,
      failure: { output: "引用反查失败", reason: "find_refs_failed" },
      subject: ({ subjectId }) => ({ subjectId }),
      work({ subjectId }, { projectId }) {
        const refs = worldStore.findWorldRefs(projectId, subjectId);
        const current = currentRefs(worldStore, projectId, subjectId, refs);
        const lines = current.map(
          (ref) => `- [${ref.storyTime}] ${ref.subjectId} @ ${ref.path} → ${JSON.stringify(ref.value)}`,
        );
        // Of 5 references with 2 that still hold, 3 are former. Title and metadata go on counting
        // all 5, and a subject with only former references is not answered as having none.
        const former = refs.length - current.length;
        const formerNote = former > 0 ? [`（另有 ${former} 处是从前的，后来变了。经过用 query_world_slice 查。）`] : [];
        return {
          title: `find_world_refs: ${subjectId} (${refs.length})`,
          output:
            refs.length === 0
              ? `没有发现指向 ${subjectId} 的引用。`
              : latestWithinBounds(
                  lines,
                  (kept) => [`## 指向 ${subjectId} 的引用`, ...kept, ...formerNote].join("\n"),
                  "可用 query_world_state 查单个主体的状态。",
                ),
          metadata: { ok: true, subjectId, count: refs.length, refs },
        };
      },
    }),
  ];
}

/** Whoever looks up who has the sword must not read everybody who ever had it. */
function currentRefs(
  worldStore: WorldStore,
  projectId: string,
  referredTo: string,
  refs: readonly WorldRef[],
): WorldRef[] {
  // A later entry with the same key replaces the earlier one, so of several references from one
  // path the last in `refs` is left.
  const latest = new Map(refs.map((ref) => [`${ref.subjectId} ${ref.path}`, ref]));
  const states = new Map<string, ReducedState>();
  return [...latest.values()].filter(({ subjectId, path }) => {
    // A subject may refer from several paths; its state is folded once and then taken from the
    // map.
    const state = states.get(subjectId) ?? worldStore.reduceWorldSubjectCheckpointed(projectId, subjectId).state;
    states.set(subjectId, state);
    // "-" adds to a list.
    const place = parsePointer(path)?.filter((segment) => segment !== "-") ?? [];
    // Looks into the present state rather than at the patch, because a later patch may have
    // replaced or removed the value. For `/items/-` the whole list `items` is searched, since the
    // place of the added entry is not known.
    return containsSubjectRef(getPath(state, place) as JsonValue, createSubjectRef(referredTo));
  });
}

function formatStateOutput(subjectId: string, { state, issues }: FoldedState): string {
  const output = `## ${subjectId} 当前状态\n${stateBlock(state, "可传 attrs 只看需要的几项；旧事也可用 query_story 查原文。")}`;
  return issues.length === 0 ? output : `${output}\n\n_⚠️ ${issues.length} 条 reduce issue（详见 metadata.issues）_`;
}

/**
 * `patch` is absent where a slice stands for itself, to be shown by its heading alone.
 */
interface ListedChange {
  slice: ListedSlice;
  patch?: WorldPatch;
}

/** More than a model is ever shown, whose lines have ten characters at the least. */
const MOST_LISTED_CHANGES = MOST_OUTPUT_CHARACTERS / 10;

/** A slice can hold more than a model takes, so each of its changes is an entry; those of the first slices never fit. */
function listedChanges(slices: readonly ListedSlice[]): ListedChange[] {
  let room = MOST_LISTED_CHANGES;
  // Goes from the last slice back, so that the room is spent on the latest. A slice is taken whole
  // even if it exceeds the room: with room for 100 and slices of 80, 50 and 30 patches, it falls
  // to 20, then to -30, and the third is listed without its patches. The patches are reversed too,
  // so that the final reversal restores the order of both.
  const latestFirst = slices.toReversed().flatMap((slice): ListedChange[] => {
    if (!slice.patches?.length || room <= 0) return [{ slice }];
    room -= slice.patches.length;
    return slice.patches.map((patch) => ({ slice, patch })).reverse();
  });
  return latestFirst.reverse();
}

/**
 * The heading comes wherever the slice differs from that of the entry before. If the earlier
 * changes of a slice were cut off, the first one kept still gets it.
 */
function changeLines(changes: readonly ListedChange[]): string[] {
  return changes.flatMap(({ slice, patch }, at) => [
    ...(changes[at - 1]?.slice === slice ? [] : [sliceLine(slice)]),
    ...(patch ? [patchLine(patch)] : []),
  ]);
}

function patchLine({ subjectId, path, op, value, summary }: WorldPatch): string {
  const change = op === "remove" ? "" : ` ${JSON.stringify(listedValue(value))}`;
  return `  - ${subjectId} ${path} ${op}${change}${summary ? ` — ${summary}` : ""}`;
}

/**
 * Absent parts are filtered out. An empty list of patches is still shown, as 0, unlike slices that
 * were read without patches. The number covers all patches of the slice, including those cut from
 * the text.
 */
function sliceLine({ storyTime, title, kind, summary, patches }: ListedSlice): string {
  return [
    `- [${storyTime}] ${title}`,
    kind && ` (${kind})`,
    summary && ` — ${summary}`,
    patches && ` · ${patches.length} patch(es)`,
  ]
    .filter(Boolean)
    .join("");
}
