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
