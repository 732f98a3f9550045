import { closeSync, existsSync, mkdirSync, openSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteFileSync, readRegularFileSync } from "@tessary/desktop-agent";
import { type AgyTextAgentStatusView, errorMessage } from "@tessary/shared-contracts";
import { TESSARY_TEXT_AGENT } from "./agent-definitions";
import { isTessaryAgentFile, tessaryAgentContentHash } from "./agent-markdown";
import { agentFilePath, MAX_AGENT_MD_BYTES } from "./shadowing";

export type TextAgentFileState = AgyTextAgentStatusView["fileState"];

export type TextAgentWriteResult =
  | { ok: true }
  | { ok: false; error: "foreign-conflict"; message?: undefined }
  | { ok: false; error: "operation-failed"; message: string };

/** It lies among the author's own agents. */
export const textAgentFilePath = (realHome: string): string => agentFilePath(realHome, TESSARY_TEXT_AGENT);

const readAgentFile = (path: string): string => readRegularFileSync(path).toString("utf8");

export function resolveTextAgentFileState(realHome: string, expectedMarkdown: string): TextAgentFileState {
  const path = textAgentFilePath(realHome);
  let text: string;
  try {
    if (statSync(path).size > MAX_AGENT_MD_BYTES) return "foreign";
    text = readAgentFile(path);
  } catch {
    return "missing";
  }
  const hash = tessaryAgentContentHash(text);
  if (hash === undefined) return "foreign";
  return hash === tessaryAgentContentHash(expectedMarkdown) ? "current" : "stale";
}

/** A file of the author's is never replaced, not even one that appears at this moment. */
export function writeTextAgentFile(realHome: string, markdown: string): TextAgentWriteResult {
  const path = textAgentFilePath(realHome);
  try {
    mkdirSync(dirname(path), { recursive: true });
    if (createFile(path, markdown)) return { ok: true };
    if (!isTessaryAgentFile(readAgentFile(path))) return { ok: false, error: "foreign-conflict" };
    atomicWriteFileSync(path, markdown);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: "operation-failed", message: errorMessage(error) };
  }
}

/** Answers false when there is a file already. */
function createFile(path: string, text: string): boolean {
  let file: number;
  try {
    file = openSync(path, "wx");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
  try {
    writeFileSync(file, text);
  } catch (error) {
    // Half a file has no marker, and would pass for the author's from now on.
    rmSync(path, { force: true });
    throw error;
  } finally {
    closeSync(file);
  }
  return true;
}

export function removeTextAgentFileIfOurs(realHome: string): boolean {
  const path = textAgentFilePath(realHome);
  if (!existsSync(path) || !isTessaryAgentFile(readAgentFile(path))) return false;
  rmSync(path);
  return true;
}

export interface TextAgentReconcile {
  realHome: string;
  markdown: string;
  enabled: boolean;
  log: (message: string) => void;
}

/** Brings the file up to date. While the agent is off, an older file stays as it is. */
export function reconcileTextAgentAtStartup(reconcile: TextAgentReconcile): TextAgentFileState {
  const { realHome, markdown, enabled, log } = reconcile;
  const path = textAgentFilePath(realHome);
  const state = resolveTextAgentFileState(realHome, markdown);
  if (!enabled) return state;
  if (state === "current") {
    log(`文本 Agent 版本一致：${path}`);
    return state;
  }
  if (state === "foreign") {
    log(`检测到外来同名 agent 文件，已跳过注入：${path}`);
    return state;
  }
  const isNew = state === "missing";
  const written = writeTextAgentFile(realHome, markdown);
  if (written.ok) {
    log(`文本 Agent ${isNew ? "已注入" : "已更新至当前版本"}：${path}`);
    return "current";
  }
  const reason = written.message ? `${written.error}：${written.message}` : written.error;
  log(`文本 Agent ${isNew ? "注入" : "更新"}失败（${reason}）——纯文本车道暂走无 agent 兜底，下次启动重试`);
  return state;
}
