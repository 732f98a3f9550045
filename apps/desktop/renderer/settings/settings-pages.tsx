import type { ReactNode } from "react";
import type { IconName } from "../kit/icon";
import type { Lookup } from "../locales/translate";
import { ComingPage } from "../shell/coming";
import { ModelSettingsPage } from "./model-settings/model-page";
import { ResearchSettingsPage } from "./research/research-page";
import { KbIndexSettingsPage } from "./story-index/index-page";
import { AgentSettingsPage } from "./task-models/agent-page";

interface SettingsPage {
  id: string;
  icon: IconName;
  labelKey: string;
  view: (t: Lookup) => ReactNode;
}

const coming = (nameKey: string) => () => <ComingPage nameKey={nameKey} />;

/** The pages of the settings, in the order of their list. */
export const SETTINGS_PAGES = [
  { id: "general", icon: "tune", labelKey: "settings.general", view: coming("settings.general") },
  { id: "appearance", icon: "palette", labelKey: "settings.appearance", view: coming("settings.appearance") },
  { id: "writing", icon: "edit_note", labelKey: "settings.writing", view: coming("settings.writing") },
  { id: "model", icon: "hub", labelKey: "settings.modelConfig", view: (t) => <ModelSettingsPage t={t} /> },
  { id: "agent", icon: "smart_toy", labelKey: "settings.agent", view: (t) => <AgentSettingsPage t={t} /> },
  { id: "kb-index", icon: "database", labelKey: "settings.kbIndex", view: (t) => <KbIndexSettingsPage t={t} /> },
  {
    id: "research",
    icon: "travel_explore",
    labelKey: "settings.research",
    view: (t) => <ResearchSettingsPage t={t} />,
  },
  { id: "usage", icon: "monitoring", labelKey: "settings.usage", view: coming("settings.usage") },
  { id: "about", icon: "info", labelKey: "settings.about", view: coming("settings.about") },
] as const satisfies readonly SettingsPage[];

export type SettingsPageId = (typeof SETTINGS_PAGES)[number]["id"];
