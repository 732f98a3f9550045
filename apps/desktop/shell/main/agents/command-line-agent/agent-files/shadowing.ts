import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { readRegularFileSync } from "@tessary/desktop-agent";
import { TESSARY_BRIDGE_AGENT, TESSARY_TEXT_AGENT } from "./agent-definitions";
import { parseAgentFrontmatterName } from "./agent-markdown";

/** A larger file is no agent, and is not read. */
export const MAX_AGENT_MD_BYTES = 1024 * 1024;

const agentsFolder = (home: string): string => join(home, ".gemini", "config", "agents");

/** Our agents lie in folders of their own names. */
export const agentFilePath = (home: string, { name }: { name: string }): string =>
  join(agentsFolder(home), name, "agent.md");

/** Other agent files that claim one of the names, so that nobody can tell which agent the program takes. */
export function detectAgentNameShadowing(home: string, names: readonly string[]): string[] {
  const ownFiles = [TESSARY_TEXT_AGENT, TESSARY_BRIDGE_AGENT].map((agent) => agentFilePath(home, agent));
  return listAgentFiles(home).filter((path) => {
    if (ownFiles.includes(path)) return false;
    const name = readAgentName(path);
    return name !== undefined && names.includes(name);
  });
}

function listAgentFiles(home: string): string[] {
  try {
    return readdirSync(agentsFolder(home)).map((entry) => agentFilePath(home, { name: entry }));
  } catch {
    return [];
  }
}

function readAgentName(path: string): string | undefined {
  try {
    if (statSync(path).size > MAX_AGENT_MD_BYTES) return undefined;
    return parseAgentFrontmatterName(readRegularFileSync(path).toString("utf8"));
  } catch {
    // No agent in this folder, or none that can be read.
    return undefined;
  }
}
