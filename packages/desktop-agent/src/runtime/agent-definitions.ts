import { join } from "node:path";
import type { AgentDefinition } from "../contracts/child-agents";
import { extractField, extractStringList, splitFrontMatter } from "../files/front-matter";
import { isInside, isReallyInside } from "../files/inside-folder";
import { readRegularFile } from "../files/read-regular-file";

export const SEARCH_DIRS = [join(".brimel", "agents"), join(".claude", "agents")];

export interface AgentDefinitionQuery {
  projectPath: string;
  role: string;
  /** Folders to search after those of the project. */
  extraRoots?: readonly string[];
}

/** The first definition file of the role. One that exists but cannot be read fails the lookup. */
export async function loadAgentDefinition(query: AgentDefinitionQuery): Promise<AgentDefinition | null> {
  const { projectPath } = query;
  for (const location of buildCandidatePaths(query)) {
    // A project can come from anybody, and the definition goes to a model: no link may bring in another file.
    if (isInside(projectPath, location) && !(await isReallyInside(projectPath, location))) continue;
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
    return (await readRegularFile(file)).toString();
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) return undefined;
    throw error;
  }
}
