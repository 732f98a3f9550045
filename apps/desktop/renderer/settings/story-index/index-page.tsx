/*
 * Shows the state of the craft and the story index and lets the author rebuild either. Status and
 * progress live in the app store: the page asks for the status when it opens, asks again at
 * intervals while a rebuild or sweep is running, and hands each section its own part. Both
 * sections share the button, the warning, the tiles and the row for the model, so those parts rely
 * only on fields that both states have.
 */
import type { IndexStatus } from "@tessary/shared-contracts";
import { useEffect } from "react";
import { Button } from "../../kit/button";
import { SettingRow } from "../../kit/setting-row";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { SettingsBanner } from "../controls/settings-banner";
import { SettingsHeader } from "../controls/settings-header";
import { degradedLines } from "./degraded-lines";
import styles from "./index-page.module.css";

/**
 * Milliseconds between two requests for the status while work is under way.
 */
const POLL_MS = 2000;

/** The indexes that searches by meaning need. Both can always be built anew from what they were made of. */
export function KbIndexSettingsPage({ t }: { t: Lookup }) {
  const status = useAppStore((state) => state.indexStatus);
  const isLoading = useAppStore((state) => state.indexLoading);
  const rebuilding = useAppStore((state) => state.indexRebuilding);
  const hasProject = useAppStore((state) => state.currentProject !== null);
  // Taken without subscribing, as only the state above has to cause a render. Two effects depend
  // on `fetchIndexStatus`, so it must stay the same function, or they would start over.
  const { fetchIndexStatus, rebuildCraftIndex, rebuildStoryIndex } = useAppStore.getState();

  // Before the first answer there is no status, which counts as no sweep.
  const isSweeping = status?.sweepInflight === true;
  const isBusy = rebuilding !== null || isSweeping;
  // The `void` matters: an effect may return only a cleanup function, not the promise of the
  // request.
  useEffect(() => void fetchIndexStatus(), [fetchIndexStatus]);
  // Runs only while there is work, and the cleanup ends it when the work is done or the page is
  // left. A sweep is known from the status alone, so without polling this page would not ask
  // whether it has ended.
  useEffect(() => {
    if (!isBusy) return;
    const polling = setInterval(() => void fetchIndexStatus(), POLL_MS);
    return () => clearInterval(polling);
  }, [isBusy, fetchIndexStatus]);

  // Null before the first answer as well as when no model is configured.
  const configuredModelId = status?.embeddingConfiguredModelId ?? null;
  return (
    <>
      <SettingsHeader title={t("settings.kbIndex")} subtitle={t("kbIndex.pageSubtitle")} />
      {isLoading && !status && <p className={styles.loading}>{t("kbIndex.loading")}</p>}
      <CraftSection
        status={status?.craft}
        configuredModelId={configuredModelId}
        rebuilding={rebuilding === "craft" || isSweeping}
        onRebuild={() => void rebuildCraftIndex()}
        t={t}
      />
      <StorySection
        status={status?.story}
        configuredModelId={configuredModelId}
        hasProject={hasProject}
        rebuilding={rebuilding === "story" || isSweeping}
        onRebuild={() => void rebuildStoryIndex()}
        t={t}
      />
    </>
  );
}

interface SectionProps<Status> {
  /** Missing until the first answer. */
  status: Status | undefined;
  configuredModelId: string | null;
  /**
   * Also true during a sweep, which makes both sections busy, whereas a rebuild makes only its own
   * section so.
   */
  rebuilding: boolean;
  onRebuild: () => void;
  t: Lookup;
}

function CraftSection({ status, configuredModelId, rebuilding, onRebuild, t }: SectionProps<IndexStatus["craft"]>) {
  // A missing status counts as nothing pending, so the hint in the tile stays away until there is
  // an answer.
  const pending = status?.pending ?? 0;
  return (
    <section>
      <SettingsHeader
        title={t("kbIndex.craftTitle")}
        subtitle={t("kbIndex.craftSubtitle")}
        actions={<RebuildButton labelKey="kbIndex.rebuildCraft" rebuilding={rebuilding} onRebuild={onRebuild} t={t} />}
      />
      {!rebuilding && <DegradedBanner status={status} configuredModelId={configuredModelId} t={t} />}
      <div className={styles.tiles}>
        <CountTile label={t("kbIndex.count")} value={status?.count}>
          {pending > 0 && t("kbIndex.pendingHint", { n: pending })}
        </CountTile>
      </div>
      <ModelRow status={status} configuredModelId={configuredModelId} t={t} />
    </section>
  );
}

