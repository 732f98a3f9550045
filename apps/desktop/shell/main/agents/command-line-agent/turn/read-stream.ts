/*
 * Interprets the agent's line-by-line JSON output as the state of one turn. applyCliLine parses a
 * line, unwraps the event and returns a new accumulator, together with an effect if the reader
 * should react at once. Text and the usage of finished steps add up in the accumulator, and a
 * result event is stored there. finishCliTurn then derives the outcome from it. The caller must
 * carry the returned accumulator into the next call, because the one passed in is not changed.
 */
import { isRecord, parseJson, textUnlessEmpty } from "@tessary/shared-contracts";
import { addCliUsage, type CliUsage, emptyCliUsage, readUsage } from "./stream-usage";

/** What a tool step tells of itself. A key that the event has is present, even when its value is null. */
export interface ToolStepInfo {
  name?: string;
  parameters?: unknown;
  output?: unknown;
  error?: unknown;
}

export interface ToolStep {
  /** -1 when the event has none. */
  stepIndex: number;
  toolName?: string;
  toolInfo?: ToolStepInfo;
}

/** What one line of the agent's output tells its reader. */
export interface LineEffect {
  /**
   * One line sets at most one of these fields.
   */
  textDelta?: string;
  toolStepStarted?: ToolStep;
  toolStepError?: ToolStep;
  toolStepResult?: ToolStep & { toolInfo: ToolStepInfo };
  init?: { toolsCount?: number; permissionMode?: string; model?: string };
  unknownEvent?: { type: string };
}

export interface CliTurnResult {
  status: string;
  response?: string;
  conversationId?: string;
  deniedActions: string[];
}

/** What has arrived of a turn. */
export interface CliTurnAccumulator {
  /** The pieces of the answer, joined. */
  text: string;
  stepUsageSum: CliUsage;
  /**
   * Tells a sum that is still empty because no usage was reported from one that was really
   * counted.
   */
  sawStepUsage: boolean;
  /** Ends the turn. */
  result?: CliTurnResult;
}

/** How a turn ended by its result. */
export type EndedTurn =
  | { kind: "success"; text: string; usage: CliUsage; sawStepUsage: boolean }
  | { kind: "canceled" }
  | { kind: "error"; status: string; message: string };

/**
 * No result means that the output held no result event, whatever text had arrived by then.
 */
export type CliTurnOutcome = EndedTurn | { kind: "no-result" };

interface AppliedLine {
  accumulator: CliTurnAccumulator;
  effect?: LineEffect;
}

export const createCliTurnAccumulator = (): CliTurnAccumulator => ({
  text: "",
  stepUsageSum: emptyCliUsage(),
  sawStepUsage: false,
});

/** Never fails: a line that makes no sense has no effect. */
export function applyCliLine(accumulator: CliTurnAccumulator, line: string): AppliedLine {
  const parsed = parseJson(line);
  // Arrays pass this test as well, and end below as an untyped unknown event.
  if (typeof parsed !== "object" || parsed === null) return { accumulator };
  const { kind, payload } = readStreamEvent(parsed as Record<string, unknown>);
  // This happens when a known name such as "result" stands in the event field but no object lies
  // under that key. The event is reported as unknown, and the state stays as it was.
  if (!payload) return { accumulator, effect: unknownEvent(`${kind} (nested payload missing)`) };
  switch (kind) {
    case "init":
      return { accumulator, effect: { init: readInit(payload) } };
    case "step_update":
      return applyStep(accumulator, payload);
    case "result":
      // There is no effect here: the reader finds the result in the accumulator. A later result
      // replaces an earlier one.
      return { accumulator: { ...accumulator, result: readResult(payload) } };
    default:
      return { accumulator, effect: unknownEvent(kind ?? "(untyped)") };
  }
}

const unknownEvent = (type: string): LineEffect => ({ unknownEvent: { type } });

const NESTED_EVENT_KEYS: readonly unknown[] = ["init", "step_update", "result"];

/** The agent nests an event below its name, or writes it flat. Without a payload, the nested one is missing. */
export function readStreamEvent(event: Record<string, unknown>): { kind?: string; payload?: Record<string, unknown> } {
  // The event field takes precedence over type. A name outside the three known ones is returned
  // with the whole event as payload, so it is reported as an unknown type and not as a missing
  // payload.
  const kind = textUnlessEmpty(event.event);
  if (!kind) return { kind: textUnlessEmpty(event.type), payload: event };
  if (!NESTED_EVENT_KEYS.includes(kind)) return { kind, payload: event };
  const payload = event[kind];
  return { kind, payload: isRecord(payload) ? payload : undefined };
}

const textOf = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);

