import type { AgyBridgeConsent, BrimelDesktop } from "@tessary/shared-contracts";
import { setAgyBridgeConsent, useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import type { ToastLevel } from "../../store/toasts";

const TEXTS = {
  allowed: { done: "agyBridge.consentAuthorizeDone", failed: "agyBridge.consentWriteFailed", level: "success" },
  declined: { done: "agyBridge.consentDeclinedDone", failed: "agyBridge.declineWriteFailed", level: "info" },
} as const satisfies Record<AgyBridgeConsent, { done: string; failed: string; level: ToastLevel }>;

/**
 * Stores the author's answer. The question stays when that fails, and when the author's own rules for the agent would
 * block the bridge all the same. `tell` gets the key of a text.
 */
export async function answerConsent(
  desktop: BrimelDesktop,
  consent: AgyBridgeConsent,
  tell: (key: string, level: ToastLevel) => void,
): Promise<void> {
  const { done, failed, level } = TEXTS[consent];
  const answer = await setAgyBridgeConsent(desktop, consent);
  if (!answer?.ok) {
    tell(failed, "error");
    return;
  }
  const { setStatus, openAsk, closeAsk } = useAgyBridgeStore.getState();
  const { state, conflicts } = answer.view;
  setStatus(answer.view);
  if (consent === "allowed" && state === "conflict") {
    openAsk({ state, conflicts });
    return;
  }
  tell(done, level);
  closeAsk();
}

/** When the question comes up: the rules may have changed since it was raised. */
export async function refreshAsk(desktop: BrimelDesktop, isStillOpen: () => boolean): Promise<void> {
  const { refreshStatus, openAsk } = useAgyBridgeStore.getState();
  const view = await refreshStatus(desktop);
  if (view?.state === "conflict" && isStillOpen()) openAsk({ state: view.state, conflicts: view.conflicts });
}
