/*
 * Joins the window's slices into one zustand store. Each creator gets the same `set`, `get` and
 * `desktop`, and what it returns is spread into a single flat object, so that an action of one
 * slice reaches the fields and actions of the others through `get`. A slice has to stand in two
 * places: in `AppState`, which makes it visible to the types, and among the spreads in
 * `createAppStore`, which brings it to life. Named only in the interface, it fails the type check;
 * only spread, it works unseen by the types.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { create, type StoreApi, type UseBoundStore } from "zustand";
import { type AgentDiffSlice, createAgentDiffSlice } from "../agent-panel/pending/diff-slice";
import { type AgentSessionSlice, createAgentSessionSlice } from "./agent/session-slice";
import { type AgentSkillSlice, createAgentSkillSlice } from "./agent/skills-slice";
import { type ChapterDerivationSlice, createChapterDerivationSlice } from "./chapter-derivation/derivation-slice";
import { createWritingPageSlice, type WritingPageSlice } from "./chapter-derivation/writing-page-slice";
import { createNovelChapterSlice, type NovelChapterSlice } from "./chapter-files/chapter-slice";
import { type ChapterReviewSlice, createChapterReviewSlice } from "./chapter-review/review-slice";
import { type CraftSlice, createCraftSlice } from "./craft/craft-slice";
import { type CreativeFieldsSlice, createCreativeFieldsSlice } from "./creative-fields/fields-slice";
import { createDeconSlice, type DeconSlice } from "./deconstruction/deconstruction-slice";
import { createFileTabsSlice, type FileTabsSlice } from "./file-tabs/file-tabs-slice";
import { createImageGenSlice, type ImageGenSlice } from "./image-generation/image-generation-slice";
import { createInsightInteractionSlice, type InsightInteractionSlice } from "./insights/insights-slice";
import { createMaterialsSlice, type MaterialsSlice } from "./materials/materials-slice";
import { createTasksSlice, type TasksSlice } from "./outline-rewrite/outline-rewrite-slice";
import { createOutputSlice, type OutputSlice } from "./output/output-slice";
import { type CommandPaletteSlice, createCommandPaletteSlice } from "./panels/command-palette";
import { createEditorCommandSlice, type EditorCommandSlice } from "./panels/editor-command";
import { createNotificationSlice, type NotificationSlice } from "./panels/notifications";
import { createPanelsSlice, type PanelsSlice } from "./panels/panels-slice";
import { type AutoSaveSlice, createAutoSaveSlice } from "./project/auto-save";
import { createProjectSlice, type ProjectSlice } from "./project/project-slice";
import { createRecentProjectsSlice, type RecentProjectsSlice } from "./project/recent-projects";
import { createProposalsSlice, type ProposalsSlice } from "./proposals/proposals-slice";
import { createLintSlice, type LintSlice } from "./prose-lint/lint-slice";
import { createStructureSlice, type StructureSlice } from "./scene-graph/structure-slice";
import { createSettingSlice, type SettingSlice } from "./setting-view/setting-view-slice";
import { type AgentSettingsSlice, createAgentSettingsSlice } from "./skills/skill-packages";
import { createKbIndexSlice, type KbIndexSlice } from "./story-index/index-slice";
import { createStyleInputSlice, type StyleInputSlice } from "./style-input/style-input-slice";
import { type BackgroundTasksSlice, createBackgroundTasksSlice } from "./task-records/task-records-slice";
import { createUpdateSlice, type UpdateSlice } from "./updates/update-slice";
import { createSettingsSlice, type SettingsSlice } from "./user-preferences/settings-slice";
import { createWorldStateSlice, type WorldStateSlice } from "./world-state/world-state-slice";

/** Everything the window knows, side by side: each slice adds its fields and actions. */
export interface AppState
  extends ProjectSlice,
    SettingsSlice,
    PanelsSlice,
    TasksSlice,
    CreativeFieldsSlice,
    StructureSlice,
    FileTabsSlice,
    NovelChapterSlice,
    OutputSlice,
    RecentProjectsSlice,
    ImageGenSlice,
    BackgroundTasksSlice,
    UpdateSlice,
    CommandPaletteSlice,
    AgentSessionSlice,
    AgentSkillSlice,
    AgentDiffSlice,
    ChapterReviewSlice,
    AgentSettingsSlice,
    AutoSaveSlice,
    EditorCommandSlice,
    NotificationSlice,
    KbIndexSlice,
    InsightInteractionSlice,
    ProposalsSlice,
    LintSlice,
    StyleInputSlice,
    WorldStateSlice,
    SettingSlice,
    MaterialsSlice,
    CraftSlice,
    DeconSlice,
    WritingPageSlice,
    ChapterDerivationSlice {}

