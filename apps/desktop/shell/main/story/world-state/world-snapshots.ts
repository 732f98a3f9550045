/*
 * Answers the `build_world_snapshot` tool with one of three projections: folded states, what
 * characters know, or signals about presence. Each reads the world store up to a cut in story time
 * and returns text for the model next to the same result as metadata. Long reads are split by
 * turns of the event loop, so that other work in the process gets its share. A conversation that
 * names no subjects and sets no cap is told as much as its output can hold; other state requests
 * go by their subjects and cap.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type BuildWorldSnapshotRequest,
  buildCognitionSnapshot,
  buildPresenceSignal,
  buildWorldSnapshotRequestSchema,
  type WorldPatch,
  type WorldSnapshotEntry,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { MOST_OUTPUT_CHARACTERS } from "../../workspace/tool-calls/tool-replies";
import { listPatchesInTurns } from "./in-turns";
import type { WorldStore } from "./world-store";
import { jsonBlock, listedState, outdatedNote, stateLabel, type WorldToolNeeds, worldTool } from "./world-tool";

/** A pure read: nothing is stored of what it folds. */
export function createSnapshotTool(needs: WorldToolNeeds): [toolId: string, handler: ToolHandler] {
  return worldTool(needs, {
    toolId: "build_world_snapshot",
    parameters: buildWorldSnapshotRequestSchema,
    failure: { output: "快照查询失败", reason: "snapshot_failed" },
    work: (request, { projectId, sessionId }) =>
      // Chapter runs ask without a conversation, and for no more than their prompts can hold.
      PROJECTIONS[request.projection ?? "state"](needs.worldStore, projectId, request, sessionId !== ""),
  });
}

type Projection = (
  worldStore: WorldStore,
  projectId: string,
  request: BuildWorldSnapshotRequest,
  isConversation: boolean,
) => Promise<ToolReply>;

const PROJECTIONS: Readonly<Record<"state" | "cognition" | "presence", Projection>> = {
  async state(worldStore, projectId, request, isConversation) {
    const { ats, at, subjectCap, attrs, before } = request;
    // `ats` wins over `at`. With neither, the single cut is undefined, which means the whole
    // story.
    const cuts = ats ?? [at];
    // Only here does the character budget apply. It is shared evenly: with three cuts each
    // snapshot may fill a third of the output, whatever the others leave unused.
    const wantsAll = isConversation && !request.subjectIds && subjectCap === undefined;
    const snapshots: WorldStateSnapshot[] = [];
    const blocks: string[] = [];
    for (const cut of cuts) {
      if (snapshots.length > 0) await nextTurn();
      const subjectIds = wantedSubjects(worldStore, projectId, { ...request, at: cut });
      const { snapshot, leftOut } = wantsAll
        ? await tellAll(worldStore, projectId, { ...request, at: cut }, MOST_OUTPUT_CHARACTERS / cuts.length)
        : {
            snapshot: worldStore.buildWorldSnapshotCheckpointed(projectId, cut, {
              subjectCap,
              attrs,
              before,
              subjectIds,
            }),
            leftOut: 0,
          };
      const ids = snapshot.subjects.map(({ subjectId }) => subjectId);
      // Chapter runs get the outdated episodes of the told subjects as metadata, per snapshot; a
      // conversation gets one note at the end of the text instead.
      const outdatedEpisodeIds = isConversation ? [] : worldStore.listOutdatedEpisodes(projectId, ids);
      snapshots.push({ ...snapshot, ...(outdatedEpisodeIds.length > 0 && { outdatedEpisodeIds }) });
      blocks.push(snapshotBlock(snapshot) + leftOutNote(leftOut));
    }
    return {
      title: `build_world_snapshot (${snapshots.length} snapshot(s))`,
      output: blocks.join("\n\n") + (isConversation ? outdatedNote(worldStore, projectId) : ""),
      metadata: { ok: true, projection: "state", count: snapshots.length, snapshots },
    };
  },

  async cognition(worldStore, projectId, request) {
    const { at, subjectCap } = request;
    const subjectIds = wantedSubjects(worldStore, projectId, request);
    // With named subjects only their own changes are read, one subject a turn. Otherwise the
    // cognitive changes of the whole project are gone through.
    const patches = subjectIds
      ? await listOwnPatchesInTurns(worldStore, projectId, subjectIds, request)
      : await listPatchesInTurns(worldStore, projectId, { at, axis: "cognitive" });
    // A list of names brings its own length as the cap, so a smaller `subjectCap` cuts none of
    // them off: with 5 named and a cap of 3, `wantedSubjects` returns all 5 and 5 is passed on.
    const snapshot = buildCognitionSnapshot(patches, subjectIds ? subjectIds.length : subjectCap);
    const told = { ok: true, projection: "cognition", at: at ?? null };
    // Nothing known yet is a valid answer, not a failure: `ok` stays true and the snapshot is
    // null.
    if (!snapshot) {
      return {
        title: "build_world_snapshot (cognition)",
        output: `暂无认知状态数据（${stateLabel(at)} 前无 cognitive patches）。`,
        metadata: { ...told, characterCount: 0, snapshot: null },
      };
    }
    const characterCount = snapshot.characters.length;
    return {
      title: `build_world_snapshot (cognition, ${characterCount} character(s))`,
      output: `## ${stateLabel(at)} 角色认知快照\n${jsonBlock(snapshot)}`,
      metadata: { ...told, characterCount, snapshot },
    };
  },

  async presence(worldStore, projectId, { at }) {
    // Both axes are needed, as a signal sets the scene that gives evidence of a fact against the
    // scene where the character is present. Of the request only `at` counts here.
    const patches = await listPatchesInTurns(worldStore, projectId, { at, axis: ["cognitive", "physical"] });
    const signals = buildPresenceSignal(patches);
    const lines = signals.map(
      ({ characterSubjectId, storyTime, factPath, evidenceSceneId, presenceSceneId }) =>
        `- ${characterSubjectId} @ storyTime ${storyTime}: fact ${factPath} 证据场 ${evidenceSceneId} ≠ 在场 ${presenceSceneId}`,
    );
    return {
      title: `build_world_snapshot (presence, ${signals.length} signal(s))`,
      output:
        lines.length > 0
          ? [`## ${stateLabel(at)} 在场性预筛信号`, ...lines].join("\n")
          : `无在场性预筛信号（${stateLabel(at)}：无 evidenceSceneId cognitive / 无 physical 在场数据 / 无可疑）。`,
      metadata: { ok: true, projection: "presence", at: at ?? null, count: signals.length, signals },
    };
  },
};