/**
 * Each name is both a field of the story status and the end of a text key under `kbIndex.`, so a
 * new one needs both. The tiles follow this order.
 */
const STORY_COUNTS = [
  "projectAssets",
  "assetCards",
  "settingMd",
  "chapterChunks",
  "chapterSummaries",
  "pending",
] as const;

/**
 * Without a project the button is disabled, and a hint takes the place of the warning, the counts
 * and the model, even if a status is at hand.
 */
function StorySection({
  hasProject,
  ...section
}: SectionProps<IndexStatus["story"]> & {
  hasProject: boolean;
}) {
  const { status, configuredModelId, rebuilding, onRebuild, t } = section;
  return (
    <section>
      <SettingsHeader
        title={t("kbIndex.storyTitle")}
        subtitle={t("kbIndex.storySubtitle")}
        actions={
          <RebuildButton
            labelKey="kbIndex.rebuildStory"
            disabled={!hasProject}
            rebuilding={rebuilding}
            onRebuild={onRebuild}
            t={t}
          />
        }
      />
      {hasProject ? (
        <>
          {!rebuilding && <DegradedBanner status={status} configuredModelId={configuredModelId} t={t} />}
          <div className={styles.tiles}>
            {STORY_COUNTS.map((count) => (
              <CountTile key={count} label={t(`kbIndex.${count}`)} value={status?.[count]} />
            ))}
          </div>
          <ModelRow status={status} configuredModelId={configuredModelId} t={t} />
        </>
      ) : (
        <p className={styles.hint}>{t("kbIndex.noProjectHint")}</p>
      )}
    </section>
  );
}

/**
 * The three picked fields do not depend on the type of the status, so `never` can fill its place.
 */
interface RebuildButtonProps extends Pick<SectionProps<never>, "rebuilding" | "onRebuild" | "t"> {
  labelKey: string;
  disabled?: boolean;
}

const RebuildButton = ({ labelKey, rebuilding, disabled, onRebuild, t }: RebuildButtonProps) => (
  <Button icon="refresh" busy={rebuilding} disabled={disabled} onClick={onRebuild}>
    {t(rebuilding ? "kbIndex.rebuilding" : labelKey)}
  </Button>
);

/** Searches find less than they could, and why. */
function DegradedBanner({
  status,
  configuredModelId,
  t,
}: Pick<SectionProps<VectorState>, "status" | "configuredModelId" | "t">) {
  // Covers a missing status too. The lines below can use their text key as React key, because no
  // key comes twice: at most one reason about models, one about pending entries, and the advice.
  if (!status?.degraded) return null;
  return (
    <SettingsBanner kind="warning" title={t("kbIndex.degradedTitle")}>
      {degradedLines({ ...status, configuredModelId }).map(({ key, values }) => (
        <span key={key} className={styles.reason}>
          {t(key, values)}
        </span>
      ))}
    </SettingsBanner>
  );
}

/**
 * A count that is not known yet is shown as 0. A condition that fails passes `false` as children,
 * which leaves out the small print.
 */
function CountTile({ label, value = 0, children }: { label: string; value?: number; children?: React.ReactNode }) {
  return (
    <div className={styles.tile}>
      <b>{value}</b>
      {label}
      {children && <small>{children}</small>}
    </div>
  );
}

/**
 * Picked from the craft status, but the story status is passed to the same components and has to
 * fit it as well.
 */
type VectorState = Pick<IndexStatus["craft"], "model" | "pending" | "degraded" | "storedModels">;

/** Which model made the vectors, or will make the first. Entries that still wait for theirs are not the same as having no model. */
function ModelRow({
  status,
  configuredModelId,
  t,
}: Pick<SectionProps<VectorState>, "status" | "configuredModelId" | "t">) {
  const { model, pending = 0 } = status ?? {};
  // Used only when no model is recorded, and pending entries come before the configured model.
  // With 3 pending the text tells of those 3; with 0 pending and "m" configured it is "m"; with
  // neither it says that there is no model. A recorded model "a" is shown as "a" even with entries
  // pending.
  const without =
    pending > 0 ? t("kbIndex.modelPending", { n: pending }) : (configuredModelId ?? t("kbIndex.modelNone"));
  return (
    <SettingRow label={t("kbIndex.model")}>
      <Tooltip label={model} placement="top">
        <span className={styles.model}>{model ?? without}</span>
      </Tooltip>
    </SettingRow>
  );
}
