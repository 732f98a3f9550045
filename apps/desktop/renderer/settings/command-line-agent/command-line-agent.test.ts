import type { AgyBridgeStatusView, AgyTextAgentStatusView, BrimelDesktop } from "@tessary/shared-contracts";
import { beforeEach, expect, it, test } from "vitest";
import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { authorizeBridge, type Tell, turnOffBridge } from "./change-bridge";
import { changeTextAgent } from "./change-text-agent";
import { formatProbeTime, statusTextOf } from "./probe-result";

const told: unknown[][] = [];
/**
 * The values are added only when given, so that messages without them compare as plain pairs.
 */
const tell: Tell = (key, level, values) => told.push([level, key, ...(values ? [values] : [])]);
// The store and the record are shared by all tests in the file and must be reset. The helper used
// here is declared further down, which works because the callback runs only after the module has
// been evaluated.
beforeEach(() => {
  told.length = 0;
  useAgyBridgeStore.setState({ status: bridge("missing-consent") });
});

const bridge = (state: AgyBridgeStatusView["state"]): AgyBridgeStatusView => ({
  state,
  conflicts: [],
  homeRoot: "/homes",
  consentFilePath: "/consent",
});
/**
 * Builds a desktop with just the named methods. Each resolves to its prepared reply whatever the
 * arguments, and the reply "fails" makes it reject instead.
 */
const answering = (members: { [Member in keyof BrimelDesktop]?: unknown }) =>
  Object.fromEntries(
    Object.entries(members).map(([member, reply]) => [
      member,
      async () => {
        if (reply === "fails") throw new Error("offline");
        return reply;
      },
    ]),
  ) as unknown as BrimelDesktop;

it("takes a consent for granted only when nothing blocks it", async () => {
  await authorizeBridge(answering({ agyBridgeSetConsent: "fails" }), tell);
  await authorizeBridge(answering({ agyBridgeSetConsent: { ok: true, view: bridge("conflict") } }), tell);
  // A conflict still reaches the store, as the consent itself was written; only the message
  // differs from success.
  expect(useAgyBridgeStore.getState().status?.state).toBe("conflict");
  await authorizeBridge(answering({ agyBridgeSetConsent: { ok: true, view: bridge("ok") } }), tell);
  expect(told).toEqual([
    ["error", "agyBridge.consentWriteFailed"],
    ["warning", "agyBridge.conflictBlocked"],
    ["success", "agyBridge.authorizeDone"],
  ]);
});

it("leaves the bridge on while sessions work over it", async () => {
  // The status reading would answer "missing-consent", so a store that still says "ok" after the
  // first two attempts proves that neither of them refreshed it.
  const status = bridge("missing-consent");
  useAgyBridgeStore.setState({ status: bridge("ok") });
  const busy = { ok: false, error: "active-sessions", activeSessions: ["a", "b"] };
  await turnOffBridge(answering({ agyBridgeRevoke: busy, agyBridgeStatus: status }), tell);
  await turnOffBridge(answering({ agyBridgeRevoke: "fails", agyBridgeStatus: status }), tell);
  expect(useAgyBridgeStore.getState().status?.state).toBe("ok");
  await turnOffBridge(answering({ agyBridgeRevoke: { ok: true }, agyBridgeStatus: status }), tell);
  expect(useAgyBridgeStore.getState().status?.state).toBe("missing-consent");
  expect(told).toEqual([
    ["warning", "agyBridge.revokeActiveSessions", { n: 2, minutes: 30 }],
    ["error", "agyBridge.statusFailed"],
    ["info", "agyBridge.revoked"],
  ]);
});

it("shows how the text agent's file stands after a change that failed half-way", async () => {
  const view = { enabled: true, fileState: "foreign" } as AgyTextAgentStatusView;
  const refused = { ok: false, error: "foreign-conflict" };
  const desktop = answering({ agyTextAgentEnable: refused, agyTextAgentStatus: view, agyTextAgentDisable: "fails" });
  expect(await changeTextAgent(desktop, "turnOn", tell)).toEqual(view);
  // The request rejects, so there is no reply to go by; the answer is null, although the status
  // could have been read here.
  expect(await changeTextAgent(desktop, "turnOff", tell)).toBeNull();
  await changeTextAgent(answering({ agyTextAgentEnable: { ok: true, view } }), "writeNow", tell);
  expect(told).toEqual([
    ["error", "agyTextAgent.enableForeignConflict"],
    ["error", "agyTextAgent.statusFailed"],
    ["success", "agyTextAgent.writeNowDone"],
  ]);
});

test("the time of a probe is that of the author's clock", () => {
  // Built from local parts, turned into UTC and read back in local time, so the expected 09:05
  // holds in every time zone.
  const probedAt = new Date(2025, 0, 2, 9, 5).toISOString();
  expect(formatProbeTime(probedAt)).toBe("09:05");
  // "soon" is no date, so the time is empty and only the key remains in the text.
  const text = statusTextOf({ keyId: "k", status: "ok", probedAt: "soon" }, (key, values) => key + values?.time);
  expect(text).toBe("settings.cliProbeStatusOk");
});
