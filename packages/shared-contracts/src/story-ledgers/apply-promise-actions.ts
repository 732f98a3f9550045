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
  const changed = actions.reduce(applyAction, registry);
  const beatsByPromise = groupByKey(changed.beats, (beat) => beat.promiseId);
  const promises = changed.promises.map((promise) => {
    const status = resolvePromiseFulfillment(promise, beatsByPromise.get(promise.id) ?? []);
    return status === promise.status ? promise : { ...promise, status };
  });
  return { ...changed, promises };
}

function applyAction(registry: PromiseRegistry, action: PromiseAction): PromiseRegistry {
  const { promises, beats } = registry;
  switch (action.type) {
    case "add_promise": {
      const { promise, firstBeat } = action;
      return {
        ...registry,
        promises: writePromise(promises, promise),
        beats: firstBeat ? upsertBeat(beats, normalizeBeat({ ...firstBeat, promiseId: promise.id })) : beats,
      };
    }
    case "add_beat":
      return { ...registry, beats: upsertBeat(beats, normalizeBeat(action.beat)) };
    case "update_beat": {
      const at = beats.findIndex((beat) => beat.id === action.beatId);
      const beat = beats[at];
      return beat ? { ...registry, beats: beats.with(at, { ...beat, ...givenFields(action.patch) }) } : registry;
    }
    case "remove_promise":
      return {
        ...registry,
        promises: removeAllByKey(promises, action.promiseId, (promise) => promise.id),
        beats: removeAllByKey(beats, action.promiseId, (beat) => beat.promiseId),
      };
    case "remove_beat":
      return { ...registry, beats: removeAllByKey(beats, action.beatId, (beat) => beat.id) };
  }
}

function writePromise(promises: PromiseEntry[], write: PromiseEntryWrite): PromiseEntry[] {
  const at = promises.findIndex((promise) => promise.id === write.id);
  return at === -1
    ? [...promises, promiseEntrySchema.parse(write)]
    : promises.with(at, promiseEntrySchema.parse({ ...promises[at], ...givenFields(write) }));
}

/** A beat without an id is known by its promise and scene. */
export function normalizeBeat(beat: PromiseBeatWrite): PromiseBeat {
  return promiseBeatSchema.parse({ ...beat, id: beat.id ?? `${beat.promiseId}::${beat.sceneRef}` });
}

/** A promise has one beat per scene: a second one replaces the first, whatever its kind. */
export function upsertBeat(beats: readonly PromiseBeat[], beat: PromiseBeat): PromiseBeat[] {
  return putBeat(beats, beat, (other) => other.promiseId === beat.promiseId && other.sceneRef === beat.sceneRef);
}
