/*
 * Joins the parts of a system prompt with blank lines; the run loop appends the tool list anew in
 * each step, from the tools its policy lets through.
 */
import type { ToolDefinition } from "../contracts/tool";

const TOOLS_HEADING = "# Available Tools";

export function buildSystemPrompt(parts: {
  basePrompt: string;
  projectMeta?: string;
  skillsSummary?: string;
  toolDescriptions?: string;
}): string {
  const { basePrompt, projectMeta, skillsSummary, toolDescriptions } = parts;
  const tools = toolDescriptions?.trim() && `\n${TOOLS_HEADING}\n\n${toolDescriptions}`;
  // The base prompt keeps its place even when empty; other empty parts vanish without leaving
  // blank lines.
  return [basePrompt, projectMeta, skillsSummary, tools].filter((part, at) => at === 0 || part).join("\n\n");
}

export function appendToolDescriptions(systemPrompt: string, tools: readonly ToolDefinition[]): string {
  const lines = tools.map(({ id, description }) => `- ${id}: ${description}`);
  return `${systemPrompt}\n\n${TOOLS_HEADING}\n\n${lines.join("\n") || "(no tools available)"}`;
}
