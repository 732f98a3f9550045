import {
  CAST_DECLARATION_STOP_MARKER,
  type ChainPiece,
  type GenerateFallbackEntry,
  type ModelRef,
  type SessionMessage,
  type ThinkingControl,
} from "@tessary/shared-contracts";
import type { ChainModelDependencies } from "../../contracts/chapter-chain";
import type { GenerateOptions } from "../../contracts/model-call";
import { type AgentLoopConfig, type AgentLoopDeps, makeAgentLoop } from "../agent-loop/run-agent-loop";
import type { ModelPiece } from "../ask-for-json";
import { DRAFT_WRITER_CONTRACT } from "../draft/single-shot-writer";
import { PHASE1_STOP_MARKER, PHASE2_STOP_MARKER } from "./phase-prompts";
import { type PhaseResult, type PhaseSetting, runPhaseWithParse } from "./phases";
import { WRITER_READONLY_TOOL_IDS } from "./research-tools";

/** Model replies that one phase may use. */
export const WRITER_MAX_ROUNDS = 50;

export type WriterPhase = NonNullable<ChainPiece["phase"]>;

/** The writer's own model writes; another one may do the research. Where that one's setting is missing, the writer's holds. */
export interface WriterModelDependencies extends ChainModelDependencies {
  contextWindowTokens?: number;
  redlinePercent?: number;
  selfcheckModelRef?: ModelRef;
  selfcheckThinking?: ThinkingControl;
  /** An empty list keeps the writer's own fallbacks out of the research. */
  selfcheckFallbacks?: readonly GenerateFallbackEntry[];
  selfcheckContextWindowTokens?: number;
  /** The logical conversation, for providers that keep it. */
  sessionKey?: string;
  onNodeDelta?: (piece: ModelPiece & { phase: WriterPhase }) => void;
  onModelFallback?: GenerateOptions["onFallback"];
  onToolCall?: AgentLoopDeps["onToolCall"];
  /** The process's own registry when absent. */
  resolveTool?: AgentLoopDeps["resolveTool"];
  maxRounds?: number;
}

/** Goes on with one conversation, phase by phase. */
export type AskWriter = <Value>(
  phase: WriterPhase,
  task: Omit<PhaseSetting<Value>, "buildLoop" | "budget">,
) => Promise<PhaseResult<Value>>;

const STOP_MARKERS: Readonly<Record<WriterPhase, string>> = {
  research: PHASE1_STOP_MARKER,
  writing: PHASE2_STOP_MARKER,
  declaration: CAST_DECLARATION_STOP_MARKER,
};

/** Every phase opens with the same message, so that the provider reads it from its cache. */
export function createAskWriter(
  deps: WriterModelDependencies,
  opening: { systemPrompt: string; stablePrefix: readonly SessionMessage[]; projectPath: string },
): AskWriter {
  const { generate, signal, sessionKey, onModelFallback, onToolCall, resolveTool, redlinePercent } = deps;
  const calibration = { ratio: 1 };
  return (phase, task) => {
    const { contextWindowTokens, ...model } = phase === "research" ? researchModel(deps) : writingModel(deps);
    const loopDeps: AgentLoopDeps = {
      generate,
      signal,
      sessionKey,
      onToolCall,
      resolveTool,
      ...model,
      onFallback: onModelFallback,
      onDelta: streamOf(phase, deps),
      nodeId: DRAFT_WRITER_CONTRACT.nodeId,
    };
    const config: Omit<AgentLoopConfig, "maxRounds"> = {
      ...opening,
      toolIds: WRITER_READONLY_TOOL_IDS,
      stopMarkers: [STOP_MARKERS[phase]],
      contextWindowTokens,
      redlinePercent,
      calibration,
    };
    return runPhaseWithParse({
      ...task,
      budget: deps.maxRounds ?? WRITER_MAX_ROUNDS,
      buildLoop: (maxRounds) => makeAgentLoop(loopDeps, { ...config, maxRounds }),
    });
  };
}

function writingModel({ modelRef, thinking, fallbacks, contextWindowTokens, taskType }: WriterModelDependencies) {
  return { modelRef, thinking, fallbacks, contextWindowTokens, taskType };
}

function researchModel(deps: WriterModelDependencies) {
  return {
    modelRef: deps.selfcheckModelRef ?? deps.modelRef,
    thinking: deps.selfcheckThinking ?? deps.thinking,
    fallbacks: deps.selfcheckFallbacks ?? deps.fallbacks,
    contextWindowTokens: deps.selfcheckContextWindowTokens ?? deps.contextWindowTokens,
    taskType: "writer-selfcheck",
  };
}

/** Only the prose is there to be read along; of the other phases the author sees the thinking. */
export function streamOf(
  phase: WriterPhase,
  { onNodeDelta }: Pick<WriterModelDependencies, "onNodeDelta">,
): AgentLoopDeps["onDelta"] {
  if (!onNodeDelta) return undefined;
  return (piece) => {
    if (phase === "writing" || piece.channel !== "text") onNodeDelta({ ...piece, phase });
  };
}
