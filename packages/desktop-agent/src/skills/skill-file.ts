/*
 * Reads the header fields and the instructions out of a skill's text. Each field is taken from the
 * header by itself, so an unknown word in one costs only that field. The reader for descriptions
 * also serves the package list, which hands it a whole file.
 */
import { basename, dirname } from "node:path";
import { permissionModeSchema } from "@tessary/shared-contracts";
import type { SkillDefinition } from "../contracts/skill";
import { normalizeNewlines } from "../files/decode-text";
import { extractField, extractStringList, splitFrontMatter } from "../files/front-matter";

type SkillFile = Pick<
  SkillDefinition,
  "name" | "description" | "priority" | "allowedTools" | "visibility" | "permission" | "prompt" | "rawSource"
>;

/** What a "SKILL.md" says. Without a name of its own the skill is called like its folder. */
export function parseSkillFile(text: string, path: string): SkillFile {
  // Line ends are made equal first, because extractDescription splits at "\n" alone.
  const { header, body } = splitFrontMatter(normalizeNewlines(text));
  return {
    name: extractField(header, "name") || basename(dirname(path)) || "unknown",
    description: extractDescription(header),
    priority: extractChoice(header, "priority", ["required", "optional"]),
    allowedTools: extractStringList(header, "allowed-tools"),
    visibility: extractChoice(header, "visibility", ["visible", "hidden"]),
    permission: extractChoice(header, "permission", permissionModeSchema.options),
    prompt: body.trim(),
    rawSource: body,
  };
}

/** On one line, or as the indented lines below "description: |". */
export function extractDescription(header: string): string | undefined {
  const lines = header.split("\n");
  const key = lines.findIndex((line) => /^description:\s*\|/.test(line));
  if (key < 0) return extractField(header, "description");
  const below = lines.slice(key + 1);
  // The first line that does not start with white space ends the block, and an empty line is such
  // a line.
  const end = below.findIndex((line) => !/^\s/.test(line));
  const block = end < 0 ? below : below.slice(0, end);
  // Only two characters of indentation go, so deeper lines keep the rest.
  return block
    .map((line) => line.replace(/^\s\s/, ""))
    .join("\n")
    .trim();
}

function extractChoice<Choice extends string>(
  header: string,
  key: string,
  choices: readonly Choice[],
): Choice | undefined {
  // The file may write "HIDDEN" for "hidden". The choices themselves are compared as given, so
  // they match only in lower case.
  const text = extractField(header, key)?.toLowerCase();
  return choices.find((choice) => choice === text);
}