/**
 * A hook for components that can also be used outside them through `getState`, `setState` and
 * `subscribe`. `desktop` sits on the store itself and not in the state: no `set` can replace it,
 * and no selector sees it. `readonly` holds for the type checker only.
 */
export type AppStore = UseBoundStore<StoreApi<AppState>> & { readonly desktop: BrimelDesktop };

/** The order of the slices is the order in which their resets run when another project opens. */
export function createAppStore(desktop: BrimelDesktop): AppStore {
  // The creators run once, in this order, while the state does not exist yet: `get()` gives
  // undefined until the whole object is returned. A creator may therefore hand `get` on or use it
  // in actions and callbacks, but not read from it while it runs. Resets such as those in
  // `createSwitchSessionActions` are registered during this pass, so moving a line can change
  // their order. All names share one object: if two slices return the same one, the later spread
  // silently wins.
  const store = create<AppState>()((set, get) => ({
    ...createProjectSlice(set, get, desktop),
    ...createSettingsSlice(set, get, desktop),
    ...createPanelsSlice(set, get, desktop),
    ...createTasksSlice(set, get, desktop),
    ...createCreativeFieldsSlice(set, get, desktop),
    ...createStructureSlice(set, get, desktop),
    ...createFileTabsSlice(set, get, desktop),
    ...createNovelChapterSlice(set, get, desktop),
    ...createOutputSlice(set, get, desktop),
    ...createRecentProjectsSlice(set, get, desktop),
    ...createImageGenSlice(set, get, desktop),
    ...createBackgroundTasksSlice(set, get, desktop),
    ...createUpdateSlice(set, get, desktop),
    ...createCommandPaletteSlice(set, get, desktop),
    ...createAgentSessionSlice(set, get, desktop),
    ...createAgentSkillSlice(set, get, desktop),
    ...createAgentDiffSlice(set, get, desktop),
    ...createChapterReviewSlice(set, get, desktop),
    ...createAgentSettingsSlice(set, get, desktop),
    ...createAutoSaveSlice(set, get, desktop),
    ...createEditorCommandSlice(set, get, desktop),
    ...createNotificationSlice(set, get, desktop),
    ...createKbIndexSlice(set, get, desktop),
    ...createInsightInteractionSlice(set, get, desktop),
    ...createProposalsSlice(set, get, desktop),
    ...createLintSlice(set, get, desktop),
    ...createStyleInputSlice(set, get, desktop),
    ...createWorldStateSlice(set, get, desktop),
    ...createSettingSlice(set, get, desktop),
    ...createMaterialsSlice(set, get, desktop),
    ...createCraftSlice(set, get, desktop),
    ...createDeconSlice(set, get, desktop),
    ...createWritingPageSlice(set, get, desktop),
    ...createChapterDerivationSlice(set, get, desktop),
  }));
  // `Object.assign` adds the property to the hook and answers that same function. A spread into a
  // new object would copy the store's methods but could no longer be called as a hook. Each call
  // of `createAppStore` makes a separate state with the `desktop` given to it.
  return Object.assign(store, { desktop });
}
