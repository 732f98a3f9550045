import type { ConversationRequest, GenerateTextPayload, ModelFallback, ResolvedModel } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { CircuitBreaker } from "./circuit-breaker";
import type { ImageParts } from "./image-parts";
import type { ModelResolution } from "./resolve-model";
import type { AttemptContext } from "./run-attempt";

/** Used as it is given, with fields that no schema names: some drivers read more than others. */
export interface ConversationPayload extends Omit<GenerateTextPayload, "request"> {
  request: ConversationRequest;
}

export type FallbackListener = (fallback: ModelFallback) => void;

export interface TextCall {
  payload: ConversationPayload;
  context: AttemptContext;
  onFallback?: FallbackListener;
}

export interface TextCallNeeds {
  models: ModelResolution;
  imageParts: ImageParts;
  breaker: CircuitBreaker;
  log: Logger;
  /** Which pictures a model has refused, as long as the process lives. */
  refusedPictures: Set<string>;
  /** Told of every model before it is asked. */
  noteUse(model: ResolvedModel): void;
}
