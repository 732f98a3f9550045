/*
 * Renders a skill as text: a title, then description, tools, resources and instructions as far as
 * the skill has them.
 */
import { relative, sep } from "node:path";
import type { SkillDefinition } from "../contracts/skill";

/** What loading a skill puts into the conversation. */
export function renderSkillPayload(skill: SkillDefinition): string {
  const { name, description, allowedTools = [], prompt } = skill;
  const sections = [
    `# Skill: ${name}`,
    description && `Description: ${description}`,
    labelledList("Allowed tools:", allowedTools),
    labelledList("Resources:", listSkillResourcePaths(skill)),
    prompt.trim() && `## Instructions\n\n${prompt.trim()}`,
  ];
  // Empty and undefined sections go before joining, so no gaps remain.
  return sections.filter(Boolean).join("\n\n");
}

/** The registered resources, relative to the skill's folder and with forward slashes. */
export function listSkillResourcePaths({ location, assets }: SkillDefinition): string[] {
  // Sorted after the paths are made relative, which mixes the three kinds: "assets/x.png" comes
  // before "references/z.md".
  return [...assets.references, ...assets.scripts, ...assets.assets]
    .map((path) => relative(location, path).split(sep).join("/"))
    .sort();
}

function labelledList(label: string, items: readonly string[]): string {
  return items.length > 0 ? [label, ...items.map((item) => `- ${item}`)].join("\n") : "";
}
