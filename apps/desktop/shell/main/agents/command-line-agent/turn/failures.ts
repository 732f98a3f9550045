/*
 * Turns what the agent said about a failed turn into the error types shared with other providers,
 * so that callers can treat the failures alike. classifyCliError searches the message and the
 * standard error excerpt together and runs its checks in a fixed order. Refused permissions take a
 * second path: the subject of the refusal is extracted first, and it decides between the guidance
 * for built-in tools and that for bridge tools. Separate helpers make and throw the abort error.
 */
import {
  isContextOverflowError,
  ProtocolContextOverflowError,
  ProtocolHttpError,
  ProtocolSchemaError,
} from "@tessary/model-protocols";
import { ABORT_ERROR_NAME } from "@tessary/shared-contracts";

const AUTH_GUIDANCE =
  "antigravity-cli authentication failed: the CLI is not logged in or its login has expired. Run the agy CLI in a terminal to complete the interactive login, then retry.";
const BUILTIN_TOOL_GUIDANCE =
  "antigravity-cli turn produced no output: the model invoked a built-in agy tool (command/browser/search family) that headless mode cannot prompt permissions for, so it was auto-denied. Built-in tools cannot be granted in headless runs; file, story-data and web work must go through the MCP bridge tools provided to this session.";
const BRIDGE_TOOL_GUIDANCE =
  "antigravity-cli turn produced no output: the model called an MCP bridge tool that this session's pre-authorization rules deny, and headless mode cannot prompt for permission, so the call was auto-denied. This is a session authorization fact, not a model failure — switching models hits the same wall. Review the MCP tool-bridge authorization in Settings → Models → MCP Tool Bridge (or the agy permission rules), then retry.";

/** The subject of a refused permission when the tool belongs to the bridge. Any other is a tool of the agent's own. */
export const MCP_PERMISSION_SUBJECT = "mcp";

export function createCliAbortError(): Error {
  const error = new Error("antigravity-cli generation aborted");
  error.name = ABORT_ERROR_NAME;
  return error;
}

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw createCliAbortError();
}

/** What the agent said of a failure, sorted as the failures of other providers are. The first match decides. */
export function classifyCliError(message: string, excerpt: string): Error {
  // The cause may stand in either place: the message can be a bare "failed" while standard error
  // says "rpc status: 401 denied".
  const text = `${message}\n${excerpt}`;
  // Login comes before quota, so "Authentication required" beside "quota exceeded" gives 401. The
  // guidance replaces the agent's message, and the excerpt is handed on with the error.
  if (isAuthError(text)) return new ProtocolHttpError(AUTH_GUIDANCE, 401, excerpt);
  if (isQuotaError(text)) return new ProtocolHttpError(message, 429, excerpt);
  if (isInvalidModelError(text)) return new ProtocolSchemaError(message);
  // A refusal whose subject is "mcp" makes this check false even if the text also says
  // "auto-denied", and so reaches the bridge check below.
  if (isBuiltinToolAutoDeny(text)) return new ProtocolHttpError(BUILTIN_TOOL_GUIDANCE, 412, excerpt);
  if (hasMcpPermissionSoftDeny(text)) return new ProtocolHttpError(BRIDGE_TOOL_GUIDANCE, 412, excerpt);
  const failure = new ProtocolHttpError(message, 502, excerpt);
  // The overflow test gets the finished error rather than the message, so "CONTEXT_LENGTH
  // exceeded" on standard error counts even when the message is "failed".
  return isContextOverflowError(failure) ? new ProtocolContextOverflowError(message, 502, excerpt) : failure;
}

/**
 * The bare number 401 is not enough; it must follow "status:", as in "status: 401".
 */
export const isAuthError = (text: string): boolean =>
  /authenticat|auth required|not logged in|login required|status: ?401\b/i.test(text);

/** Time stamps and process numbers hold the same digits. */
export const isQuotaError = (text: string): boolean =>
  /quota|rate.?limit|(?<!\d)429(?!\d)|too many requests/i.test(text);

export const isInvalidModelError = (text: string): boolean =>
  /invalid model|unknown model|model not (?:found|supported)/i.test(text);

export function isBuiltinToolAutoDeny(text: string): boolean {
  const subject = findPermissionSoftDenySubject(text);
  // A named subject settles the question. The general phrases below count only when no subject was
  // found, and then the tool is taken for a built-in one.
  if (subject) return !isMcpPermissionSubject(subject);
  return /no output produced|auto-denied|cannot prompt for/i.test(text);
}

export const hasMcpPermissionSoftDeny = (text: string): boolean =>
  isMcpPermissionSubject(findPermissionSoftDenySubject(text));

export const isMcpPermissionSubject = (subject: string | undefined): boolean => subject === MCP_PERMISSION_SUBJECT;

/** What was refused, where the agent could not ask the author. */
export function findPermissionSoftDenySubject(text: string): string | undefined {
  // The two sources can disagree, and "mcp" in either wins. For "permission check failed for
  // command: ls" with "mcp" quoted on standard error, the message gives "command" and the result
  // is "mcp". If neither is "mcp", the message goes first.
  const inMessage = parsePermissionSoftDenyMessageSubject(text);
  if (isMcpPermissionSubject(inMessage)) return inMessage;
  const onStderr = parsePermissionSoftDenyStderrSubject(text);
  return isMcpPermissionSubject(onStderr) ? onStderr : (inMessage ?? onStderr);
}

export function parsePermissionSoftDenyMessageSubject(text: string): string | undefined {
  const phrase = "permission check failed for ";
  const start = text.indexOf(phrase);
  // The rest of the text is passed on, and the normalizer cuts it at the first quote, space,
  // bracket, colon or slash: "mcp(novel-writing/write_file)" becomes "mcp".
  return start < 0 ? undefined : normalizeSubject(text.slice(start + phrase.length));
}

/**
 * Without a match the empty string goes to the normalizer, which finds no leading word in it and
 * gives undefined.
 */
export const parsePermissionSoftDenyStderrSubject = (text: string): string | undefined =>
  normalizeSubject(/the "([^"]+)" permission that headless mode cannot prompt for/.exec(text)?.[1] ?? "");

/** Of "mcp(server/tool)" only the kind counts. */
const normalizeSubject = (text: string): string | undefined => /^[^"\s(:/]+/.exec(text.trim())?.[0];
