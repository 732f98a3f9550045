/*
 * Checks that settled outcomes outlive the store that took them, with three stores created in turn
 * over one local storage.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";

it("remembers settled patches over a restart, and no junk", () => {
  installLocalStorage();
  // The 7 is no outcome, so loading drops that entry, and the first store's save writes back only
  // "setting-md:1" and "setting-md:3".
  localStorage.setItem("resolvedSettingMdPatches", '{"setting-md:1":"applied","setting-md:2":7}');
  createAppStore({} as BrimelDesktop)
    .getState()
    .resolveSettingMdPatch("setting-md:3", "rejected");
  createAppStore({} as BrimelDesktop)
    .getState()
    .resolveAuthorProfilePatch("author-profile:1", "applied");
  expect(createAppStore({} as BrimelDesktop).getState()).toMatchObject({
    resolvedSettingMdPatches: { "setting-md:1": "applied", "setting-md:3": "rejected" },
    resolvedAuthorProfilePatches: { "author-profile:1": "applied" },
  });
});
