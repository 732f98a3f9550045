/*
 * Turns a skill's folder into a definition, from "SKILL.md" first and from "skill.json" when that
 * gives none. Both ways end in the same shape without a source; loadSkillFromDir adds the source
 * and drops the resources that a project's skill may not use. Files and folders that cannot be
 * read count as absent.
 */
import { readdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { PERMISSION_MODE_DEFAULT, permissionModeSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { SkillDefinition } from "../contracts/skill";
import { decodeFileToUtf8 } from "../files/decode-text";
import { isReallyInside } from "../files/inside-folder";
import { readRegularFile } from "../files/read-regular-file";
import { parseSkillFile } from "./skill-file";

/** The first folder that holds a file of some name gives it. */
const REFERENCE_DIR_NAMES = ["references", "reference", "_reference"];

/**
 * Undefined when the folder holds no skill that can be used. A project can come from anybody, and what its skills hold
 * goes to models: their files count only where they really lie in the skill's folder.
 */
export async function loadSkillFromDir(
  skillDir: string,
  source: SkillDefinition["source"],
): Promise<SkillDefinition | undefined> {
  // The check on disk runs for project skills only; for other sources each path passes at once.
  const mayUse = async (path: string) => source !== "project" || isReallyInside(skillDir, path);
  const manifest = join(skillDir, "skill.json");
  // The check comes before the read, so a link that leads out of a project's skill is not opened.
  // A "SKILL.md" that fails it leaves the manifest its chance.
  const skill =
    ((await mayUse(join(skillDir, "SKILL.md"))) ? await loadDirectorySkill(skillDir) : undefined) ??
    ((await mayUse(manifest)) ? await loadManifestSkill(manifest) : undefined);
  if (!skill) return undefined;
  // A filter cannot wait for promises, so the answers are collected first and matched by position,
  // which keeps the order of the paths.
  const usable = async (paths: string[]) => {
    const answers = await Promise.all(paths.map(mayUse));
    return paths.filter((_, at) => answers[at]);
  };
  const { references, scripts, assets } = skill.assets;
  return {
    ...skill,
    source,
    assets: { references: await usable(references), scripts: await usable(scripts), assets: await usable(assets) },
  };
}

type LoadedSkill = Omit<SkillDefinition, "source">;

async function loadDirectorySkill(location: string): Promise<LoadedSkill | undefined> {
  const entryPath = join(location, "SKILL.md");
  // A failed read becomes undefined, while a file with empty text still makes a skill. Hence the
  // comparison with undefined below.
  const text = await readRegularFile(entryPath).then(String, () => undefined);
  if (text === undefined) return undefined;
  const [references, scripts, assets] = await Promise.all([
    collectReferenceFiles(location),
    collectFiles(join(location, "scripts")),
    collectFiles(join(location, "assets")),
  ]);
  return {
    ...parseSkillFile(text, entryPath),
    format: "directory",
    location,
    entryPath,
    workflowMode: "prompt",
    assets: { references, scripts, assets },
  };
}

/**
 * The default stands in for a missing key only. A plain string such as "notes.md" instead of a
 * list fails the whole manifest.
 */
const resourcePaths = z.array(z.string()).default([]);

/**
 * Fields with a catch fall back on their own when their value is wrong; a wrong value in one of
 * the others makes the manifest unusable. A missing permission stays undefined, unlike an unknown
 * one.
 */
const manifestSchema = z.object({
  name: z.string().min(1).optional().catch(undefined),
  description: z.string().optional().catch(undefined),
  entry: z.string().default("SKILL.md"),
  prompt: z.string().trim().default(""),
  workflowMode: z.string().default("prompt"),
  references: resourcePaths,
  scripts: resourcePaths,
  assets: resourcePaths,
  allowedTools: z.array(z.string()).optional(),
  visibility: z.enum(["visible", "hidden"]).optional().catch(undefined),
  /** A skill that asks for less, in words unknown here, never gets everything. */
  permission: permissionModeSchema.optional().catch(PERMISSION_MODE_DEFAULT),
});

async function loadManifestSkill(manifestPath: string): Promise<LoadedSkill | undefined> {
  // An unreadable file arrives as undefined, which the schema refuses like any other wrong shape,
  // so one test covers both.
  const manifest = manifestSchema.safeParse(await readJsonFile(manifestPath)).data;
  if (!manifest) return undefined;
  const location = dirname(manifestPath);
  const { entry, references, scripts, assets, ...described } = manifest;
  // Absolute paths stay as they are and "../" can climb out of the folder. For project skills
  // loadSkillFromDir sorts such resources out afterwards.
  const absolute = (paths: string[]) => paths.map((path) => resolve(location, path));
  return {
    ...described,
    name: described.name ?? basename(location),
    format: "manifest",
    location,
    entryPath: resolve(location, entry),
    assets: { references: absolute(references), scripts: absolute(scripts), assets: absolute(assets) },
  };
}

/** Undefined when the file is missing or not JSON. */
export async function readJsonFile(path: string): Promise<unknown> {
  try {
    return JSON.parse(decodeFileToUtf8(await readRegularFile(path)));
  } catch {
    return undefined;
  }
}

/**
 * Counts files of the same base name once, at whatever depth they lie: "references/deep/same.md"
 * keeps out "_reference/same.md", because the results stay in the order of REFERENCE_DIR_NAMES.
 */
async function collectReferenceFiles(skillDir: string): Promise<string[]> {
  const files = await Promise.all(REFERENCE_DIR_NAMES.map((name) => collectFiles(join(skillDir, name))));
  const byName = new Map<string, string>();
  for (const file of files.flat()) {
    if (!byName.has(basename(file))) byName.set(basename(file), file);
  }
  return [...byName.values()].sort();
}

/**
 * Symbolic links are left out, since a directory entry for a link does not answer as a file.
 * Sorting makes the result independent of the order in which the system lists entries.
 */
async function collectFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();
}
