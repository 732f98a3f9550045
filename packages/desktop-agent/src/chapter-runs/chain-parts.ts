import type { ChainModelDependencies, ChapterChain } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { assignmentCallOptions, resolveTaskModel } from "../model-calls/task-slots";
import type { RuntimeParts } from "../runtime/runtime-parts";

export const ABORTED_REASON = "已中断（abort）";

export function requireChapterChain({ chapterChain }: RuntimeParts): ChapterChain {
  if (!chapterChain) throw new Error("chapter chain not installed");
  return chapterChain;
}

/** The author's conversation goes ahead of such calls. */
export function onBackgroundLane(generate: GenerateFunction, sessionId: string): GenerateFunction {
  return (call) => generate({ ...call, lane: "background", sessionId });
}

/** How chapters are read back into the story's ledgers: with the model that the author gave to this work. */
export function extractionModel(generate: GenerateFunction, signal: AbortSignal): ChainModelDependencies {
  return { generate, ...assignmentCallOptions(resolveTaskModel("extraction")), taskType: "extraction", signal };
}
