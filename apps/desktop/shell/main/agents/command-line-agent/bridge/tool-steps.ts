/*
 * Reads what the agent reports about its tool steps and tells calls to tool servers from uses of
 * its own tools. A server call is known by the shape of its parameters; recordOfStep stores what
 * was parsed as `mcp`, and the checks for the bridge's server rely on that field. The rest reads
 * refusals, either from a step's error message or from a list of denied actions.
 */
import { isRecord } from "@tessary/shared-contracts";
import { BRIDGE_MCP_SERVER_NAME } from "../consent/author-settings";
import { MCP_PERMISSION_SUBJECT, parsePermissionSoftDenyMessageSubject } from "../turn/failures";
import type { ToolStep, ToolStepInfo } from "../turn/read-stream";

/** The agent's own tool through which it calls those of tool servers. */
export const AGY_MCP_DISPATCHER_TOOL_NAME = "call_mcp_tool";

export interface McpDispatch {
  serverName: string;
  toolName: string;
  arguments?: unknown;
}

/** One event of a tool step, as the agent reported it. */
export interface ToolStepRecord {
  phase: "started" | "result" | "error";
  stepIndex: number;
  toolName?: string;
  /** Absent for tools that the agent brings itself. */
  mcp?: McpDispatch;
  info?: ToolStepInfo;
}

/** Whether the agent said how its turn ends. */
export interface PresentRecord {
  called: boolean;
  awaiting?: boolean;
}

/**
 * For a server call, `toolName` stays the name of the step itself, and the tool that was reached
 * stands in `mcp.toolName`. Absent or empty values leave no key behind.
 */
export function recordOfStep(phase: ToolStepRecord["phase"], { stepIndex, toolName, toolInfo }: ToolStep) {
  const mcp = parseMcpDispatch(toolInfo);
  const record: ToolStepRecord = {
    phase,
    stepIndex,
    ...(toolName && { toolName }),
    ...(mcp && { mcp }),
    ...(toolInfo && { info: toolInfo }),
  };
  return record;
}

/**
 * Both names must be strings, or the step is no server call. `{ ServerName: "s", ToolName: "t",
 * Arguments: null }` keeps `arguments: null`, while without `Arguments` the result has no such
 * key.
 */
export function parseMcpDispatch(info: ToolStepInfo | undefined): McpDispatch | undefined {
  const parameters = info?.parameters;
  if (!isRecord(parameters)) return undefined;
  const { ServerName: serverName, ToolName: toolName } = parameters;
  if (typeof serverName !== "string" || typeof toolName !== "string") return undefined;
  return { serverName, toolName, ...("Arguments" in parameters && { arguments: parameters.Arguments }) };
}

export const isBridgeStep = ({ mcp }: ToolStepRecord): boolean => mcp?.serverName === BRIDGE_MCP_SERVER_NAME;

/**
 * The dispatcher's name is checked first, so a dispatcher step whose parameters cannot be read
 * still does not pass for a built-in one.
 */
export function isBuiltinToolStep(toolName: string | undefined, info: ToolStepInfo | undefined): boolean {
  if (toolName === AGY_MCP_DISPATCHER_TOOL_NAME || info?.name === AGY_MCP_DISPATCHER_TOOL_NAME) return false;
  return parseMcpDispatch(info) === undefined;
}

/**
 * Changes the caller's object and never sets `called` back to false. A later call without a
 * boolean flag keeps the earlier `awaiting`. The phase plays no part here.
 */
export function notePresentResult(record: ToolStepRecord, present: PresentRecord): void {
  if (!isBridgeStep(record) || record.mcp?.toolName !== "present_result") return;
  present.called = true;
  const args = record.mcp.arguments;
  if (isRecord(args) && typeof args.awaiting_intent_confirmation === "boolean") {
    present.awaiting = args.awaiting_intent_confirmation;
  }
}

/** What the agent was refused, when that is why the step failed. */
export function parseSoftDenySubjectFromToolInfo(info: ToolStepInfo | undefined): string | undefined {
  const message = toolErrorMessage(info);
  return message === undefined ? undefined : parsePermissionSoftDenyMessageSubject(message);
}

/**
 * An error that is plain text, or has no text message, gives undefined and therefore no refused
 * subject.
 */
function toolErrorMessage(info: ToolStepInfo | undefined): string | undefined {
  const error = info?.error;
  return isRecord(error) && typeof error.message === "string" ? error.message : undefined;
}

export const hasMcpDeniedAction = (actions: readonly string[]): boolean => actions.includes(MCP_PERMISSION_SUBJECT);

/**
 * Not the opposite of hasMcpDeniedAction: a mixed list makes both true, and an empty one makes
 * both false.
 */
export const hasBuiltinDeniedAction = (actions: readonly string[]): boolean =>
  actions.some((action) => action !== MCP_PERMISSION_SUBJECT);
