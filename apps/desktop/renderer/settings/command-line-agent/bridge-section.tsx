/*
 * Shows whether the bridge is allowed and offers the one action that fits its state. The status
 * lives in the bridge store: readStatus fills it, and the functions from change-bridge replace or
 * refresh it after a change. Two tables keyed by the state then choose the chip, the note and the
 * button, so the markup itself hardly branches. useStatusSection runs the loading and the changes
 * and supplies the busy flags.
 */
import type { AgyBridgeStatusView } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { requestConfirm } from "../../shell/dialogs/request-confirm";
import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { StateChip, type StateTone } from "../controls/state-chip";
import { authorizeBridge, turnOffBridge } from "./change-bridge";
import styles from "./command-line-agent.module.css";
import { Fact, Obstacle, PathOf, ReadingStatus, UnreadableStatus } from "./status-parts";
import { useStatusSection } from "./use-status-section";

/**
 * Typed by the state, so a new state does not compile until it has an entry here and among the
 * actions below. The labels are keys and are translated when rendered.
 */
const STATES: Record<AgyBridgeStatusView["state"], { tone: StateTone; label: string; note?: string }> = {
  ok: { tone: "positive", label: "agyBridge.stateOk", note: "agyBridge.okNote" },
  conflict: { tone: "conflict", label: "agyBridge.stateConflict" },
  "missing-consent": {
    tone: "neutral",
    label: "agyBridge.stateMissingConsent",
    note: "agyBridge.missingConsentNote",
  },
  declined: { tone: "neutral", label: "agyBridge.stateDeclined", note: "agyBridge.declinedNote" },
};

/**
 * Defined outside the component, so the hook gets the same function in each render.
 */
const readStatus = () => useAgyBridgeStore.getState().refreshStatus(useAppStore.desktop);

/** Whether models behind the command-line agent may use the writing tools. */
export function AgyBridgeSection({ t }: { t: Lookup }) {
  const { desktop } = useAppStore;
  const status = useAgyBridgeStore((state) => state.status);
  const { isLoading, isBusy, load, change } = useStatusSection(readStatus, t);

  // A missing status means either that it is still being read or that the reading failed;
  // isLoading tells the two apart. Once there is a status, it stays on screen during later
  // readings.
  if (!status) {
    if (isLoading) return <ReadingStatus>{t("agyBridge.loading")}</ReadingStatus>;
    return (
      <UnreadableStatus
        title={t("agyBridge.sectionTitle")}
        text={t("agyBridge.statusFailed")}
        again={t("agyBridge.recheck")}
        onAgain={load}
      />
    );
  }

  async function turnOff() {
    const isConfirmed = await requestConfirm({
      title: t("agyBridge.revokeConfirmTitle"),
      message: t("agyBridge.revokeConfirmBody"),
      confirmLabel: t("agyBridge.revoke"),
      variant: "danger",
    });
    // The question comes before change, so the section is not busy while the dialog is open, and a
    // refusal starts nothing.
    if (isConfirmed) await change((tell) => turnOffBridge(desktop, tell));
  }
  const authorize = () => void change((tell) => authorizeBridge(desktop, tell));
  // A conflict offers only another reading: the consent is not what stands in the way. From
  // "missing-consent" and "declined" the same request is sent, under different labels.
  const actions: Record<AgyBridgeStatusView["state"], [label: string, run: () => void]> = {
    ok: ["agyBridge.revoke", () => void turnOff()],
    conflict: ["agyBridge.recheck", load],
    "missing-consent": ["agyBridge.authorize", authorize],
    declined: ["agyBridge.reauthorize", authorize],
  };
  const { tone, label, note } = STATES[status.state];
  const [action, run] = actions[status.state];
  return (
    <section>
      <SettingsHeader
        title={t("agyBridge.sectionTitle")}
        subtitle={t("agyBridge.sectionSubtitle")}
        actions={<StateChip tone={tone}>{t(label)}</StateChip>}
      />
      <Fact label={t("agyBridge.homeRootLabel")}>
        <PathOf path={status.homeRoot} />
      </Fact>
      {status.state === "conflict" && (
        <Obstacle
          title={t("agyBridge.conflictTitle")}
          names={status.conflicts}
          unnamed={t("agyBridge.conflictReasonUnavailable")}
          hint={t("agyBridge.conflictHint")}
        />
      )}
      {note && <p className={styles.note}>{t(note)}</p>}
      <div className={styles.actions}>
        <Button busy={isBusy} onClick={run}>
          {t(action)}
        </Button>
      </div>
    </section>
  );
}
