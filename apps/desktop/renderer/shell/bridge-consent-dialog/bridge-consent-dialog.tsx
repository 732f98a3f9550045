/*
 * Shows the consent question for as long as the bridge store holds one, and passes the author's
 * answer on to answerConsent. The state of the question chooses between two forms: disclosures
 * with a choice to allow or decline, or the list of rules in conflict with a button to close. On
 * opening, the status is fetched again, which can turn the first form into the second while the
 * dialog stays open.
 */
import type { AgyBridgeConsent } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { Dialog, DialogText } from "../../kit/dialog";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { AgyTosRiskNote } from "../../settings/command-line-agent/agy-tos-risk-note";
import { type AgyBridgeConsentAsk, useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { answerConsent, refreshAsk } from "./answer-consent";
import styles from "./bridge-consent-dialog.module.css";

/** About the size of the settings folder that is copied. */
const AGY_GEMINI_COPY_SIZE_HINT_MB = 17;

/** Stands for the rules of the agent that are not known. */
const ALL_TOOLS = "mcp(*)";

/** Asks whether the command-line agent may use the writing tools, for which its settings and logins are copied. */
export function AgyBridgeConsentDialog() {
  // OpenDialog is mounted when a question appears and unmounted when it is gone, so its busy flag
  // and its fetch of the status start afresh with each opening.
  const ask = useAgyBridgeStore((state) => state.ask);
  return ask && <OpenDialog ask={ask} />;
}

function OpenDialog({ ask }: { ask: AgyBridgeConsentAsk }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isBusy, setBusy] = useState(false);
  const isConflict = ask.state === "conflict";

  // Runs once for each opening. With the question as a dependency, a conflict found here would
  // replace the question and start the next fetch. The cleanup clears the flag, so an answer that
  // comes after closing does not raise the question again.
  useEffect(() => {
    let isOpen = true;
    void refreshAsk(useAppStore.desktop, () => isOpen);
    return () => {
      isOpen = false;
    };
  }, []);

  // Further answers are ignored while one is being stored. The flag has to be cleared afterwards,
  // because the dialog remains when storing fails or a conflict shows up, and its buttons must
  // work again.
  async function answer(consent: AgyBridgeConsent) {
    if (isBusy) return;
    setBusy(true);
    await answerConsent(useAppStore.desktop, consent, (key, level) =>
      useToastStore.getState().showToast(t(key), level),
    );
    setBusy(false);
  }
  // Closing the plain question counts as declining and is stored as such, so the dialog goes only
  // once that has succeeded. In a conflict, closing stores nothing and just drops the question.
  const dismiss = () => (isConflict ? useAgyBridgeStore.getState().closeAsk() : void answer("declined"));

  return (
    <Dialog
      open
      onClose={dismiss}
      busy={isBusy}
      title={t("agyBridge.consentTitle")}
      closeLabel={t("agyBridge.close")}
      className={styles.dialog}
      footer={
        isConflict ? (
          <Button disabled={isBusy} onClick={dismiss}>
            {t("agyBridge.close")}
          </Button>
        ) : (
          <>
            <Button disabled={isBusy} onClick={() => void answer("declined")}>
              {t("agyBridge.decline")}
            </Button>
            <Button primary disabled={isBusy} onClick={() => void answer("allowed")}>
              {t("agyBridge.authorize")}
            </Button>
          </>
        )
      }
    >
      <DialogText>{t("agyBridge.consentIntro")}</DialogText>
      {isConflict ? <Conflict rules={ask.conflicts} t={t} /> : <Disclosures t={t} />}
    </Dialog>
  );
}

/**
 * An empty list still means a conflict, only without known rules, so one pattern is shown in place
 * of a blank list. The rule itself is the key of its row.
 */
function Conflict({ rules, t }: { rules: readonly string[]; t: Lookup }) {
  return (
    <div className={styles.conflict} role="alert">
      <b>{t("agyBridge.conflictTitle")}</b>
      <ul>
        {(rules.length > 0 ? rules : [ALL_TOOLS]).map((rule) => (
          <li key={rule}>
            <code>{rule}</code>
          </li>
        ))}
      </ul>
      <p>{t("agyBridge.conflictHint")}</p>
    </div>
  );
}

/**
 * The folder comes from the last known status. Until there is one, the general text stands without
 * a path.
 */
function Disclosures({ t }: { t: Lookup }) {
  const homeRoot = useAgyBridgeStore((state) => state.status?.homeRoot);
  return (
    <>
      <dl className={styles.disclosures}>
        <dt>{t("agyBridge.disclosureCopiesLabel")}</dt>
        <dd>{t("agyBridge.disclosureCopies", { sizeMb: AGY_GEMINI_COPY_SIZE_HINT_MB })}</dd>
        <dt>{t("agyBridge.disclosureWhereLabel")}</dt>
        <dd>
          {t("agyBridge.disclosureWhere")}
          {homeRoot && <code title={homeRoot}>{homeRoot}</code>}
        </dd>
        <dt>{t("agyBridge.disclosureLifecycleLabel")}</dt>
        <dd>{t("agyBridge.disclosureLifecycle")}</dd>
        <dt>{t("agyBridge.disclosureNoGlobalWriteLabel")}</dt>
        <dd>{t("agyBridge.disclosureNoGlobalWrite")}</dd>
      </dl>
      <AgyTosRiskNote t={t} />
      <p className={styles.hint}>{t("agyBridge.declineHint")}</p>
    </>
  );
}
