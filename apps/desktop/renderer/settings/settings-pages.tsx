/*
 * Holds the table from which the settings dialog draws both its list and its content. An entry
 * joins an id, an icon and the key of a label to a function that draws the page, and the type of
 * valid ids is derived from the entries. A new page therefore needs an entry here and no change in
 * the dialog.
 */
import type { ReactNode } from "react";
import type { IconName } from "../kit/icon";
import type { Lookup } from "../locales/translate";
import { AboutSettingsPage } from "./about/about-page";
import { ModelSettingsPage } from "./model-settings/model-page";
import { ResearchSettingsPage } from "./research/research-page";
import { KbIndexSettingsPage } from "./story-index/index-page";
import { AgentSettingsPage } from "./task-models/agent-page";
import { UsageSettingsPage } from "./usage/usage-page";
import { AppearanceSettingsPage } from "./user-preferences/appearance-page";
import { GeneralSettingsPage } from "./user-preferences/general-page";
import { WritingSettingsPage } from "./user-preferences/writing-page";

interface SettingsPage {
  /**
   * Has to be unique: the dialog finds the page by it and uses it as a React key.
   */
  id: string;
  icon: IconName;
  labelKey: string;
  /**
   * A function, not a ready element, so that a page is made only when it is shown, with the
   * translator of that moment.
   */
  view: (t: Lookup) => ReactNode;
}

/** The pages of the settings, in the order of their list. */
export const SETTINGS_PAGES = [
  { id: "general", icon: "tune", labelKey: "settings.general", view: (t) => <GeneralSettingsPage t={t} /> },
  { id: "appearance", icon: "palette", labelKey: "settings.appearance", view: (t) => <AppearanceSettingsPage t={t} /> },
  { id: "writing", icon: "edit_note", labelKey: "settings.writing", view: (t) => <WritingSettingsPage t={t} /> },
  { id: "model", icon: "hub", labelKey: "settings.modelConfig", view: (t) => <ModelSettingsPage t={t} /> },
  { id: "agent", icon: "smart_toy", labelKey: "settings.agent", view: (t) => <AgentSettingsPage t={t} /> },
  { id: "kb-index", icon: "database", labelKey: "settings.kbIndex", view: (t) => <KbIndexSettingsPage t={t} /> },
  {
    id: "research",
    icon: "travel_explore",
    labelKey: "settings.research",
    view: (t) => <ResearchSettingsPage t={t} />,
  },
  { id: "usage", icon: "monitoring", labelKey: "settings.usage", view: (t) => <UsageSettingsPage t={t} /> },
  { id: "about", icon: "info", labelKey: "settings.about", view: (t) => <AboutSettingsPage t={t} /> },
] as const satisfies readonly SettingsPage[];

/**
 * A union of the literal ids. It depends on `as const satisfies`, which checks the entries without
 * widening them; a plain `SettingsPage[]` annotation would leave just `string`.
 */
export type SettingsPageId = (typeof SETTINGS_PAGES)[number]["id"];
