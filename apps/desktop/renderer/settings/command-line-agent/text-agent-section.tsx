/*
 * Shows the state of the text agent's file and lets the author turn the feature on or off, write
 * the file anew or check again. `useStatusSection` runs the first read when the section appears,
 * and both that read and every change pass their answer through `hold` into the one `status`
 * state. Until a first answer has arrived the section shows either the reading line or the failure
 * with a retry button. After that it renders from the last known status, even if a later read
 * brings nothing.
 */
import type { AgyTextAgentStatusView } from "@tessary/shared-contracts";
import { useCallback, useState } from "react";
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { StateChip, type StateTone } from "../controls/state-chip";
import { changeTextAgent, fetchAgyTextAgentStatus } from "./change-text-agent";
import styles from "./command-line-agent.module.css";
import { Fact, Obstacle, PathOf, ReadingStatus, UnreadableStatus } from "./status-parts";
import { useStatusSection } from "./use-status-section";

/**
 * The record is keyed by the whole `fileState` union, so a new state does not compile until it has
 * a tone and a label here. `foreign` has no note because the section shows an `Obstacle` for it
 * instead.
 */
const FILE_STATES: Record<AgyTextAgentStatusView["fileState"], { tone: StateTone; label: string; note?: string }> = {
  current: { tone: "positive", label: "agyTextAgent.stateCurrent", note: "agyTextAgent.noteCurrent" },
  stale: { tone: "warning", label: "agyTextAgent.stateStale", note: "agyTextAgent.noteStale" },
  missing: { tone: "neutral", label: "agyTextAgent.stateMissing", note: "agyTextAgent.noteMissing" },
  foreign: { tone: "conflict", label: "agyTextAgent.stateForeign" },
};

/** What is known stays while nobody can tell anything newer. */
const hold = (keep: (status: AgyTextAgentStatusView) => void, answer: AgyTextAgentStatusView | null) =>
  answer && keep(answer);

/** The file that gives the command-line agent its manner in plain-text calls. */
export function AgyTextAgentSection({ t }: { t: Lookup }) {
  const { desktop } = useAppStore;
  const [status, setStatus] = useState<AgyTextAgentStatusView | null>(null);
  // The empty dependency list keeps this function the same between renders. `useStatusSection`
  // builds `load` from it and runs an effect whenever `load` changes, so a new function on each
  // render would start a new read each time.
  const readStatus = useCallback(async () => hold(setStatus, await fetchAgyTextAgentStatus(useAppStore.desktop)), []);
  const { isLoading, isBusy, load, change } = useStatusSection(readStatus, t);

  // `status` is null until a read or change has answered. A recheck that fails later does not come
  // back here, because `hold` leaves the earlier status in place.
  if (!status) {
    if (isLoading) return <ReadingStatus>{t("agyTextAgent.loading")}</ReadingStatus>;
    return (
      <UnreadableStatus
        title={t("agyTextAgent.sectionTitle")}
        text={t("agyTextAgent.statusFailed")}
        again={t("agyTextAgent.recheck")}
        onAgain={load}
      />
    );
  }

  // Makes a click handler for one named change. The name's type is taken from `changeTextAgent`,
  // so the two cannot drift apart. `change` ignores a second call while `isBusy` is set, and an
  // empty answer keeps the old status.
  const run = (name: Parameters<typeof changeTextAgent>[1]) => () =>
    void change(async (tell) => hold(setStatus, await changeTextAgent(desktop, name, tell)));
  const { enabled, fileState } = status;
  const file = FILE_STATES[fileState];
  // Being turned off outweighs the file's own state: a stale file with `enabled` false shows the
  // disabled note, not the stale one.
  const note = enabled ? file.note : "agyTextAgent.disabledNote";
  return (
    <section>
      <SettingsHeader
        title={t("agyTextAgent.sectionTitle")}
        subtitle={t("agyTextAgent.sectionSubtitle")}
        actions={
          <StateChip tone={enabled ? "positive" : "neutral"}>
            {t(enabled ? "agyTextAgent.stateEnabled" : "agyTextAgent.stateDisabled")}
          </StateChip>
        }
      />
      <ul className={styles.disclosures}>
        <li>{t("agyTextAgent.disclosureFile")}</li>
        <li>{t("agyTextAgent.disclosureReconcile")}</li>
        <li>{t("agyTextAgent.disclosureDisable")}</li>
        <li>{t("agyTextAgent.disclosureIndependent")}</li>
      </ul>
      <Fact label={t("agyTextAgent.filePathLabel")}>
        <PathOf path={status.agentFilePath} />
      </Fact>
      <Fact label={t("agyTextAgent.fileStateLabel")}>
        <StateChip tone={file.tone}>{t(file.label)}</StateChip>
      </Fact>
      {note && <p className={styles.note}>{t(note)}</p>}
      {fileState === "foreign" && (
        <Obstacle
          title={t("agyTextAgent.foreignTitle")}
          names={[status.agentFilePath]}
          hint={t("agyTextAgent.foreignHint")}
          actions={
            <Button small disabled={isBusy} onClick={load}>
              {t("agyTextAgent.recheck")}
            </Button>
          }
        />
      )}
      {status.shadowedBy.length > 0 && (
        <Obstacle title={t("agyTextAgent.shadowTitle")} names={status.shadowedBy} hint={t("agyTextAgent.shadowHint")} />
      )}
      <div className={styles.actions}>
        {enabled && (fileState === "missing" || fileState === "stale") && (
          <Button disabled={isBusy} onClick={run("writeNow")}>
            {t("agyTextAgent.writeNow")}
          </Button>
        )}
        <Button disabled={isBusy} onClick={run(enabled ? "turnOff" : "turnOn")}>
          {t(enabled ? "agyTextAgent.disable" : "agyTextAgent.enable")}
        </Button>
      </div>
    </section>
  );
}
