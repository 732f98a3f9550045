import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { AgentDefinition } from "../contracts/child-agents";
import { extractField, extractStringList, splitFrontMatter } from "../files/front-matter";

export const SEARCH_DIRS = [join(".brimel", "agents"), join(".claude", "agents")];

export interface AgentDefinitionQuery {
  projectPath: string;
  role: string;
  /** Folders to search after those of the project. */
  extraRoots?: readonly string[];
}

/** The first definition file of the role. One that exists but cannot be read fails the lookup. */
export async function loadAgentDefinition(query: AgentDefinitionQuery): Promise<AgentDefinition | null> {
  for (const location of buildCandidatePaths(query)) {
    const text = await readWhenPresent(location);
    if (text !== undefined) return parseAgentDefinition(text, query.role, location);
  }
  return null;
}

/** Models name the roles they call: one that would lead out of the folders has no file. */
export function buildCandidatePaths({ projectPath, role, extraRoots = [] }: AgentDefinitionQuery): string[] {
  if (/[/\\]|\.\./.test(role)) return [];
  const folders = [...SEARCH_DIRS.map((folder) => join(projectPath, folder)), ...extraRoots];
  return folders.map((folder) => join(folder, `${role}.md`));
}

export function parseAgentDefinition(text: string, role: string, location: string): AgentDefinition {
  const { header, body } = splitFrontMatter(text);
  return {
    role,
    description: extractField(header, "description"),
    model: extractField(header, "model"),
    allowedTools: extractStringList(header, "tools") ?? extractStringList(header, "allowed_tools"),
    systemPrompt: body.trim(),
    location,
  };
}

async function readWhenPresent(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, "utf8");
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) return undefined;
    throw error;
  }
}
