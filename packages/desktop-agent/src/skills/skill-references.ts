import { readFile } from "node:fs/promises";
import { basename, resolve } from "node:path";
import type { ReferencePayload } from "@tessary/shared-contracts";

const EXCERPT_LINES = 3;

export interface ReferenceRequest {
  skillDir: string;
  /** Relative to the skill's folder, or absolute. */
  referencePath: string;
  mode: string;
  maxLines?: number;
  /** What it holds is not read again. */
  cache?: Map<string, ReferencePayload>;
}

export async function loadReference(request: ReferenceRequest): Promise<ReferencePayload> {
  const { skillDir, referencePath, mode, maxLines, cache } = request;
  const path = resolve(skillDir, referencePath);
  const key = `${path}:${mode}:${maxLines ?? ""}`;
  const cached = cache?.get(key);
  if (cached) return cached;
  const payload = { key, path, mode, content: buildReferencePayload(await readFile(path, "utf8"), mode, maxLines) };
  cache?.set(key, payload);
  return payload;
}

/** "full" is the whole text, "excerpt" its first lines, and any other mode a summary of at least two lines. */
export function buildReferencePayload(raw: string, mode: string, maxLines = EXCERPT_LINES): string {
  if (mode === "full") return raw;
  const lines = raw.split(/\r?\n/).filter((line) => line.trim() !== "");
  if (mode === "excerpt") return lines.slice(0, maxLines).join("\n");
  return lines.slice(0, Math.max(2, maxLines)).join("\n").trim();
}

/** The reference files that a skill's step goes by. */
export function buildReferenceBlock(
  references: readonly Pick<ReferencePayload, "path" | "content">[] = [],
): string | undefined {
  if (references.length === 0) return undefined;
  const sections = references.map(({ path, content }) => `--- Reference: ${basename(path)} (${path}) ---\n${content}`);
  return `Reference materials:\n${sections.join("\n\n")}`;
}
