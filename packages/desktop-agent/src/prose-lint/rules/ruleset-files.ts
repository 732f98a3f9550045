/*
 * Finds a ruleset's folder by its id and loads the manifest and the rules from it. Every path
 * starts from `rulesetsRoot`, which is shared by the whole module and has to be set before the
 * first load if the default does not fit. `loadManifest` makes sure that the id in the manifest is
 * the one asked for, and `loadRulesetRecords` uses that id to find the folder again. Faults throw;
 * only rules with an unknown detector type are passed over, with a warning in the caller's array.
 */
import { existsSync } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { isAbsolute, join, relative, resolve } from "node:path";
import { errorMessage, isRecord } from "@tessary/shared-contracts";
import { validateRuleRecord } from "./read-rule";
import { compactObject, readOptionalString, readOptionalStringRecord, readRequiredString } from "./rule-fields";
import type { RuleDiagnostic, RuleRecord, RulesetManifest } from "./rule-record";

/**
 * The messages below spell out "rules/" themselves, so a new name has to be changed there as well.
 */
export const RULES_DIRECTORY = "rules";

/** Where rulesets lie beside their sources. The built application has a copy of its own. */
export const DEFAULT_RULESETS_ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..", "rulesets");

/**
 * Read anew at each lookup: a change affects later calls, but no path that has already been
 * resolved.
 */
let rulesetsRoot = DEFAULT_RULESETS_ROOT;

/** The folder below which a ruleset's id is a path. */
export function setRulesetsRoot(folder: string): void {
  rulesetsRoot = folder;
}

export const getRulesetsRoot = (): string => rulesetsRoot;

export function resolveRulesetRoot(rulesetId: string): string {
  const folder = resolve(rulesetsRoot, rulesetId);
  const path = relative(rulesetsRoot, folder);
  // `resolve` has already worked out the dots, so "a/../b" is simply "b", while "../x" still
  // starts with "..". The second test is for Windows, where `relative` returns an absolute path if
  // the two lie on different drives.
  if (path.startsWith("..") || isAbsolute(path)) throw new Error(`规则包 ID 不允许跳出 rulesets 目录: ${rulesetId}`);
  if (!existsSync(folder)) throw new Error(`规则包不存在: ${rulesetId}`);
  return folder;
}

export async function loadManifest(rulesetId: string): Promise<RulesetManifest> {
  const name = `规则包 ${rulesetId}`;
  const file = join(resolveRulesetRoot(rulesetId), "ruleset.json");
  const value = await readJson(file, `${name} 的 ruleset.json`);
  if (!isRecord(value)) throw new Error(`${name} 的 ruleset.json 必须是对象。`);
  const id = readRequiredString(value, "id", `${name}.id`);
  const title = readRequiredString(value, "title", `${name}.title`);
  const version = readRequiredString(value, "version", `${name}.version`);
  rejectRemovedManifestField(value, "ruleFiles", rulesetId);
  rejectRemovedManifestField(value, "rulesRoot", rulesetId);
  const manifest = compactObject({
    id,
    title,
    version,
    description: readOptionalString(value, "description", `${name}.description`),
    namespaceAliases: readOptionalStringRecord(value, "namespaceAliases", `${name}.namespaceAliases`),
  });
  // The records are looked up by the manifest's id, so with a different one they would come from
  // another folder or from none.
  if (id !== rulesetId) throw new Error(`规则包路径 ${rulesetId} 与 manifest id ${id} 不一致。`);
  return manifest;
}

/** All records of the ruleset, file by file; the first fault ends the loading. */
export async function loadRulesetRecords(
  { id }: Pick<RulesetManifest, "id">,
  diagnostics: RuleDiagnostic[],
): Promise<RuleRecord[]> {
  const root = resolveRulesetRoot(id);
  // Refused even if there is a proper rules folder beside it, so that its rules are not silently
  // ignored.
  if (existsSync(join(root, "rules.json"))) {
    throw new Error(`规则包 ${id} 不再支持根目录 rules.json；请把规则放入 rules/。`);
  }
  const folder = join(root, RULES_DIRECTORY);
  if (!existsSync(folder)) throw new Error(`规则包 ${id} 必须包含 rules/ 规则目录。`);
  // `existsSync` is also true for a plain file of that name.
  if (!(await stat(folder)).isDirectory()) throw new Error(`规则包 ${id} 的 rules/ 必须是规则目录。`);
  const files = await listRuleJsonFiles(root, folder);
  if (files.length === 0) throw new Error(`规则包 ${id} 的 rules/ 目录下没有 .json 规则文件。`);
  const records: RuleRecord[] = [];
  // One file after another, in sorted order, so the records keep a fixed order and the same fault
  // is reported on every run.
  for (const file of files) {
    const values = await readJson(join(root, file), `规则包 ${id} 的 ${file}`);
    if (!Array.isArray(values)) throw new Error(`规则包 ${id} 的 ${file} 必须是数组。`);
    for (const [index, value] of values.entries()) {
      // Gives paths such as "cn.rules/a.json[2]". The index is the place in the file, counted from
      // 0, and skipped rules count as well.
      const record = validateRuleRecord(value, `${id}.${file}[${index}]`, diagnostics, id);
      if (record) records.push(record);
    }
  }
  return records;
}

/** Paths below the ruleset's folder, in the order in which they are read. Links are passed over. */
export async function listRuleJsonFiles(rulesetRoot: string, folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  // `entry.name` is the bare file name, so `parentPath` is needed for files in subfolders.
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith(".json"))
    .map((entry) => toRulesetRelativePath(rulesetRoot, join(entry.parentPath, entry.name)))
    .sort((a, b) => a.localeCompare(b));
}

/**
 * Windows separates with backslashes; with slashes the names in messages and the sort order do not
 * depend on the platform.
 */
export function toRulesetRelativePath(rulesetRoot: string, filePath: string): string {
  return relative(rulesetRoot, filePath).replaceAll("\\", "/");
}

export async function readJson(filePath: string, label: string): Promise<unknown> {
  // Stands outside the `try`: a file that cannot be read keeps its own error, and only a parsing
  // fault gets the label.
  const text = await readFile(filePath, "utf8");
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${label} 不是合法 JSON：${errorMessage(error)}`);
  }
}

/** Rule files are found by walking "rules/"; a ruleset that names them was made for a version long gone. */
export function rejectRemovedManifestField(manifest: Record<string, unknown>, key: string, rulesetId: string): void {
  // The mere presence of the key is enough, even with null as its value.
  if (Object.hasOwn(manifest, key)) {
    throw new Error(`规则包 ${rulesetId}.ruleset.json 不再支持 ${key}；规则文件固定从 rules/ 递归加载。`);
  }
}
