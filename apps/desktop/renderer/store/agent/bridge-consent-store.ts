import type {
  AgyBridgeConsent,
  AgyBridgeConsentAnswer,
  AgyBridgeRevokeAnswer,
  AgyBridgeStatusView,
  BrimelDesktop,
} from "@tessary/shared-contracts";
import { create } from "zustand";
import { answerOrNull } from "../desktop-requests";

/** Why the command-line agent's tools may not be used yet. */
export interface AgyBridgeConsentAsk {
  state: "missing-consent" | "conflict";
  conflicts: string[];
}

export interface AgyBridgeStore {
  /** None before the first answer. */
  status: AgyBridgeStatusView | null;
  /** The question that the author is asked now. */
  ask: AgyBridgeConsentAsk | null;
  setStatus(status: AgyBridgeStatusView): void;
  /** Keeps what is known when there is no answer. */
  refreshStatus(desktop: BrimelDesktop): Promise<AgyBridgeStatusView | null>;
  openAsk(ask: AgyBridgeConsentAsk): void;
  closeAsk(): void;
}

/** Apart from the application store, because the question concerns the whole window and no project. */
export const useAgyBridgeStore = create<AgyBridgeStore>()((set) => ({
  status: null,
  ask: null,
  setStatus: (status) => set({ status }),
  async refreshStatus(desktop) {
    const status = await fetchAgyBridgeStatus(desktop);
    if (status) set({ status });
    return status;
  },
  openAsk: (ask) => set({ ask }),
  closeAsk: () => set({ ask: null }),
}));

/** The requests answer null when they fail: whoever asked decides whether the author has to know. */
export const fetchAgyBridgeStatus = (desktop: BrimelDesktop): Promise<AgyBridgeStatusView | null> =>
  answerOrNull(() => desktop.agyBridgeStatus());

export const setAgyBridgeConsent = (
  desktop: BrimelDesktop,
  consent: AgyBridgeConsent,
): Promise<AgyBridgeConsentAnswer | null> => answerOrNull(() => desktop.agyBridgeSetConsent({ consent }));

export const revokeAgyBridge = (desktop: BrimelDesktop): Promise<AgyBridgeRevokeAnswer | null> =>
  answerOrNull(() => desktop.agyBridgeRevoke());
