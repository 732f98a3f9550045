/*
 * Loads the usage overview and lays out the page from it. useUsageOverview owns the request and
 * its flags; the sections below get parts of its result, and those that change stored data get
 * load as their callback, so a save or a clearing fetches everything anew. Each overview that
 * arrives also passes its budget to the notice.
 */
import type { UsageOverview } from "@tessary/shared-contracts";
import { useCallback, useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { Notice } from "../../kit/notice";
import type { Lookup } from "../../locales/translate";
import { createLatestRequest, loading } from "../../store/latest-request";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { AgyTosRiskNote } from "../command-line-agent/agy-tos-risk-note";
import { SettingsHeader } from "../controls/settings-header";
import { notifyBudgetOnce } from "./budget-notice";
import { BudgetSection } from "./budget-section";
import { QuotaLinks } from "./quota-links";
import { RetentionSection } from "./retention-section";
import styles from "./usage-page.module.css";
import { UsageTables } from "./usage-tables";
import { UsageTiles } from "./usage-tiles";

/** What the models have used, by the ledger that lies on this machine. */
export function UsageSettingsPage({ t }: { t: Lookup }) {
  const { overview, hasFailed, isLoading, load } = useUsageOverview();
  const budget = overview?.budget;
  // A reload brings a budget again, so this can run many times for one crossed line;
  // notifyBudgetOnce is what keeps the toast from repeating.
  useEffect(() => {
    if (budget) notifyBudgetOnce(budget, t, useToastStore.getState().showToast);
  }, [budget, t]);

  const header = { title: t("settings.usage"), subtitle: t("usagePanel.pageSubtitle") };
  const refresh = (
    <Button icon="refresh" busy={isLoading} onClick={load}>
      {t("usagePanel.refresh")}
    </Button>
  );
  // Tested before the overview, so a failed refresh hides figures loaded earlier. The flag stays
  // set until a load succeeds, which keeps the notice and its busy button in place during a retry.
  if (hasFailed) {
    return (
      <>
        <SettingsHeader {...header} />
        <Notice tone="danger" icon="cloud_off" role="alert" actions={refresh}>
          {t("usagePanel.loadFailed")}
        </Notice>
      </>
    );
  }
  // Asks for the overview and not for isLoading: the first render comes before the effect has
  // started a load, and a later refresh keeps the old figures on screen.
  if (!overview) {
    return (
      <p className={styles.loading}>
        <Icon name="progress_activity" turning />
        {t("usagePanel.loading")}
      </p>
    );
  }
  return (
    <>
      <SettingsHeader {...header} actions={refresh} />
      <UsageTiles overview={overview} t={t} />
      <BudgetSection budget={budget} onSaved={load} t={t} />
      <UsageTables overview={overview} t={t} />
      <RetentionSection retentionDays={overview.retentionDays} onChanged={load} t={t} />
      <QuotaLinks t={t} />
      <AgyTosRiskNote t={t} />
    </>
  );
}

function useUsageOverview() {
  const [overview, setOverview] = useState<UsageOverview>();
  const [hasFailed, setHasFailed] = useState(false);
  const [isLoading, setIsLoading] = useState(false);
  // One request object for the component's life. It keeps load stable, so the effect below does
  // not start a load at every render.
  const [loads] = useState(createLatestRequest);
  const load = useCallback(() => {
    const end = (failed: boolean) => {
      setHasFailed(failed);
      setIsLoading(false);
    };
    void loads.restart(
      "",
      loading({
        begin: () => setIsLoading(true),
        ask: () => useAppStore.desktop.usageOverview(),
        // A method's name is not in scope in its own body: end(false) calls the function above,
        // not itself.
        end(reply) {
          setOverview(reply);
          end(false);
        },
        fail(reason) {
          console.warn("[usage] not loaded:", reason);
          end(true);
        },
      }),
    );
  }, [loads]);
  useEffect(() => {
    load();
    return loads.supersede;
  }, [load, loads]);
  return { overview, hasFailed, isLoading, load };
}
