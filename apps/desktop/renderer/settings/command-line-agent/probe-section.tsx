/*
 * Shows one row per command-line key with the result of its last probe and a button for a new one.
 * Known results are fetched when the set of keys changes; a probe then replaces the entry of its
 * own key. Results and running probes are both kept by key id, so several keys can be probed side
 * by side.
 */
import { type CliProbeSnapshot, errorMessage } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { StateChip } from "../controls/state-chip";
import { fetchCliProbeStatus, runCliProbe } from "../provider-requests";
import styles from "./command-line-agent.module.css";
import { statusTextOf, toneOf } from "./probe-result";

interface AgyProbeSectionProps {
  cliKeys: readonly { id: string; name: string }[];
  t: Lookup;
}

/** Whether the logins of the command-line agent still work. */
export function AgyProbeSection({ cliKeys, t }: AgyProbeSectionProps) {
  const [snapshots, setSnapshots] = useState<Readonly<Record<string, CliProbeSnapshot>>>({});
  const [probing, setProbing] = useState<readonly string[]>([]);

  // The ids as one string compare by value. The array itself may be a new one in each render,
  // which would fetch again every time.
  const keyIds = JSON.stringify(cliKeys.map(({ id }) => id));
  // biome-ignore lint/correctness/useExhaustiveDependencies: other keys have other results
  useEffect(() => {
    // Cleared on unmount or when the keys change, so a late answer for the old keys is dropped.
    let isWanted = true;
    fetchCliProbeStatus(useAppStore.desktop).then(
      (latest) => isWanted && setSnapshots(latest),
      () => undefined, // the rows go on showing what is known
    );
    return () => {
      isWanted = false;
    };
  }, [keyIds]);

  async function probe(keyId: string) {
    // One probe per key at a time; a second press is ignored, while other keys stay free.
    if (probing.includes(keyId)) return;
    setProbing((ids) => [...ids, keyId]);
    try {
      const snapshot = await runCliProbe(useAppStore.desktop, { keyId });
      // Built on the newest state, because another key's probe may have ended during the wait.
      setSnapshots((known) => ({ ...known, [keyId]: snapshot }));
    } catch (error) {
      // The log entry keeps the details of the error; the toast only says that the probe could not
      // be run. The old snapshot stays, since this says nothing about the login.
      const entry = { scope: "model", level: "error", message: "CLI credential probe failed" };
      useAppStore.getState().appendOutputEntry({ ...entry, detail: errorMessage(error) });
      useToastStore.getState().showToast(t("settings.cliProbeRunFailed"), "error");
    }
    // Reached after success and failure alike, as the catch does not throw again; without it the
    // button would stay busy.
    setProbing((ids) => ids.filter((id) => id !== keyId));
  }

  if (cliKeys.length === 0) return null;
  return (
    <section>
      <SettingsHeader title={t("settings.cliProbeSectionTitle")} subtitle={t("settings.cliProbeSectionSubtitle")} />
      {cliKeys.map(({ id, name }) => {
        // Only own entries count, so an id such as "constructor" does not pick up a member of
        // Object.prototype.
        const snapshot = Object.hasOwn(snapshots, id) ? snapshots[id] : undefined;
        return (
          <div key={id} className={styles.key}>
            <span>{name}</span>
            <Tooltip label={snapshot?.status === "error" && snapshot.detail} placement="bottom" multiline>
              <span>
                <StateChip tone={toneOf(snapshot)}>{statusTextOf(snapshot, t)}</StateChip>
              </span>
            </Tooltip>
            <Button small icon="sync" busy={probing.includes(id)} onClick={() => void probe(id)}>
              {t("settings.cliProbeButton")}
            </Button>
            {snapshot?.status === "auth-dead" && (
              <span className={styles.loginHint}>{t("settings.cliProbeAuthDeadHint")}</span>
            )}
          </div>
        );
      })}
    </section>
  );
}
