import type { PromiseBeat, PromiseDerivedStage, PromiseEntry, PromiseStatus } from "./promise-records";

/** How far the given beats bring the promise. For its stage at a point of the story, pass the beats up to there. */
export function derivePromiseStage(promise: PromiseEntry, beats: readonly PromiseBeat[]): PromiseDerivedStage {
  const kinds = new Set(beats.filter((beat) => beat.promiseId === promise.id).map((beat) => beat.kind));
  if (kinds.has("payoff")) return "paid_off";
  if (kinds.has("advance") || kinds.has("setback")) return "echoed";
  return kinds.has("plant") ? "planted" : "unplanted";
}

/** The status that counts: the author's word, corrected by what the beats show. */
export function resolvePromiseFulfillment(promise: PromiseEntry, beats: readonly PromiseBeat[]): PromiseStatus {
  if (promise.status === "abandoned" || !promise.autoFulfill) return promise.status;
  if (beats.some((beat) => beat.kind === "payoff" && beat.promiseId === promise.id)) return "fulfilled";
  // The older ledger recorded fulfilments without naming the scene that paid them off.
  if (promise.source_type === "migrated_foreshadow") return promise.status;
  return "open";
}
