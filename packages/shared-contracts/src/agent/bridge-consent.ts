/** Whether the command-line agent may use the writing tools, and what stands in the way. */
export interface AgyBridgeStatusView {
  state: "ok" | "missing-consent" | "declined" | "conflict";
  /** The author's own permission rules of that agent which name the bridge. */
  conflicts: string[];
  consent?: AgyBridgeConsent;
  /** Holds the copies of the agent's settings, one a session. */
  homeRoot: string;
  consentFilePath: string;
}

export type AgyBridgeConsent = "allowed" | "declined";

export type AgyBridgeConsentAnswer = { ok: true; view: AgyBridgeStatusView } | { ok: false; error: "operation-failed" };

export type AgyBridgeRevokeAnswer =
  | { ok: true }
  | { ok: false; error: "operation-failed" }
  /** Ids of the sessions that still work over the bridge. */
  | { ok: false; error: "active-sessions"; activeSessions: string[] };
