/*
 * Builds two tool handlers around promise_registry: one applies a list of actions, the other tells
 * which promises stand open or settled and where they were dealt with. Before an update is
 * applied, refuseTakenIds can refuse the list and withFreeBeatId drops beat ids that belong to
 * other beats. A query derives each status from the document, selects by filter and lets
 * latestPromises fit the text to the output limit. Both handlers read the field through
 * promiseUpdates.
 */
import {
  applyPromiseActions,
  type PromiseAction,
  type PromiseRegistry,
  promiseActionSchema,
  promiseRegistrySchema,
  promisesNow,
  type SceneGraph,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds, MOST_OUTPUT_CHARACTERS, refusal } from "../../workspace/tool-calls/tool-replies";
import { type ActionListTool, actionListTool } from "../field-updates/action-list-tool";
import type { ProjectedFieldNeeds } from "../field-updates/projected-field";
import { byReadingOrder } from "../field-updates/reading-order";
import { consultField } from "../field-updates/stored-field";
import { filterLabel } from "./filter-label";

const promiseUpdates: ActionListTool<"promise_registry", PromiseAction> = {
  toolId: "promise_ledger_update",
  field: "promise_registry",
  label: "Promise 台账",
  labelWithin: " Promise 台账",
  editReason: "Promise 涌现登记（emergence node 自动落盘，非人决策）",
  actionSchema: promiseActionSchema,
  valueSchema: promiseRegistrySchema,
  operations:
    "add_promise（promise 必填：id + title + summary；firstBeat 可选）/ add_beat（beat：promiseId + sceneRef + kind）/ update_beat（beatId + patch）/ remove_promise（promiseId）/ remove_beat（beatId）",
  invalidValue: {
    name: "台账",
    hint: "Promise 须完整（id + title + summary），节拍须完整（promiseId + sceneRef + kind）。",
  },
  refuse: refuseTakenIds,
  // Beat ids are checked against the registry as stored, not as earlier actions in the same list
  // would leave it.
  apply: (stored, actions) =>
    applyPromiseActions(
      stored,
      actions.map((action) => withFreeBeatId(stored, action)),
    ),
  applied: ({ value: { promises, beats } }) => ({
    output: `Promise 台账已生效（${promises.length} 条 Promise、${beats.length} 条节拍，已写入项目设定）。`,
    metadata: { ok: true, applied: true, promiseCount: promises.length, beatCount: beats.length },
  }),
  ready: ({ value: { promises, beats } }) => ({
    output: `Promise 台账更新已备好：调整后共 ${promises.length} 条 Promise、${beats.length} 条节拍。请在补丁面板审阅——确认后写入项目设定。`,
  }),
  failureHint: "涌现登记的操作已产出但未落盘（链继续）。",
};

/** Adding to a promise changes what is given. One that shares neither title nor summary with it is another promise. */
function refuseTakenIds({ promises }: PromiseRegistry, actions: readonly PromiseAction[]): string | undefined {
  // An id that this list also removes counts as free, wherever in the list the removal stands.
  const removed = new Set(actions.flatMap((action) => (action.type === "remove_promise" ? action.promiseId : [])));
  const taken = actions.flatMap((action) => {
    if (action.type !== "add_promise" || removed.has(action.promise.id)) return [];
    const { id, title, summary } = action.promise;
    const other = promises.find((promise) => promise.id === id);
    // Both must differ. With 灯/灯的来历 stored, the title 灯塔 and the same summary pass as an edit,
    // while 断剑 with another summary is refused.
    return other && other.title !== title && other.summary !== summary ? `"${id}"（${other.title}）` : [];
  });
  if (taken.length === 0) return undefined;
  return `这些 id 已经是别的伏笔：${taken.join("、")}。新伏笔请另选 id，整份重发；要改写已有的那条，一次只改 title 或 summary。`;
}

/** A beat is known by its promise and scene. Under an id that a model has chosen, it could replace that of another scene. */
function withFreeBeatId({ beats }: PromiseRegistry, action: PromiseAction): PromiseAction {
  // The promise id is passed separately because a first beat carries none of its own.
  const withFreeId = <Beat extends { id?: string; sceneRef: string }>(beat: Beat, promiseId: string): Beat => {
    const other = beats.find(({ id }) => id === beat.id);
    const isSame = !other || (other.promiseId === promiseId && other.sceneRef === beat.sceneRef);
    // Without an id the beat is named on applying: b1 claimed for scene s2 while it stands at s1
    // is stored as 灯::s2.
    return isSame ? beat : { ...beat, id: undefined };
  };
  if (action.type === "add_beat") return { ...action, beat: withFreeId(action.beat, action.beat.promiseId) };
  if (action.type !== "add_promise" || !action.firstBeat) return action;
  return { ...action, firstBeat: withFreeId(action.firstBeat, action.promise.id) };
}