const readInit = ({ tools, permission_mode, model }: Record<string, unknown>): LineEffect["init"] => ({
  ...(Array.isArray(tools) && { toolsCount: tools.length }),
  ...(typeof permission_mode === "string" && { permissionMode: permission_mode }),
  ...(typeof model === "string" && { model }),
});

function applyStep(before: CliTurnAccumulator, step: Record<string, unknown>): AppliedLine {
  const isDone = step.state === "DONE";
  // Usage counts when a step is DONE. Figures sent while it is still running are skipped, so they
  // are not added on top of the final ones.
  const usage = isDone ? readUsage(step.usage) : undefined;
  const accumulator = usage
    ? { ...before, stepUsageSum: addCliUsage(before.stepUsageSum, usage), sawStepUsage: true }
    : before;

  const textDelta = step.step_type === "agent_response" ? textUnlessEmpty(step.text_delta) : undefined;
  // A finished answer step may carry both text and usage. The usage is already in the accumulator
  // at this point, so both are kept.
  if (textDelta) {
    return { accumulator: { ...accumulator, text: before.text + textDelta }, effect: { textDelta } };
  }
  return { accumulator, effect: step.step_type === "tool" ? toolEffect(step) : undefined };
}

function toolEffect(event: Record<string, unknown>): LineEffect | undefined {
  const toolInfo = readToolStepInfo(event.tool_info);
  const toolName = readToolStepName(event, toolInfo);
  const step: ToolStep = {
    stepIndex: typeof event.step_index === "number" ? event.step_index : -1,
    ...(toolName && { toolName }),
    ...(toolInfo && { toolInfo }),
  };
  // A start is reported even for a step without name or index, which then has index -1. An error
  // needs a name or info, and a result needs info.
  if (event.state === "ACTIVE") return { toolStepStarted: step };
  if (event.state === "ERROR" && (toolName || toolInfo)) return { toolStepError: step };
  if (event.state === "DONE" && toolInfo) return { toolStepResult: { ...step, toolInfo } };
  return undefined;
}

export function readToolStepInfo(raw: unknown): ToolStepInfo | undefined {
  if (!isRecord(raw)) return undefined;
  const name = textUnlessEmpty(raw.name);
  const info: ToolStepInfo = {
    ...(name && { name }),
    ...("parameters" in raw && { parameters: raw.parameters }),
    ...("output" in raw && { output: raw.output }),
    ...("error" in raw && { error: raw.error }),
  };
  // Info without a usable key counts as absent. A DONE step with an empty tool_info therefore
  // yields no result.
  return Object.keys(info).length > 0 ? info : undefined;
}

/**
 * The name on the event itself wins over the one inside its tool info.
 */
export const readToolStepName = (event: Record<string, unknown>, info: ToolStepInfo | undefined): string | undefined =>
  textUnlessEmpty(event.tool_name) ?? info?.name;

const readResult = (event: Record<string, unknown>): CliTurnResult => ({
  status: textOf(event.status) ?? "UNKNOWN",
  response: textOf(event.response),
  conversationId: textOf(event.conversation_id),
  deniedActions: readDeniedActions(event.denied_actions),
});

export function readDeniedActions(raw: unknown): string[] {
  if (!Array.isArray(raw)) return [];
  // An entry is either a string or an object with an action. Whatever yields no string becomes an
  // empty array, which flatMap removes: "mcp", {action: "run"} and 5 give "mcp" and "run".
  return raw.flatMap((item: unknown) => textOf(isRecord(item) ? item.action : item) ?? []);
}

const EMPTY_SUCCESS =
  "antigravity-cli turn ended with SUCCESS but produced no response text (empty response and zero text deltas)";

export function finishCliTurn({
  result,
  text: streamed,
  stepUsageSum,
  sawStepUsage,
}: CliTurnAccumulator): CliTurnOutcome {
  if (!result) return { kind: "no-result" };
  const { status, response } = result;
  // Checked before the general failure below, so that a stopped turn is not reported as an error.
  if (status === "CANCELED" || status === "INTERRUPTED") return { kind: "canceled" };
  if (status !== "SUCCESS") {
    // An empty response is replaced as well, so the error has a message in either case.
    return { kind: "error", status, message: response || `antigravity-cli turn ended with status ${status}` };
  }
  // Trimming serves the test alone; the text is returned with its spaces. A blank response gives
  // way to the streamed pieces, so "a" and "b" yield "ab".
  const text = response?.trim() ? response : streamed;
  // With neither a response nor streamed text, SUCCESS becomes an error of status EMPTY, which
  // keeps it apart from the statuses the agent reports as failures.
  if (!text.trim()) return { kind: "error", status: "EMPTY", message: EMPTY_SUCCESS };
  return { kind: "success", text, usage: stepUsageSum, sawStepUsage };
}
