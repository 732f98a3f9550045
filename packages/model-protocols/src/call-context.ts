import type { GenerationLane, GenerationUsage } from "@tessary/shared-contracts";

/** What a caller says about a model call beside the request itself. */
export interface CallContext {
  signal?: AbortSignal;
  /** Without one the author is taken to be waiting, as on "dialogue". */
  lane?: GenerationLane;
  /** Shared by all attempts of one logical call. */
  callId?: string;
  /** The agent session that the call serves. */
  sessionId?: string;
  /** What an image, embedding or rerank call is for. Text requests carry theirs themselves. */
  taskType?: string;
  /** Told what an attempt has used that came to no answer: the provider bills it all the same. The metering sets it. */
  addUnfinished?: (usage: GenerationUsage) => void;
}
