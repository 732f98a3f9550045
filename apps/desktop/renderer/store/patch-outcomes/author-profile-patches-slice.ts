/*
 * Keeps the outcome of each settled author profile patch in the store, filled from storage when
 * the slice is created.
 */
import type { CreateSlice } from "../create-slice";
import { keepOutcome, loadOutcomes, type PatchOutcome, type PatchOutcomes } from "./kept-outcomes";

/** The notes for the author profile that the author has settled. */
export interface AuthorProfilePatchSlice {
  resolvedAuthorProfilePatches: PatchOutcomes;
  resolveAuthorProfilePatch(key: string, outcome: PatchOutcome): void;
}

const KEY = "resolvedAuthorProfilePatches";

export const createAuthorProfilePatchSlice: CreateSlice<AuthorProfilePatchSlice> = (set, get) => ({
  resolvedAuthorProfilePatches: loadOutcomes(KEY),
  // Storage is written before the state changes. A second outcome for the same key replaces the
  // first.
  resolveAuthorProfilePatch: (key, outcome) =>
    set({ resolvedAuthorProfilePatches: keepOutcome(KEY, get().resolvedAuthorProfilePatches, key, outcome) }),
});
