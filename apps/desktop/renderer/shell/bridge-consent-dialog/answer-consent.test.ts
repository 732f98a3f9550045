/*
 * Checks how an answer to the consent question, and a fresh look at the status, change the shared
 * bridge store. Each test hands in a desktop that has just the one method it needs, then reads the
 * messages told and the question left in the store.
 */
import type { AgyBridgeConsentAnswer, AgyBridgeStatusView, BrimelDesktop } from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { answerConsent, refreshAsk } from "./answer-consent";

const question = { state: "missing-consent", conflicts: [] } as const;
const view = (state: AgyBridgeStatusView["state"], conflicts: string[] = []): AgyBridgeStatusView => ({
  state,
  conflicts,
  homeRoot: "/homes",
  consentFilePath: "/consent",
});
const ask = () => useAgyBridgeStore.getState().ask;

// The store belongs to the module and outlives a test, so each one starts with an open question
// and no status.
beforeEach(() => useAgyBridgeStore.setState({ status: null, ask: { ...question, conflicts: [] } }));

/**
 * Returns the messages in the order told, each as level and text key, such as "error
 * agyBridge.consentWriteFailed".
 */
async function answer(consent: "allowed" | "declined", reply: () => Promise<AgyBridgeConsentAnswer>) {
  const told: string[] = [];
  const desktop = { agyBridgeSetConsent: reply } as unknown as BrimelDesktop;
  await answerConsent(desktop, consent, (key, level) => told.push(`${level} ${key}`));
  return told;
}

// A request that rejects and one that answers with ok false must end alike: one error, and the
// question as it was.
it("ends the question with a stored answer, and only with one", async () => {
  const offline = async () => Promise.reject(new Error("offline"));
  expect(await answer("allowed", offline)).toEqual(["error agyBridge.consentWriteFailed"]);
  const refused = async () => ({ ok: false, error: "operation-failed" }) as const;
  expect(await answer("declined", refused)).toEqual(["error agyBridge.declineWriteFailed"]);
  expect(ask()).toEqual(question);

  const stored = async () => ({ ok: true, view: view("ok") }) as const;
  expect(await answer("allowed", stored)).toEqual(["success agyBridge.consentAuthorizeDone"]);
  expect(useAgyBridgeStore.getState()).toMatchObject({ ask: null, status: { state: "ok" } });
});

it("names the author's own rules that block the bridge all the same", async () => {
  const conflict = view("conflict", ["mcp(tessary)"]);
  // Stored, yet still blocked: neither success nor failure is told, and the question turns into
  // the conflict.
  expect(await answer("allowed", async () => ({ ok: true, view: conflict }))).toEqual([]);
  expect(ask()).toEqual({ state: "conflict", conflicts: ["mcp(tessary)"] });

  useAgyBridgeStore.setState({ ask: { ...question, conflicts: [] } });
  const desktop = { agyBridgeStatus: async () => conflict } as unknown as BrimelDesktop;
  // Plays a dialog that was closed while the status was fetched. The late conflict must not change
  // the question; the same view does so once the dialog counts as open.
  await refreshAsk(desktop, () => false);
  expect(ask()).toEqual(question);
  await refreshAsk(desktop, () => true);
  expect(ask()?.state).toBe("conflict");
});
