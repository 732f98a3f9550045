import { readFileSync } from "node:fs";
import { join } from "node:path";
import { errorMessage, isRecord, recordOf, textsIn } from "@tessary/shared-contracts";

/** The name under which the agent knows the writing tools. */
export const BRIDGE_MCP_SERVER_NAME = "novel-writing";

/** The agent's own settings. Only `permissions` means anything here. */
export type AgySettings = Record<string, unknown>;

export type AgySettingsRead =
  | { ok: true; value: AgySettings }
  | { ok: false; kind: "empty"; path?: string }
  | { ok: false; kind: "corrupt"; message: string; path?: string };

export const agySettingsPath = (home: string): string => join(home, ".gemini", "antigravity-cli", "settings.json");

export function readAgySettingsFromDisk(realHome: string): AgySettingsRead {
  const path = agySettingsPath(realHome);
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { ok: false, kind: "empty" };
    return { ok: false, kind: "corrupt", message: errorMessage(error), path };
  }
  const settings = parseAgySettings(text);
  return settings.ok ? settings : { ...settings, path };
}

export function parseAgySettings(text: string | undefined): AgySettingsRead {
  if (!text?.trim()) return { ok: false, kind: "empty" };
  try {
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return { ok: true, value };
    return { ok: false, kind: "corrupt", message: "settings 顶层不是 JSON 对象" };
  } catch (error) {
    return { ok: false, kind: "corrupt", message: errorMessage(error) };
  }
}

/** Allows every tool of the server. */
export const bridgePreauthRule = (serverName: string): string => `mcp(${serverName}/*)`;

/** The settings under which the agent may use the server's tools without asking. For a copy: the author's file stays. */
export function mergeAgySettingsWithPreauth(settings: AgySettings, serverName: string): AgySettings {
  const permissions = recordOf(settings.permissions);
  const allow = textsIn(permissions?.allow);
  const rule = bridgePreauthRule(serverName);
  if (allow.includes(rule)) return settings;
  return { ...settings, permissions: { ...permissions, allow: [...allow, rule] } };
}

/** The author's own rules that forbid the server's tools, or want to be asked. */
export function detectPreauthConflicts(settings: AgySettings, serverName: string): string[] {
  const permissions = recordOf(settings.permissions);
  const rules = [...textsIn(permissions?.deny), ...textsIn(permissions?.ask)];
  return [...new Set(rules.filter((rule) => rule.includes(serverName) || rule === "mcp(*)"))];
}
