/*
 * Holds the view of the setting page in the store and mirrors it to local storage under a key for
 * each project. Every setter goes through `change`, which first hydrates the kept view, then lays
 * the change over it, stores the result and publishes it. A project reset empties only the state
 * in memory, so the stored view is there when the project is opened again.
 */
import { type AssetCardType, assetCardTypeSchema, isFilledText, isRecord } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { normalizeProjectPathForCompare } from "../project/project-paths";
import { registerProjectReset } from "../project-reset";
import { storage } from "../storage";

export const CARD_TYPE_VALUES: readonly AssetCardType[] = assetCardTypeSchema.options;

export type SettingTypeFilter = "all" | "other" | AssetCardType;

/** Where the author stands in the setting page. It is kept for each project. */
export interface SettingView {
  selectedCardId: string | null;
  tab: "cards" | "docs";
  typeFilter: SettingTypeFilter;
}

export interface SettingSlice {
  settingView: SettingView;
  /** The project whose kept view `settingView` is. */
  settingViewHydratedPath: string | null;

  selectSettingCard(id: string | null): void;
  setSettingTab(tab: SettingView["tab"]): void;
  setSettingTypeFilter(filter: SettingTypeFilter): void;
  /** Brings back the view in which the author left the project. */
  hydrateSettingViewState(): void;
}

export const createSettingSlice: CreateSlice<SettingSlice> = (set, get) => {
  registerProjectReset(() => set(noView()));

  /** A change that comes before the page was ever shown builds on the kept view, not on the default one. */
  function change(changed: Partial<SettingView>) {
    // Hydration has to come before `settingView` is read: otherwise choosing a card right after
    // opening would overwrite a kept `docs` tab with the default `cards`. Without a project the
    // change is laid over the default view and is not stored.
    const path = get().currentProject?.path;
    get().hydrateSettingViewState();
    const settingView = { ...(path ? get().settingView : defaultView()), ...changed };
    if (path) storage.set(keyOf(path), settingView);
    set({ settingView });
  }

  return {
    ...noView(),
    selectSettingCard: (selectedCardId) => change({ selectedCardId }),
    setSettingTab: (tab) => change({ tab }),
    setSettingTypeFilter: (typeFilter) => change({ typeFilter }),

    hydrateSettingViewState() {
      const path = get().currentProject?.path;
      // A second call for the same project leaves the current view alone.
      if (!path || get().settingViewHydratedPath === path) return;
      // View and path are set together, so the path does not name a project whose view is not
      // loaded yet.
      set({ settingView: readView(storage.get(keyOf(path))), settingViewHydratedPath: path });
    },
  };
};

const defaultView = (): SettingView => ({ selectedCardId: null, tab: "cards", typeFilter: "all" });
const noView = () => ({ settingView: defaultView(), settingViewHydratedPath: null });

const keyOf = (projectPath: string) => `setting_view_state:${normalizeProjectPathForCompare(projectPath)}`;

/**
 * Each field is judged alone, so one bad value does not cost the others.
 */
function readView(stored: unknown): SettingView {
  if (!isRecord(stored)) return defaultView();
  return {
    selectedCardId: isFilledText(stored.selectedCardId) ? stored.selectedCardId : null,
    tab: stored.tab === "docs" ? "docs" : "cards",
    typeFilter: coerceSettingTypeFilter(stored.typeFilter),
  };
}

/**
 * `all` needs no check of its own, since whatever is not found ends there.
 */
export function coerceSettingTypeFilter(value: unknown): SettingTypeFilter {
  if (value === "other") return value;
  return CARD_TYPE_VALUES.find((type) => type === value) ?? "all";
}
