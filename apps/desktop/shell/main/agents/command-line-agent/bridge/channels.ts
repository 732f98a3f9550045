import { errorMessage } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../../ground/channels/desktop-channels";
import type { Logger } from "../../../ground/logging/process-logger";
import { revokeAgyBridgeConsent } from "../consent/bridge-consent";
import type { AgyBridge } from "./agy-bridge";

export interface AgyBridgeChannelsNeeds {
  agyBridge: Pick<AgyBridge, "turns" | "registry" | "consentStore">;
  log: Pick<Logger, "warn">;
}

/** The author's consent to the bridge, for the settings page and the question in the conversation. */
export function registerAgyBridgeIpc(
  channels: Pick<DesktopChannels, "answer">,
  { agyBridge, log }: AgyBridgeChannelsNeeds,
): void {
  const { registry, consentStore: store } = agyBridge;
  const { buildStatusView } = agyBridge.turns;
  const failed = { ok: false, error: "operation-failed" } as const;

  channels.answer("agy-bridge:status", buildStatusView);
  channels.answer("agy-bridge:consent", (request) => {
    const consent = request?.consent;
    if (consent !== "allowed" && consent !== "declined") return failed;
    try {
      store.set(consent);
      return { ok: true, view: buildStatusView() };
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "agy-bridge:consent write failed (consent store error)");
      return failed;
    }
  });
  channels.answer("agy-bridge:revoke", () => {
    try {
      const activeSessionIds = () => registry.activeSessions().map(({ sessionId }) => sessionId);
      return revokeAgyBridgeConsent({ store, activeSessionIds });
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "agy-bridge:revoke failed (consent store error)");
      return failed;
    }
  });
}
