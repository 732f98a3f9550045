/*
 * Keeps the outcomes of setting document patches under a storage key of their own, so they never
 * mix with those of the author profile.
 */
import type { CreateSlice } from "../create-slice";
import { keepOutcome, loadOutcomes, type PatchOutcome, type PatchOutcomes } from "./kept-outcomes";

/** The edits of setting documents that the author has settled. */
export interface SettingMdPatchSlice {
  resolvedSettingMdPatches: PatchOutcomes;
  resolveSettingMdPatch(key: string, outcome: PatchOutcome): void;
}

const KEY = "resolvedSettingMdPatches";

export const createSettingMdPatchSlice: CreateSlice<SettingMdPatchSlice> = (set, get) => ({
  resolvedSettingMdPatches: loadOutcomes(KEY),
  // The map that was just stored also becomes the state, so both agree.
  resolveSettingMdPatch: (key, outcome) =>
    set({ resolvedSettingMdPatches: keepOutcome(KEY, get().resolvedSettingMdPatches, key, outcome) }),
});
