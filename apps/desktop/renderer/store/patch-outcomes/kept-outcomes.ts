import { recordOf } from "@tessary/shared-contracts";
import { storage } from "../storage";

export type PatchOutcome = "applied" | "rejected";
/** By the key of the patch's card. */
export type PatchOutcomes = Readonly<Record<string, PatchOutcome>>;

export const loadOutcomes = (storageKey: string): PatchOutcomes =>
  Object.fromEntries(Object.entries(recordOf(storage.get(storageKey)) ?? {}).filter(isOutcome));

const isOutcome = (entry: [string, unknown]): entry is [string, PatchOutcome] =>
  entry[1] === "applied" || entry[1] === "rejected";

/** A settled card stays settled in every project and after a restart. */
export function keepOutcome(storageKey: string, outcomes: PatchOutcomes, key: string, outcome: PatchOutcome) {
  const changed: PatchOutcomes = { ...outcomes, [key]: outcome };
  storage.set(storageKey, changed);
  return changed;
}