/**
 * An empty or mistyped filter counts as not given, so sceneId 7 with episodeId e3 searches by
 * episode alone. The outer catch does the same for parameters that are no object at all, so a
 * query is not refused for its filters.
 */
const filter = z.string().min(1).optional().catch(undefined);
const filtersSchema = z.object({ sceneId: filter, episodeId: filter }).catch({});

/** What the story owes its readers, and in which scenes it has dealt with it. */
export function createPromiseTools(needs: ProjectedFieldNeeds): [toolId: string, handler: ToolHandler][] {
  const toolId = "query_promise";
  const query = checkedHandler(filtersSchema, async (filters, { projectDir }) => {
    const reading = await consultField(needs, projectDir, promiseUpdates);
    if (reading.state === "corrupt") return refusal(toolId, `Promise 台账无法读取：${reading.reason}`, "unreadable");
    // The derived status comes after the spread, so it overrides the one stored with the promise.
    const promises = promisesNow(reading.value, reading.document).map(({ promise, status }) => ({
      ...promise,
      status,
    }));
    const kept = selectPromises({ ...reading.value, promises }, filters);
    const counts = { promiseCount: kept.promises.length, beatCount: kept.beats.length };
    const metadata = { ok: true, ...counts, ...kept };
    // Both must be zero, since a beat whose promise has no record is still something found.
    if (counts.promiseCount + counts.beatCount === 0) {
      const label = filterLabel(filters);
      const output = label
        ? `未找到匹配的 Promise（filter: ${label}）。`
        : "项目尚未登记 Promise（promise_registry 为空）。";
      return { title: toolId, output, metadata };
    }
    return {
      title: `${toolId} (${counts.promiseCount} promise(s), ${counts.beatCount} beat(s))`,
      output: latestPromises(kept, reading.document.scene_graph),
      metadata,
    };
  });
  return [[toolId, query], actionListTool(needs, promiseUpdates)];
}

type Promises = Pick<PromiseRegistry, "promises" | "beats">;

function selectPromises(
  { promises, beats }: Promises,
  { sceneId, episodeId }: z.output<typeof filtersSchema>,
): Promises {
  if (!sceneId && !episodeId) return { promises, beats };
  const matching = beats.filter(
    (beat) => (!sceneId || beat.sceneRef === sceneId) && (!episodeId || beat.episodeId === episodeId),
  );
  // Under a filter, a promise is kept only if one of its beats matches, and its other beats are
  // left out.
  const owners = new Set(matching.map(({ promiseId }) => promiseId));
  return { promises: promises.filter(({ id }) => owners.has(id)), beats: matching };
}

/** Each promise with all its beats. Of a ledger too long for one answer, those that the story still owes. */
function latestPromises({ promises, beats }: Promises, graph: SceneGraph | undefined): string {
  // Runs from the beat read first to the one read last, with a promise repeated for each of its
  // beats.
  const told = byReadingOrder(beats, ({ sceneRef }) => sceneRef, graph).map(({ promiseId }) => promiseId);
  // A later entry overwrites an earlier one, so each promise ends at the place of its last beat:
  // 灯, 锁, 灯 gives 灯 2 and 锁 1.
  const lastTold = new Map(told.map((promiseId, place) => [promiseId, place]));
  // Ids found only on beats are added, so that beats without a recorded promise are not lost.
  const ids = [...new Set([...promises.map(({ id }) => id), ...told])];
  const open = new Set(promises.filter(({ status }) => status === "open").map(({ id }) => id));
  // The size check and the final answer both use this function, so what is measured is what gets
  // sent.
  const write = (kept: readonly string[]) => {
    const shown = new Set(kept);
    const whole = {
      promises: promises.filter(({ id }) => shown.has(id)),
      beats: beats.filter(({ promiseId }) => shown.has(promiseId)),
    };
    return JSON.stringify(whole, null, 2);
  };
  // Settled promises are dropped only if there are some, something else is still open, and the
  // whole exceeds the limit.
  const isTooLong = open.size > 0 && open.size < ids.length && write(ids).length > MOST_OUTPUT_CHARACTERS;
  const listed = isTooLong ? ids.filter((id) => open.has(id)) : ids;
  // What is kept is the end of the list, so the least wanted go first: settled before open, then
  // those untouched longest, with -1 for a promise that has no beat. The sort is in place and may
  // reorder ids itself, of which only the length is read afterwards.
  const list = latestWithinBounds(
    listed.sort(
      (one, other) =>
        Number(open.has(one)) - Number(open.has(other)) || (lastTold.get(one) ?? -1) - (lastTold.get(other) ?? -1),
    ),
    write,
    NARROWING,
  );
  return isTooLong
    ? `${list}\n（还欠着读者的都在这里；另有 ${ids.length - open.size} 条已了结，没有列出。${NARROWING}）`
    : list;
}

/**
 * Declared below its user, which works because latestPromises reads it only when called, after the
 * module has loaded.
 */
const NARROWING = "可传 sceneId 或 episodeId 缩小范围。";
