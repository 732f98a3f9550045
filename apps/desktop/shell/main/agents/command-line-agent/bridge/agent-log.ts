import { closeSync, existsSync, openSync, readdirSync, readSync } from "node:fs";
import { join } from "node:path";
import type { Logger } from "../../../ground/logging/process-logger";
import { agyCliLogDirFor, agyCliLogLinkPathFor, bridgeHomeDirFor } from "./home";

/** Enough for the start of a conversation, which tells what was loaded. */
const HEAD_BYTES = 131_072;

export interface AgyCliLogInspection {
  state: "agent-loaded" | "agent-not-loaded" | "agent-fallback" | "unknown";
  logDir?: string;
  logFile?: string;
  detail?: string;
}

export interface AgyCliLogInput {
  homeRoot: string;
  sessionId: string;
}

/** Whether the agent took our instructions, by its own log. */
export function inspectAgyCliLog({ homeRoot, sessionId }: AgyCliLogInput): AgyCliLogInspection {
  let homeDir: string;
  try {
    homeDir = bridgeHomeDirFor(homeRoot, sessionId);
  } catch {
    return { state: "unknown", detail: "假宿路径段派生拒绝（sessionId 非法）" };
  }
  const logDir = agyCliLogDirFor(homeDir);
  const logFile = findLogFile(agyCliLogLinkPathFor(homeDir), logDir);
  if (!logFile) {
    const detail = "尚无本会话日志（进程未起 / 假宿已随进程退出删除 / 路径不可写——agy 静默）";
    return { state: "unknown", logDir, detail };
  }
  const head = readHead(logFile);
  if (head === undefined) {
    return { state: "unknown", logDir, logFile, detail: "日志存在但读不了（权限 / 半截写）" };
  }
  return { ...classifyLog(head), logDir, logFile };
}

function findLogFile(link: string, logDir: string): string | undefined {
  if (existsSync(link)) return link;
  try {
    const latest = readdirSync(logDir)
      .filter((name) => /^cli-\d{8}_\d{6}\.log$/.test(name))
      .sort()
      .at(-1);
    return latest && join(logDir, latest);
  } catch {
    return undefined;
  }
}

function readHead(file: string): string | undefined {
  try {
    const descriptor = openSync(file, "r");
    try {
      const head = Buffer.alloc(HEAD_BYTES);
      return head.toString("utf8", 0, readSync(descriptor, head, 0, HEAD_BYTES, 0));
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return undefined;
  }
}

function classifyLog(head: string): Pick<AgyCliLogInspection, "state" | "detail"> {
  if (/Agent "[^"\n]*" not found, falling back to default/.test(head)) {
    const detail = '命中 fallback 记录行（Agent "<name>" not found, falling back to default）';
    return { state: "agent-fallback", detail };
  }
  const agent = lastFlag(head, /conversation_manager\.go:\d+\]\s+Starting new conversation \(agent=(true|false)\)/g);
  const script = lastFlag(head, /server\.go:\d+\]\s+Creating new cascade trajectory \(agentScript=(true|false)\)/g);
  if (agent === "true" && script === "true") return { state: "agent-loaded" };
  if (agent === "false" && script === "false") {
    return { state: "agent-not-loaded", detail: "agent=false 且 agentScript=false（未请求或静默未加载）" };
  }
  return { state: "unknown", detail: "未命中 agent 判据行（进程刚起步 / 日志截断 / 文案漂移）" };
}

const lastFlag = (text: string, line: RegExp): string | undefined => [...text.matchAll(line)].at(-1)?.[1];

export type ObservationReason = "session-open" | "first-turn-completed" | "empty-turn-failure";

/** Only records: nothing in the turn depends on it. */
export function observeAgyCliAgentState(
  { reason, ...input }: AgyCliLogInput & { reason: ObservationReason },
  log: Pick<Logger, "info" | "warn">,
): AgyCliLogInspection {
  const { state, ...known } = inspectAgyCliLog(input);
  const facts = { component: "agy-bridge", sessionId: input.sessionId, reason, agentState: state, ...known };
  const level = reason === "empty-turn-failure" ? "warn" : "info";
  log[level](facts, `agy cli log observation (${reason}): agent state = ${state}`);
  return { state, ...known };
}
