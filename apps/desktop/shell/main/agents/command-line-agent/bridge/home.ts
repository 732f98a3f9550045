import { existsSync, readFileSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { atomicWriteParts, type BridgeFaceEntry, isInside } from "@tessary/desktop-agent";
import { parseJson, recordOf } from "@tessary/shared-contracts";
import { TESSARY_BRIDGE_AGENT, TESSARY_TEXT_AGENT } from "../agent-files/agent-definitions";
import { renderAgentMarkdown } from "../agent-files/agent-markdown";
import { agentFilePath, detectAgentNameShadowing } from "../agent-files/shadowing";
import {
  type AgySettings,
  agySettingsPath,
  BRIDGE_MCP_SERVER_NAME,
  mergeAgySettingsWithPreauth,
  readAgySettingsFromDisk,
} from "../consent/author-settings";
import { copyAgentFolder } from "./copy-agent-folder";

export class AgyBridgeHomeError extends Error {
  override readonly name = "AgyBridgeHomeError";
}

export const defaultAgyBridgeHomeRoot = (realHome: string): string => join(realHome, ".brimel", "agy-bridge", "home");

/** Two sessions may share a name here; the marker in the folder tells whose it is. */
export function bridgeHomeDirFor(homeRoot: string, sessionId: string): string {
  const name = sessionId.replace(/[^A-Za-z0-9._-]+/g, "_");
  if (["", ".", ".."].includes(name)) {
    throw new Error(`invalid bridge session id for home dir: ${JSON.stringify(sessionId)}`);
  }
  return join(homeRoot, name);
}

export const homeMarkerPath = (homeDir: string): string => join(homeDir, "marker.json");

/** Where the agent writes its log when it lives in this home. */
export const agyCliLogLinkPathFor = (homeDir: string): string => join(homeDir, ".gemini", "antigravity-cli", "cli.log");
export const agyCliLogDirFor = (homeDir: string): string => join(homeDir, ".gemini", "antigravity-cli", "log");

/** A home is written and removed as a whole: the author's own folders must lie outside. */
export function assertFakeHomePath(homeDir: string, homeRoot: string, realHome: string): void {
  const [home, root, real] = [resolve(homeDir), resolve(homeRoot), resolve(realHome)];
  const gemini = join(real, ".gemini");
  if (home === root || !isInside(root, home)) {
    throw new AgyBridgeHomeError(`假宿目录必须位于 ${root} 之内（收到 ${homeDir}）`);
  }
  if (isInside(home, real)) {
    throw new AgyBridgeHomeError(
      `假宿目录不得等于或包含真实用户目录（${home} vs ${real}）——真实目录整个落进假宿树会被假宿写入或清扫误删`,
    );
  }
  if (isInside(home, gemini)) {
    throw new AgyBridgeHomeError(
      `假宿目录不得等于或包含真实 agy 凭据目录（${home} vs ${gemini}）——真实 .gemini 必须完整留在假宿树外`,
    );
  }
  if (isInside(gemini, home)) {
    throw new AgyBridgeHomeError(
      `假宿目录不得位于真实 agy 凭据目录之内（${home} 在 ${gemini} 内）——假宿不得落进真实凭据树`,
    );
  }
}

/** What a session's home says about the way back to the application. */
export interface BridgeHomePayload {
  homeDir: string;
  sessionId: string;
  pipeName: string;
  token: string;
  tools: readonly BridgeFaceEntry[];
}

export interface BridgeHomePlaces {
  homeRoot: string;
  realHome: string;
  /** The tool server, and the program that runs it. */
  mcpServerPath: string;
  execPath: string;
}

/** A home in which the agent finds the author's settings and login, and our tools. The author's own folder is only read. */
export async function prepareBridgeHome(payload: BridgeHomePayload, places: BridgeHomePlaces): Promise<void> {
  const { homeDir, sessionId } = payload;
  const { homeRoot, realHome } = places;
  assertFakeHomePath(homeDir, homeRoot, realHome);
  const gemini = join(realHome, ".gemini");
  if (!existsSync(gemini)) {
    throw new AgyBridgeHomeError(`agy 配置目录不存在（${gemini}）——请先安装并登录 agy CLI 再使用工具桥`);
  }
  const settings = mergeAgySettingsWithPreauth(readAuthorSettings(realHome), BRIDGE_MCP_SERVER_NAME);
  assertOwnHome(homeDir, sessionId);

  // It holds a copy of the author's login.
  await mkdir(homeRoot, { recursive: true, mode: 0o700 });
  try {
    // What an earlier run left there would mix with the copy.
    await rm(homeDir, { recursive: true, force: true });
    await mkdir(homeDir);
    await copyAgentFolder(gemini, join(homeDir, ".gemini"), homeRoot);
    assertNoShadowing(homeDir);
    await writeOwnFiles(settings, payload, places);
  } catch (error) {
    await rm(homeDir, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  }
}

function readAuthorSettings(realHome: string): AgySettings {
  const settings = readAgySettingsFromDisk(realHome);
  if (settings.ok) return settings.value;
  if (settings.kind === "empty") return {};
  throw new AgyBridgeHomeError(
    `无法读取你的 agy 设置文件（${agySettingsPath(realHome)}）：${settings.message}——已阻断，不会覆写。请先修复该文件或删除后由 agy 重建。`,
  );
}

function assertOwnHome(homeDir: string, sessionId: string): void {
  const owner = readHomeMarker(homeDir).sessionId;
  if (owner === undefined || owner === sessionId) return;
  throw new AgyBridgeHomeError(
    `假宿目录 ${homeDir} 已归属另一会话（marker sessionId=${owner}，本次=${sessionId}）——sessionId 净化撞段，拒绝复用`,
  );
}

/** Whose home it is, in so far as its marker can be read. */
export function readHomeMarker(homeDir: string): { pid?: number; sessionId?: string } {
  let text: string;
  try {
    text = readFileSync(homeMarkerPath(homeDir), "utf8");
  } catch {
    return {};
  }
  const { pid, sessionId } = recordOf(parseJson(text)) ?? {};
  return {
    pid: typeof pid === "number" && Number.isInteger(pid) && pid > 0 ? pid : undefined,
    sessionId: typeof sessionId === "string" ? sessionId : undefined,
  };
}

function assertNoShadowing(homeDir: string): void {
  const shadowing = detectAgentNameShadowing(homeDir, [TESSARY_BRIDGE_AGENT.name, TESSARY_TEXT_AGENT.name]);
  if (shadowing.length === 0) return;
  throw new AgyBridgeHomeError(
    `假宿内同名 agent 遮蔽，桥 agent 可能被静默顶替：${shadowing.join("；")}——桥会话拒绝开启。请处理你的 agy 全局 agents（改名或移走同名文件）后重试。`,
  );
}

async function writeOwnFiles(
  settings: AgySettings,
  { homeDir, sessionId, pipeName, token, tools }: BridgeHomePayload,
  { mcpServerPath, execPath }: BridgeHomePlaces,
): Promise<void> {
  const toolsFile = join(homeDir, "bridge", "tools.json");
  const server = {
    command: execPath,
    args: [mcpServerPath],
    env: { BRIMEL_BRIDGE_PIPE: pipeName, BRIMEL_BRIDGE_TOKEN: token, BRIMEL_BRIDGE_TOOLS_JSON: toolsFile },
  };
  const files: [path: string, text: string][] = [
    [agySettingsPath(homeDir), jsonText(settings)],
    // Whole: the author's other tool servers have no place here.
    [
      join(homeDir, ".gemini", "config", "mcp_config.json"),
      jsonText({ mcpServers: { [BRIDGE_MCP_SERVER_NAME]: server } }),
    ],
    [toolsFile, jsonText(tools)],
    [agentFilePath(homeDir, TESSARY_BRIDGE_AGENT), renderAgentMarkdown(TESSARY_BRIDGE_AGENT)],
    // Last: a home without one is not finished.
    [homeMarkerPath(homeDir), jsonText({ pid: process.pid, sessionId, createdAt: new Date().toISOString() })],
  ];
  for (const [path, text] of files) {
    await mkdir(dirname(path), { recursive: true });
    await atomicWriteParts(path, [text]);
  }
}

const jsonText = (value: unknown): string => JSON.stringify(value, null, 2);
