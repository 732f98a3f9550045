/*
 * Stores the author's consent to the writing tools and works out from it, and from the author's
 * own settings, where the bridge stands. The store reads and writes the file; the state and its
 * view are computed from facts that the caller has gathered. Revoking goes through the store too,
 * but only once no session is active.
 */
import { join } from "node:path";
import type { AgyBridgeConsent, AgyBridgeRevokeAnswer, AgyBridgeStatusView } from "@tessary/shared-contracts";
import { type AgySettings, detectPreauthConflicts } from "./author-settings";
import { readConsentFile, writeConsentFile } from "./consent-file";

export const defaultAgyBridgeConsentFilePath = (home: string): string =>
  join(home, ".brimel", "agy-bridge", "consent.json");

export type AgyBridgeConsentStore = ReturnType<typeof createAgyBridgeConsentStore>;

/** Whether the author lets the agent use the writing tools. Nothing is kept: another window may change the file. */
export function createAgyBridgeConsentStore({ filePath, now = () => new Date() }: ConsentStoreOptions) {
  return {
    read(): AgyBridgeConsent | undefined {
      // A broken file counts as no choice, so it can never pass for a consent.
      const consent = readConsentFile(filePath, ["allowed", "declined"]);
      return consent === "corrupt" ? undefined : consent;
    },
    set: (consent: AgyBridgeConsent): void => writeConsentFile(filePath, { consent, updatedAt: now() }),
    // Writes a file without a choice instead of deleting it; `read` then gives undefined.
    clear: (): void => writeConsentFile(filePath),
    filePath: (): string => filePath,
  };
}

export interface ConsentStoreOptions {
  filePath: string;
  now?: () => Date;
}

export interface ConsentFacts {
  consent: AgyBridgeConsent | undefined;
  /** The author's settings of the agent, when there are any that can be read. */
  settings?: AgySettings;
  serverName: string;
}

/**
 * The order decides: a refusal hides conflicts, and a conflict outweighs a consent. With "allowed"
 * and a deny rule "mcp(*)" the state is "conflict", not "ok".
 */
export function resolveAgyBridgeConsentState(facts: ConsentFacts): AgyBridgeStatusView["state"] {
  if (facts.consent === "declined") return "declined";
  if (conflictsOf(facts).length > 0) return "conflict";
  return facts.consent === "allowed" ? "ok" : "missing-consent";
}

/**
 * Conflicts are listed even when the state is "declined", because they are worked out apart from
 * it.
 */
export function readAgyBridgeStatusView(
  facts: ConsentFacts & Pick<AgyBridgeStatusView, "homeRoot" | "consentFilePath">,
): AgyBridgeStatusView {
  const { consent, homeRoot, consentFilePath } = facts;
  return {
    state: resolveAgyBridgeConsentState(facts),
    conflicts: conflictsOf(facts),
    consent,
    homeRoot,
    consentFilePath,
  };
}

/**
 * Without settings there is nothing to conflict with, so the consent alone decides.
 */
const conflictsOf = ({ settings, serverName }: ConsentFacts): string[] =>
  settings ? detectPreauthConflicts(settings, serverName) : [];

/** Refused while a session still works with the tools. */
export function revokeAgyBridgeConsent({ store, activeSessionIds }: RevokeNeeds): AgyBridgeRevokeAnswer {
  // Asked once, so the refusal names exactly the sessions that caused it.
  const activeSessions = activeSessionIds();
  if (activeSessions.length > 0) return { ok: false, error: "active-sessions", activeSessions };
  store.clear();
  return { ok: true };
}

export interface RevokeNeeds {
  store: Pick<AgyBridgeConsentStore, "clear">;
  activeSessionIds: () => string[];
}
