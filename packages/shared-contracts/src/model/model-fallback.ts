import type { ModelRef } from "./model-reference";

/** Told to whoever waits for an answer each time a fallback chain moves on. */
export interface ModelFallback {
  from: ModelRef;
  /** As the author assigned it, so it may name the default model. */
  to: ModelRef;
  reason: string;
  /** Position in the chain of the model that failed, from 1. */
  attempt: number;
}

const REASON_TEXT_KEYS: Readonly<Record<string, string>> = {
  auth: "agent.fallbackKindAuth",
  quota: "agent.fallbackKindQuota",
  timeout: "agent.fallbackKindTimeout",
  server: "agent.fallbackKindServer",
  network: "agent.fallbackKindNetwork",
  config: "agent.fallbackKindConfig",
  "circuit-open": "agent.fallbackKindCircuitOpen",
  budget: "agent.fallbackKindBudget",
};

/** The key of the text that names a reason, which stands before its first colon; empty for reasons without one. */
export function fallbackKindLabelKey(reason: string): string {
  const kind = reason.split(":", 1).join().trim();
  return Object.hasOwn(REASON_TEXT_KEYS, kind) ? (REASON_TEXT_KEYS[kind] ?? "") : "";
}
