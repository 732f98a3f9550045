/*
 * Puts together the system prompt and the tool list for a run of the leader. An optional
 * definition file for the session's role supplies the opening text and narrows the tools; the base
 * prompt, project lines and skill list follow, and the interaction modes come last. Files are
 * looked up again on each call and nothing is kept here between calls, so an edited definition or
 * a new skill takes effect with the next build. The shared middle part is exported separately, for
 * prompts that need it without the leader's additions.
 */
import { access } from "node:fs/promises";
import { join } from "node:path";
import type { AgentSession } from "@tessary/shared-contracts";
import type { SkillDefinition } from "../contracts/skill";
import type { ToolDefinition } from "../contracts/tool";
import { buildInteractionCapabilitySegment } from "../leader-context/capability-segment";
import { buildSystemPrompt } from "../loop/system-prompt";
import { buildSkillCatalog } from "../skills/skill-catalogue";
import { toolRegistry } from "../tools/tool-registry";
import { loadAgentDefinition } from "./agent-definitions";
import { DEFAULT_TESSARY_PROMPT } from "./default-prompt";

export interface RunConfiguration {
  systemPrompt: string;
  tools: ToolDefinition[];
}

/**
 * How the leader runs. Nothing in the prompt changes from turn to turn, so that providers can keep it cached: the state
 * of the project travels with the conversation.
 */
export async function buildMainRunConfig(
  session: AgentSession,
  extraSkillRoots: readonly string[] = [],
): Promise<RunConfiguration> {
  const { projectPath, agentName: role } = session;
  // The extra skill folders are searched for definitions too. Without a definition the result is
  // null and the defaults apply, but one that exists and cannot be read makes the whole build
  // reject.
  const definition = await loadAgentDefinition({ projectPath, role, extraRoots: extraSkillRoots });
  // The order is fixed: role text, shared part, modes. With the role text "只谈正文。" the prompt
  // starts with that sentence, then a `---` line, then the base prompt.
  const systemPrompt = joinPrompts(
    definition?.systemPrompt,
    await buildRuntimeSystemPrompt(session, extraSkillRoots),
    buildInteractionCapabilitySegment(session),
  );
  return { systemPrompt, tools: registeredTools(definition?.allowedTools) };
}

/** What leader and children have in common. */
export async function buildRuntimeSystemPrompt(
  { projectPath }: Pick<AgentSession, "projectPath">,
  extraSkillRoots: readonly string[] = [],
): Promise<string> {
  const { skills } = await buildSkillCatalog(projectPath, extraSkillRoots);
  return buildSystemPrompt({
    basePrompt: DEFAULT_TESSARY_PROMPT,
    projectMeta: await projectMeta(projectPath),
    skillsSummary: skillsSummary(skills),
  });
}

/** Leaves out what is empty. */
export function joinPrompts(...prompts: (string | undefined)[]): string {
  // Both undefined and "" are dropped before joining, so a missing definition and one with an
  // empty body give the same prompt, without a stray separator at the top.
  return prompts.filter(Boolean).join("\n\n---\n");
}

/** In the registry's order, whatever the order of the list; every tool without one. */
export function registeredTools(allowedTools: readonly string[] = []): ToolDefinition[] {
  const tools = toolRegistry.all();
  // An empty list counts as no list. With `read_file`, `search` and `write_file` registered, the
  // list [search, no_such_tool, read_file] gives `read_file`, `search`; [no_such_tool] gives no
  // tools, since the list itself is not empty.
  return allowedTools.length > 0 ? tools.filter(({ id }) => allowedTools.includes(id)) : tools;
}

/**
 * Names the project's path and, if project.yaml is there, how to read it. The file's content is
 * not quoted, so editing it leaves the prompt as it was.
 */
async function projectMeta(projectPath: string): Promise<string> {
  // Turns the outcome into a boolean: any failure to reach the file counts as its absence and does
  // not fail the build.
  const hasDocument = await access(join(projectPath, "project.yaml")).then(
    () => true,
    () => false,
  );
  const lines = [`Project path: ${projectPath}`];
  if (hasDocument) {
    lines.push(
      "Project config: project.yaml at the project root is readable with the read_file tool; core settings (creative brief / world / characters) are retrievable with query_story.",
    );
  }
  return lines.join("\n");
}

const SKILLS_INTRODUCTION =
  "Skills are local instruction packs discovered from metadata only. When a skill is relevant, call the `skill` tool with the exact `name` to load its full SKILL.md content and resource list into the conversation. Do not assume resource contents; read listed resources explicitly when the loaded skill asks for them.";

function skillsSummary(skills: readonly SkillDefinition[]): string {
  if (skills.length === 0) return "";
  const required = skills.filter(({ priority }) => priority === "required");
  // Whatever is not exactly "required" lands here, a missing priority included, so each skill is
  // listed in one group and none is lost.
  const others = skills.filter(({ priority }) => priority !== "required");
  // Each piece ends in a line break and the join adds another, which makes the blank lines between
  // them. `trimEnd` removes the one left over at the end.
  return [
    "## Available Skills\n",
    `${SKILLS_INTRODUCTION}\n`,
    ...skillGroup("### Required skills — call immediately when triggered", required),
    ...skillGroup("### Optional skills — call when relevant", others),
  ]
    .join("\n")
    .trimEnd();
}

function skillGroup(heading: string, skills: readonly SkillDefinition[]): string[] {
  // An empty group returns no lines at all, so its heading does not stand alone.
  if (skills.length === 0) return [];
  const entries = skills.map(({ name, description }) => `#### \`${name}\`\n${description ? `${description}\n` : ""}`);
  return [`${heading}\n`, ...entries];
}
