/*
 * Puts a settings header above the model assignment sections and hands both the same lookup; it
 * keeps no state itself.
 */
import type { Lookup } from "../../locales/translate";
import { SettingsHeader } from "../controls/settings-header";
import { ModelAssignmentSections } from "./model-assignment-sections";

export function AgentSettingsPage({ t }: { t: Lookup }) {
  return (
    <>
      <SettingsHeader title={t("settings.agent")} subtitle={t("settings.agentSubtitle")} />
      <ModelAssignmentSections t={t} />
    </>
  );
}
