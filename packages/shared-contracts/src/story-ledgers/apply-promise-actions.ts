import { givenFields } from "../record-rules/given-fields";
import { groupByKey, removeAllByKey } from "../record-rules/keyed-list";
import { resolvePromiseFulfillment } from "./promise-progress";
import {
  type PromiseAction,
  type PromiseBeat,
  type PromiseBeatWrite,
  type PromiseEntry,
  type PromiseEntryWrite,
  type PromiseRegistry,
  promiseBeatSchema,
  promiseEntrySchema,
} from "./promise-records";
import { putBeat } from "./put-beat";

/** Applies the actions, then brings the status of every promise, touched or not, in line with its beats. */
export function applyPromiseActions(registry: PromiseRegistry, actions: readonly PromiseAction[]): PromiseRegistry {
  // One copy serves the whole batch: a long story has tens of thousands of beats.
  const draft = { ...registry, promises: [...registry.promises], beats: [...registry.beats] };
  for (const action of actions) applyAction(draft, action);

  const beatsByPromise = groupByKey(draft.beats, (beat) => beat.promiseId);
  const promises = draft.promises.map((promise) => {
    const status = resolvePromiseFulfillment(promise, beatsByPromise.get(promise.id) ?? []);
    return status === promise.status ? promise : { ...promise, status };
  });
  return { ...draft, promises };
}

function applyAction(draft: PromiseRegistry, action: PromiseAction): void {
  switch (action.type) {
    case "add_promise": {
      const { promise, firstBeat } = action;
      writePromise(draft.promises, promise);
      if (firstBeat) writeBeat(draft.beats, normalizeBeat({ ...firstBeat, promiseId: promise.id }));
      break;
    }
    case "add_beat":
      writeBeat(draft.beats, normalizeBeat(action.beat));
      break;
    case "update_beat": {
      const at = draft.beats.findIndex((beat) => beat.id === action.beatId);
      const beat = draft.beats[at];
      if (beat) draft.beats[at] = { ...beat, ...givenFields(action.patch) };
      break;
    }
    case "remove_promise":
      draft.promises = removeAllByKey(draft.promises, action.promiseId, (promise) => promise.id);
      draft.beats = removeAllByKey(draft.beats, action.promiseId, (beat) => beat.promiseId);
      break;
    case "remove_beat":
      draft.beats = removeAllByKey(draft.beats, action.beatId, (beat) => beat.id);
      break;
  }
}

function writePromise(promises: PromiseEntry[], write: PromiseEntryWrite): void {
  const at = promises.findIndex((promise) => promise.id === write.id);
  if (at === -1) promises.push(promiseEntrySchema.parse(write));
  else promises[at] = promiseEntrySchema.parse({ ...promises[at], ...givenFields(write) });
}

/** A promise has one beat per scene: a second one replaces the first, whatever its kind. */
function writeBeat(beats: PromiseBeat[], beat: PromiseBeat): void {
  putBeat(beats, beat, (other) => other.promiseId === beat.promiseId && other.sceneRef === beat.sceneRef);
}

/** A beat without an id is known by its promise and scene. */
export function normalizeBeat(beat: PromiseBeatWrite): PromiseBeat {
  return promiseBeatSchema.parse({ ...beat, id: beat.id ?? `${beat.promiseId}::${beat.sceneRef}` });
}

/** The beats with one more, or with one replaced. */
export function upsertBeat(beats: readonly PromiseBeat[], beat: PromiseBeat): PromiseBeat[] {
  const next = [...beats];
  writeBeat(next, beat);
  return next;
}
