/*
 * Puts the front page together from its sections and owns what several of them share. The facts
 * about the world are worked out once here and go to both Figures and WorldSummary. A version
 * store made for the open project supplies the health tile, the list of versions and the state of
 * the save button. Other sections read the app store themselves.
 */
import { useEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import { Button } from "../kit/button";
import { ActionLine, Page, PageColumns } from "../kit/page";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { openWriting } from "../writing/open-chapter";
import { Activity } from "./activity";
import { Figures } from "./figures";
import { GenreContract } from "./genre-contract";
import { PhaseProgress } from "./phase-progress";
import { ProjectCard } from "./project-card";
import { summarizeWorld } from "./summarize-world";
import { createVersionHealth } from "./version-health";
import { WorkingStyleSection } from "./working-style";
import { WorldSummary } from "./world-summary";

/** The front page of the open project. */
export function OverviewPage() {
  const project = useAppStore((state) => state.currentProject);
  // Another path mounts a new Overview. That is needed because the version store below is bound to
  // the project that was open when it was made.
  return project && <Overview key={project.path} />;
}

function Overview() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const project = useAppStore((state) => state.currentProject);
  const assetCards = useAppStore((state) => state.creativeFields.asset_cards);
  const worldSetting = useAppStore((state) => state.creativeFields.world_setting);
  // Both inputs keep their identity while other parts of the store change, so typing a tag does
  // not summarize the world again.
  const world = useMemo(() => summarizeWorld(assetCards, worldSetting), [assetCards, worldSetting]);
  // The initializer runs on mount and not on later renders, so the versions and the timer state
  // survive them.
  const [versionHealth] = useState(() => createVersionHealth(useAppStore));
  const { versions, health, isSaving, follow, save } = useStore(versionHealth);
  // follow answers the function that stops it, which React calls as the cleanup when the page is
  // left.
  useEffect(follow, [follow]);
  const { setActivePage, setActiveSidebarPanel } = useAppStore.getState();

  return (
    <Page>
      {project && <ProjectCard project={project} />}
      <PageColumns>
        <GenreContract />
        <WorkingStyleSection />
      </PageColumns>
      <section>
        <ActionLine>
          <Button primary icon="edit_note" onClick={() => void openWriting()}>
            {t("overview.continueWriting")}
          </Button>
          <Button icon="account_tree" onClick={() => setActivePage("outline")}>
            {t("overview.openOutline")}
          </Button>
          <Button icon="history" onClick={() => setActiveSidebarPanel("timeline")}>
            {t("overview.openTimeline")}
          </Button>
          <Button icon="save" busy={isSaving} onClick={() => void save()}>
            {t(isSaving ? "overview.snapshotSaving" : "overview.saveSnapshot")}
          </Button>
        </ActionLine>
      </section>
      <Figures t={t} health={health} world={world} />
      <PhaseProgress t={t} />
      <PageColumns>
        <Activity t={t} versions={versions} />
        <WorldSummary t={t} world={world} />
      </PageColumns>
    </Page>
  );
}
