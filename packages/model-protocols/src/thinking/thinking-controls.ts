import {
  type ResolvedModel,
  type TextGenerationRequest,
  THINKING_PROFILES,
  type ThinkingControl,
  type ThinkingKind,
} from "@tessary/shared-contracts";
import { warnOnce } from "../warn-once";
import { resolveThinking, type ThinkingResolution } from "./resolve-thinking";

/** A request body on its way out. */
export type RequestBody = Record<string, unknown>;

/** Kinds that take thinking controls over the Anthropic protocol. */
export const ANTHROPIC_THINKING_KINDS: ReadonlySet<ThinkingKind> = new Set([
  "claude-forced",
  "claude-5",
  "claude-4x",
  "claude-budget",
  "deepseek-v4",
]);

/** Kinds that return their reasoning in a `reasoning_content` field and want it back on later turns. */
export const REASONING_CONTENT_KINDS: ReadonlySet<ThinkingKind> = new Set([
  "glm-forced-effort",
  "glm-forced-basic",
  "glm-dynamic-effort",
  "glm-dynamic-basic",
  "kimi-k3",
  "kimi-k2",
  "kimi-k27-forced",
  "deepseek-v4",
]);

/** Kinds that take an effort over the OpenAI protocol, but no switch. */
const EFFORT_ONLY_KINDS: ReadonlySet<ThinkingKind> = new Set(["kimi-k3", "openai-o", "gpt5"]);

/** Tokens left for the answer above a thinking budget. */
export const CLAUDE_BUDGET_MAX_TOKENS_HEADROOM = 8192;

type ThinkingModel = Pick<ResolvedModel, "keyId" | "modelId" | "protocol" | "thinkingKind" | "limits">;

/** Writes the thinking control into the body, in the fields that the model's family knows on this protocol. */
export function applyThinkingControls(
  body: RequestBody,
  model: ThinkingModel,
  control: ThinkingControl | undefined,
): void {
  const { thinkingKind: kind, limits, protocol } = model;
  if (!control || !kind) return;
  const thinking = resolveThinking(control, kind, limits);
  if (thinking.invalidCustom !== undefined) {
    console.warn(
      `[model-protocols] thinking custom value '${thinking.invalidCustom}' is not valid for ${kind}; ` +
        "skipping thinking injection",
    );
  }
  if (!thinking.injected) return;
  if (thinking.offDegraded) {
    console.warn(
      `[model-protocols] thinking 'off' is illegal on ${kind} (forced-thinking model); ` +
        "degrading to the weakest legal on state",
    );
  }
  const isKnown =
    protocol === "anthropic-compatible"
      ? writeAnthropicFields(body, kind, thinking)
      : writeOpenAiFields(body, kind, thinking);
  if (!isKnown) warnKindProtocolSkipOnce(model);
  else if (thinking.on && THINKING_PROFILES[kind].dropTemperature) delete body.temperature;
}

function writeAnthropicFields(body: RequestBody, kind: ThinkingKind, { on, effort }: ThinkingResolution): boolean {
  if (!ANTHROPIC_THINKING_KINDS.has(kind)) return false;
  if (kind === "claude-budget") {
    const budget = Number(effort);
    body.thinking = on ? { type: "enabled", budget_tokens: budget } : { type: "disabled" };
    if (on) body.max_tokens = Math.max(Number(body.max_tokens ?? 0), budget + CLAUDE_BUDGET_MAX_TOKENS_HEADROOM);
    return true;
  }
  if (kind === "deepseek-v4") body.reasoning = { effort: on ? (effort ?? "high") : "none" };
  else body.thinking = on ? { type: "adaptive", display: "summarized" } : { type: "disabled" };
  if (on && effort) body.output_config = { effort };
  return true;
}

function writeOpenAiFields(body: RequestBody, kind: ThinkingKind, { on, effort }: ThinkingResolution): boolean {
  if (!EFFORT_ONLY_KINDS.has(kind)) {
    if (!REASONING_CONTENT_KINDS.has(kind)) return false;
    body.thinking = { type: on ? "enabled" : "disabled" };
  }
  if (effort) body.reasoning_effort = effort;
  else delete body.reasoning_effort;
  return true;
}

/** Whether an Anthropic-style model was asked to think, so that its answer should show some reasoning. */
export function requestedAnthropicThinkingOn(
  { protocol, thinkingKind: kind }: ThinkingModel,
  { thinking }: Pick<TextGenerationRequest, "thinking">,
): boolean {
  if (protocol !== "anthropic-compatible" || !thinking || !kind || !ANTHROPIC_THINKING_KINDS.has(kind)) return false;
  return resolveThinking(thinking, kind).on;
}

function warnKindProtocolSkipOnce({ keyId, thinkingKind, protocol }: ThinkingModel): void {
  warnOnce(
    keyId,
    `[model-protocols] thinking policy for a ${thinkingKind} model is not injectable on the ${protocol} path ` +
      "(kind × protocol mismatch); skipping injection — the selected thinking level will not reach the model",
  );
}

/** For an answer without any reasoning where thinking was asked for. */
export function warnZenThinkingStripOnce({ keyId, modelId }: ThinkingModel): void {
  warnOnce(
    keyId,
    `[model-protocols] thinking controls were injected for ${modelId} but the response carries no thinking blocks ` +
      "or reasoning — the gateway may be silently stripping the thinking field (research B §4)",
  );
}