/** Folded without a pause for other work. */
const SUBJECTS_A_TURN = 10;
/** In characters: heading and note of a snapshot. */
const FRAME = 300;

/** As many subjects as fit, those that appear first in the story first. */
async function tellAll(
  worldStore: WorldStore,
  projectId: string,
  { at, attrs, before }: BuildWorldSnapshotRequest,
  mostCharacters: number,
): Promise<{ snapshot: WorldStateSnapshot; leftOut: number }> {
  // The sort is stable and the store lists by id, so subjects first seen at the same story time
  // stay in id order.
  const ids = worldStore
    .listWorldSubjects(projectId)
    .filter(({ firstSeenStoryTime }) => at === undefined || firstSeenStoryTime <= at)
    .sort((one, other) => one.firstSeenStoryTime - other.firstSeenStoryTime)
    .map(({ id }) => id);
  const snapshot: WorldStateSnapshot = { ...(at !== undefined && { at }), subjects: [] };
  let characters = FRAME;
  for (let place = 0; place < ids.length; place += SUBJECTS_A_TURN) {
    const subjectIds = ids.slice(place, place + SUBJECTS_A_TURN);
    const { subjects } = worldStore.buildWorldSnapshotCheckpointed(projectId, at, { subjectIds, attrs, before });
    for (const { state, ...told } of subjects) {
      // Shortened before it is measured, so that the length counted is that of the line
      // `snapshotBlock` prints. The 1 added below is for the line break.
      const subject = { ...told, state: listedState(state) };
      characters += subjectLine(subject).length + 1;
      // Stops at the first subject that does not fit, even if a later one would. That subject
      // counts as left out too: of 25 ids, overflowing at index 12 leaves out 25 - 12 = 13.
      if (characters > mostCharacters) return { snapshot, leftOut: ids.length - ids.indexOf(subject.subjectId) };
      snapshot.subjects.push(subject);
    }
    await nextTurn();
  }
  return { snapshot, leftOut: 0 };
}

const leftOutNote = (count: number): string =>
  count > 0 ? `\n（内容过长：还有 ${count} 个主体未列出。可传 subjectIds 指定，或传 attrs 只看需要的状态。）` : "";

/** Those asked for, filled up with whoever changed last. Nothing where nobody is named: then the first ones are told. */
function wantedSubjects(
  worldStore: WorldStore,
  projectId: string,
  { subjectIds, subjectCap = 0, at, before }: BuildWorldSnapshotRequest,
): string[] | undefined {
  // Without a cap the default of 0 returns the named subjects as they are. A cap only ever adds to
  // them, it never shortens the list.
  if (!subjectIds || subjectIds.length >= subjectCap) return subjectIds;
  // Asks for a full cap's worth, since some may be named already. With a and b named, a cap of 4
  // and b, c, d, e changed last, the set holds a, b, c, d, e and the cut leaves a, b, c, d.
  const others = worldStore.listLastChangedSubjects(projectId, subjectCap, at, before);
  return [...new Set([...subjectIds, ...others])].slice(0, subjectCap);
}

async function listOwnPatchesInTurns(
  worldStore: WorldStore,
  projectId: string,
  subjectIds: readonly string[],
  { at, before }: BuildWorldSnapshotRequest,
): Promise<WorldPatch[]> {
  // `before` is a place among the episodes at story time `at`, so it means nothing without one;
  // unless both are given, only `at` limits the read.
  const place = at === undefined || before === undefined ? undefined : { storyTime: at, episodeIndex: before };
  const patches: WorldPatch[] = [];
  for (const subjectId of subjectIds) {
    // A hero's thousands of changes alone take some 20 ms.
    await nextTurn();
    const own = worldStore.listWorldPatchWindow(projectId, subjectId, undefined, at, place).patches;
    // The window holds all axes, hence the filter. The result runs subject by subject in the order
    // asked, not in story order throughout.
    patches.push(...own.filter(({ axis }) => axis === "cognitive"));
  }
  return patches;
}

function snapshotBlock({ at, subjects }: WorldStateSnapshot): string {
  const lines = subjects.map(subjectLine);
  const heading = `## ${stateLabel(at)} 世界状态快照（${subjects.length} subjects）`;
  return [heading, ...(lines.length > 0 ? lines : ["_该截断点前无已建立状态。_"])].join("\n");
}

/**
 * Serves both for measuring in `tellAll` and for printing, so a change to the format keeps the
 * budget right.
 */
function subjectLine({ subjectId, state, issueCount }: WorldSnapshotEntry): string {
  const issues = issueCount > 0 ? ` _⚠️ ${issueCount} issue(s)_` : "";
  return `- ${subjectId}: ${JSON.stringify(state)}${issues}`;
}
