import type { BrimelDesktop } from "@tessary/shared-contracts";
import type { TextValues } from "../../locales/translate";
import { revokeAgyBridge, setAgyBridgeConsent, useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import type { ToastLevel } from "../../store/toasts";

/** Says something to the author, by the key of its text. */
export type Tell = (key: string, level: ToastLevel, values?: TextValues) => void;

/** After so long without work, the main process lets go of a session by itself. */
const BRIDGE_SESSION_IDLE_TTL_MINUTES = 30;

export async function authorizeBridge(desktop: BrimelDesktop, tell: Tell): Promise<void> {
  const reply = await setAgyBridgeConsent(desktop, "allowed");
  if (!reply?.ok) {
    tell("agyBridge.consentWriteFailed", "error");
    return;
  }
  useAgyBridgeStore.getState().setStatus(reply.view);
  if (reply.view.state === "conflict") tell("agyBridge.conflictBlocked", "warning");
  else tell("agyBridge.authorizeDone", "success");
}

/** The consent stays while sessions still work over the bridge, and when it cannot be withdrawn. */
export async function turnOffBridge(desktop: BrimelDesktop, tell: Tell): Promise<void> {
  const reply = await revokeAgyBridge(desktop);
  if (reply?.ok) {
    tell("agyBridge.revoked", "info");
    await useAgyBridgeStore.getState().refreshStatus(desktop);
  } else if (reply?.error === "active-sessions") {
    const values = { n: reply.activeSessions.length, minutes: BRIDGE_SESSION_IDLE_TTL_MINUTES };
    tell("agyBridge.revokeActiveSessions", "warning", values);
  } else {
    tell(reply?.error === "operation-failed" ? "agyBridge.revokeFailed" : "agyBridge.statusFailed", "error");
  }
}
