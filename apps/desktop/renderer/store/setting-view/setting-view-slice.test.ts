/*
 * Walks two projects through opening, changing and reopening, to show that each gets its own kept
 * view back and that unsound stored fields fall back one by one.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { runProjectResets } from "../project-reset";

it("builds on the kept view of each project, as far as it is sound", () => {
  installLocalStorage();
  const store = createAppStore({ listAgentSessions: async () => ({ sessions: [] }) } as unknown as BrimelDesktop);
  // The reset clears the hydrated path, so the next change or hydration reads the storage again.
  const open = (path: string) => {
    store.setState({ currentProject: { path, name: path, type: "novel" } });
    runProjectResets();
  };
  const view = () => store.getState().settingView;
  const keep = (path: string, stored: unknown) =>
    localStorage.setItem(`setting_view_state:${path}`, JSON.stringify(stored));
  // `constructor` is a name that plain objects inherit, yet it is no card type, so the filter
  // becomes `all` while `docs` survives.
  keep("/书/长夜", { selectedCardId: "", tab: "docs", typeFilter: "constructor" });
  keep("/书/晴日", ["docs"]);

  // The trailing slash leads to the same key as the path without it.
  open("/书/长夜/");
  store.getState().selectSettingCard("card-1");
  expect(view()).toEqual({ selectedCardId: "card-1", tab: "docs", typeFilter: "all" });
  open("/书/晴日");
  store.getState().hydrateSettingViewState();
  expect(view()).toEqual({ selectedCardId: null, tab: "cards", typeFilter: "all" });
  store.getState().setSettingTypeFilter("golden_finger");
  open("/书/长夜");
  store.getState().hydrateSettingViewState();
  expect(view()).toEqual({ selectedCardId: "card-1", tab: "docs", typeFilter: "all" });
});
