/*
 * Lays out the leader's settings as sections of one side view. The gear and skill sections are
 * components that get no props: they read the app store themselves, and this component only starts
 * the loading of what the skill section shows.
 */
import { useEffect } from "react";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { SideView } from "../panel/side-view";
import styles from "./agent-settings.module.css";
import { GearSettings } from "./gear-settings";
import { SkillPackages } from "./skill-packages";

/** Everything about the leader that is not said in each message. */
export function AgentSettings({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Runs once, on mounting. `void` drops the call's result, since React would take whatever an
  // effect returns for its cleanup function.
  useEffect(() => void useAppStore.getState().loadSkillPackages(), []);
  return (
    <SideView title={t("agent.settings")} onClose={onClose}>
      <section className={styles.section}>
        <h3>{t("agent.gearTitle")}</h3>
        <GearSettings />
      </section>
      <section className={styles.section}>
        <h3>{t("agent.skills")}</h3>
        <SkillPackages />
      </section>
      <section className={styles.section}>
        <h3>{t("agent.mcp")}</h3>
        <p>{t("agent.comingSoon")}</p>
      </section>
      <section className={styles.section}>
        <h3>{t("agent.plugins")}</h3>
        <p>{t("agent.comingSoon")}</p>
      </section>
    </SideView>
  );
}
