import type { ModelFallback } from "@tessary/shared-contracts";
import { CONTEXT_SUMMARY_TASK_TYPE } from "../context/summary-compaction";
import type { GenerateFunction } from "../contracts/model-call";
import { readContextPolicy } from "../model-calls/context-policy";
import {
  assignmentCallOptions,
  assignmentContextWindowTokens,
  assignmentThinkingKind,
  resolveTaskModel,
} from "../model-calls/task-slots";

export type DialogueModel = ReturnType<typeof captureDialogueModel>;

/** The model that the author gave to the dialogue, and how it is used. A turn keeps to what it found at its start. */
export function captureDialogueModel() {
  const assignment = resolveTaskModel("dialogue");
  return {
    callOptions: assignmentCallOptions(assignment),
    contextWindowTokens: assignmentContextWindowTokens(assignment),
    thinkingKind: assignmentThinkingKind(assignment),
    redlinePercent: readContextPolicy()?.redlinePercent,
  };
}

export function dialogueSessionKey(sessionId: string): string {
  return `dialogue:${sessionId}`;
}

/** The model calls of one turn, the summaries of its own history included. */
export function createDialogueGenerate(options: {
  generate: GenerateFunction;
  callOptions: DialogueModel["callOptions"];
  sessionId: string;
  onFallback?: (notice: ModelFallback) => void;
}): GenerateFunction {
  const { generate, callOptions, sessionId, onFallback } = options;
  return ({ taskType = "dialogue", ...call }) =>
    generate({
      ...call,
      ...callOptions,
      taskType,
      // A summary is asked for once: there is nothing to keep.
      cacheControl: taskType === CONTEXT_SUMMARY_TASK_TYPE ? undefined : true,
      sessionId,
      sessionKey: dialogueSessionKey(sessionId),
      onFallback,
    });
}
