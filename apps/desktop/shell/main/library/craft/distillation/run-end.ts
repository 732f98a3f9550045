import type { SlotText } from "../../../models/model-gateway/slot-text";
import type { DistillTextRequest } from "./distill-model";

export type DistillRefusal =
  | "not-found"
  | "not-ready"
  | "already-running"
  | "hash-unchanged"
  | "text-corrected"
  | "llm-unavailable"
  | "missing-derived"
  /** It has failed too often lately. */
  | "model-left-alone"
  | "failed";

/** Ends the run of a material, of which nothing lands. The message is for the author. */
export class DistillFailure extends Error {
  override name = "DistillFailure";
  constructor(
    message: string,
    readonly reason: DistillRefusal = "failed",
  ) {
    super(message);
  }
}

/** The author has deleted the material, which is also the way to stop its run. */
export class MaterialDeleted extends Error {
  override name = "MaterialDeleted";
}

/** Throws only to end the run. What went wrong with a call is an answer like any other. */
export type AskModel = (request: DistillTextRequest) => Promise<SlotText | { failure: string }>;
