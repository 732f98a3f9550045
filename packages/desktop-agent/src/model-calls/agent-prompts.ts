import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage, isRecord } from "@tessary/shared-contracts";
import { readYaml } from "../files/read-yaml";
import { logger } from "../runs/logger";

/** What a role is told: its instructions, and the message that every task fills in. Both may be empty. */
export interface AgentPrompt {
  system: string;
  userTemplate: string;
}

export const DEFAULT_PROMPTS_DIR = join(import.meta.dirname, "..", "..", "prompts");

let promptsDir = DEFAULT_PROMPTS_DIR;
const promptCache = new Map<string, AgentPrompt>();

/** The folder with one file a role. */
export function setPromptsBaseDir(folder: string): void {
  promptsDir = folder;
  promptCache.clear();
}

export function resolvePromptsDir(): string {
  return promptsDir;
}

/** A missing file never fails the caller and is looked for again; a broken one stays empty until the next start. */
export async function loadAgentPrompt(role: string): Promise<AgentPrompt> {
  const known = promptCache.get(role);
  if (known) return known;
  let text: string;
  try {
    text = await readFile(join(promptsDir, `${role}.yaml`), "utf8");
  } catch (error) {
    logger.warn({ role, err: errorMessage(error) }, "loadAgentPrompt: failed to read prompt file → degrade to empty");
    return { system: "", userTemplate: "" };
  }
  const prompt = parseAgentPromptYaml(text);
  promptCache.set(role, prompt);
  return prompt;
}

export function parseAgentPromptYaml(text: string): AgentPrompt {
  let fields: unknown;
  try {
    fields = readYaml(text);
  } catch (error) {
    logger.warn({ err: errorMessage(error) }, "parseAgentPromptYaml: malformed yaml → degrade to empty");
  }
  const { system, user } = isRecord(fields) ? fields : {};
  return {
    system: typeof system === "string" ? system : "",
    userTemplate: typeof user === "string" ? user : "",
  };
}

/** Fills in every `{{name}}`. What was filled in is not looked through again: it is the story's own text. */
export function renderTemplate(
  template: string,
  variables: Readonly<Record<string, string | null | undefined>>,
): string {
  return template.replace(/\{\{(\w+)\}\}/g, (_, name: string) => {
    if (Object.hasOwn(variables, name)) return variables[name] ?? "";
    logger.warn({ name }, "renderTemplate: missing var replaced with empty string");
    return "";
  });
}

/** The roles' prompts are Chinese, and so would be what they write. */
const OTHER_LANGUAGE = `这本书不是用中文写的。正文和你写的每一句话，都用这本书的语言；字段名、规定好的标题、开头和取值照旧。`;

/** What a role is to do with the story's texts, in the language of the story. */
export function renderTask(template: string, variables: Parameters<typeof renderTemplate>[1]): string {
  const task = renderTemplate(template, variables);
  // Guides to the craft are Chinese in any book.
  const materials = Object.entries(variables).flatMap(([name, text]) => (name.endsWith("Guide") ? [] : text));
  return isChinese(materials.join("\n")) ? task : `${task.trimEnd()}\n\n${OTHER_LANGUAGE}\n`;
}

/** Materials have Chinese headings and English field names in any language, so single words do not count for much. */
function isChinese(materials: string): boolean {
  const count = (pattern: RegExp) => materials.match(pattern)?.length ?? 0;
  const spacedWords = count(/[^\P{L}\p{Script=Han}]+[,;]? (?=[^\P{L}\p{Script=Han}])/gu);
  const kana = count(/[\p{Script=Hiragana}\p{Script=Katakana}]/gu);
  return count(/\p{Script=Han}/gu) >= spacedWords * CHARACTERS_PER_WORD + kana;
}

const CHARACTERS_PER_WORD = 3;
