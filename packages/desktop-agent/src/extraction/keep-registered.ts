import type { PromiseAction } from "@tessary/shared-contracts";

/** A promise that is registered already only gets another beat: what the author has written of it stays. */
export function keepRegistered(action: PromiseAction, registeredIds: ReadonlySet<string>): PromiseAction[] {
  if (action.type !== "add_promise" || !registeredIds.has(action.promise.id)) return [action];
  const { promise, firstBeat } = action;
  return firstBeat ? [{ type: "add_beat", beat: { ...firstBeat, promiseId: promise.id } }] : [];
}
