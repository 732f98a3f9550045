// The tool server that the command-line agent starts. It offers the tools of one session and hands each call to the
// application. Nothing but answers may reach its standard output.
import { readFileSync } from "node:fs";
import { errorMessage, isRecord, parseJson } from "@tessary/shared-contracts";
import { readLines } from "../shell/main/agents/command-line-agent/read-lines";
import { createPipeClient, EXIT_CODES } from "./pipe-client";

const SERVER_NAME = "novel-writing";
const SERVER_VERSION = "0.2.1";
const DEFAULT_PROTOCOL_VERSION = "2025-11-25";
const DEFAULT_WELCOME_TIMEOUT_MS = 30_000;
/** A timer that is set to more fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;
/** What has been answered needs a moment to leave the process. */
const FLUSH_MS = 10;

const METHOD_NOT_FOUND = -32601;
const INTERNAL_ERROR = -32603;

const {
  BRIMEL_BRIDGE_PIPE: pipePath,
  BRIMEL_BRIDGE_TOKEN: token,
  BRIMEL_BRIDGE_TOOLS_JSON: toolsFile,
  BRIMEL_BRIDGE_WELCOME_TIMEOUT_MS: welcomeTimeout,
} = process.env;

const TOOLS = readTools();
const pipe = createPipeClient({ pipePath, token, welcomeTimeoutMs: readWelcomeTimeout(), log, shutDown });
let isShuttingDown = false;

// Whoever read these has gone; the end of the input tells the rest.
process.stdout.on("error", () => undefined);
process.stderr.on("error", () => undefined);

const input = readLines(takeLine);
process.stdin
  .on("data", input.push)
  .on("end", () => {
    input.end();
    log("stdin EOF, exiting");
    shutDown(EXIT_CODES.inputEnded);
  })
  .on("error", () => shutDown(EXIT_CODES.inputEnded));

function log(...parts: unknown[]): void {
  process.stderr.write(`${["[agy-bridge-mcp]", ...parts].join(" ")}\n`);
}

function shutDown(exitCode: number): void {
  if (isShuttingDown) return;
  isShuttingDown = true;
  pipe.destroy();
  setTimeout(() => process.exit(exitCode), FLUSH_MS);
}

function readTools(): unknown[] {
  if (!toolsFile) return [];
  try {
    const tools: unknown = JSON.parse(readFileSync(toolsFile, "utf8"));
    return Array.isArray(tools) ? tools : [];
  } catch (error) {
    log("tools.json read failed:", errorMessage(error));
    return [];
  }
}

function readWelcomeTimeout(): number {
  const given = Number(welcomeTimeout);
  return Number.isFinite(given) && given > 0 ? Math.min(given, LONGEST_TIMER_MS) : DEFAULT_WELCOME_TIMEOUT_MS;
}

function takeLine(line: string): void {
  if (!line.trim()) return;
  const message = parseJson(line);
  if (message === undefined) log("bad json-rpc line ignored");
  if (!isRecord(message)) return;
  const { id, method, params } = message;
  // Without an id it is a notification, which nobody expects an answer to.
  if (id === undefined || id === null || typeof method !== "string") return;
  answer(method, isRecord(params) ? params : {}).then(
    (outcome) => respond(id, outcome),
    (error) => respond(id, { error: { code: INTERNAL_ERROR, message: `internal error: ${errorMessage(error)}` } }),
  );
}

function respond(id: unknown, outcome: object): void {
  process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...outcome })}\n`);
}

async function answer(method: string, params: Record<string, unknown>): Promise<object> {
  switch (method) {
    case "initialize": {
      const { protocolVersion } = params;
      return {
        result: {
          protocolVersion: typeof protocolVersion === "string" ? protocolVersion : DEFAULT_PROTOCOL_VERSION,
          capabilities: { tools: {} },
          serverInfo: { name: SERVER_NAME, version: SERVER_VERSION },
        },
      };
    }
    case "tools/list":
      return { result: { tools: TOOLS } };
    case "tools/call":
      return { result: await callTool(typeof params.name === "string" ? params.name : "", params.arguments) };
    default:
      return { error: { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` } };
  }
}

/** A tool that fails is a result as well: the agent reads why and goes on. */
async function callTool(name: string, args: unknown): Promise<object> {
  if (name === "present_result") return textResult(presentResult(isRecord(args) ? args : {}));
  if (!TOOLS.some((tool) => isRecord(tool) && tool.name === name)) return failure(`工具 ${name} 不存在`);
  const { ok, output, error } = await pipe.pipeCall(name, args);
  if (ok) return textResult(typeof output === "string" ? output : "");
  return failure(`工具执行失败：${typeof error === "string" && error ? error : "桥通道不可用"}`);
}

function presentResult({ awaiting_intent_confirmation, summary: given }: Record<string, unknown>): string {
  const awaiting = awaiting_intent_confirmation === true;
  const summary = typeof given === "string" ? given : undefined;
  pipe.notify({ op: "present_result", awaiting, summary });
  const state = awaiting ? "等用户确认意图" : "本轮完成";
  return summary ? `已呈现（${state}）：${summary}` : `已呈现（${state}）。`;
}

function textResult(text: string) {
  return { content: [{ type: "text", text }] };
}

function failure(text: string) {
  return { ...textResult(text), isError: true };
}
