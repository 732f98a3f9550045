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

const FALLBACK_KIND_KEYS: ReadonlyMap<string, string> = new Map([
  ["auth", "agent.fallbackKindAuth"],
  ["quota", "agent.fallbackKindQuota"],
  ["timeout", "agent.fallbackKindTimeout"],
  ["server", "agent.fallbackKindServer"],
  ["network", "agent.fallbackKindNetwork"],
  ["config", "agent.fallbackKindConfig"],
  ["circuit-open", "agent.fallbackKindCircuitOpen"],
  ["budget", "agent.fallbackKindBudget"],
]);

/** What kind of failure it was stands before the reason's first colon. */
export const fallbackKind = (reason: string): string => reason.split(":", 1)[0]?.trim() ?? "";

/** The key of the text that names the kind to the author; empty for a kind without one. */
export const fallbackKindLabelKey = (reason: string): string => FALLBACK_KIND_KEYS.get(fallbackKind(reason)) ?? "";
