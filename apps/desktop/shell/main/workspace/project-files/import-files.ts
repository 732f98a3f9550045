import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, renameSync, rmdirSync, statSync } from "node:fs";
import { cp, rm } from "node:fs/promises";
import { basename, extname, join, parse, resolve } from "node:path";
import type { FileImport } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { uniquePath } from "../../ground/path-safety/free-name";
import {
  assertNotManaged,
  assertProjectFolder,
  buildProjectPath,
  isManagedPath,
  pathInProject,
} from "../../ground/path-safety/project-paths";
import type { ImportSources } from "./import-sources";

/** Holds the documents that come with messages. */
const INBOX = "/inbox";
const MAX_IMPORT_BATCH = 100;
const MAX_IMPORT_FILE_BYTES = 50 * 1024 * 1024;

export interface ImportNeeds {
  importSources: ImportSources;
  /** Hears of every new file or folder by its path in the project. */
  announce(path: string): void;
  log: Logger;
}

export interface ImportRequest {
  projectDir: string;
  /** From the project folder on. */
  target: string | undefined;
  sources: readonly unknown[];
  /** Without a list, everything is allowed. */
  extensions: readonly unknown[] | undefined;
}

/** Copies files and folders from anywhere on the computer into the project, under free names. */
export async function importFiles(needs: ImportNeeds, request: ImportRequest): Promise<FileImport> {
  const { projectDir, target, sources } = request;
  const extensions = request.extensions?.map(normalizeExtension);
  const folder = target && target !== "/" ? buildProjectPath(projectDir, target) : projectDir;
  const placeFor = pathInProject(projectDir, folder) === INBOX ? pathWithUnusedStem : uniquePath;
  assertProjectFolder(projectDir);
  assertNotManaged(folder);
  mkdirSync(folder, { recursive: true });

  const imported: string[] = [];
  const rejected = sources.slice(MAX_IMPORT_BATCH).flatMap((source) => {
    const name = typeof source === "string" && basename(source);
    return name ? [`${name} (超过单批 ${MAX_IMPORT_BATCH} 个上限)`] : [];
  });
  for (const source of sources.slice(0, MAX_IMPORT_BATCH)) {
    if (!needs.importSources.isImportableSourcePath(source) || !existsSync(source)) continue;
    const name = basename(resolve(source));
    if (shouldSkipImport(name)) continue;
    if (extensions && !extensions.includes(extname(name).toLowerCase())) {
      rejected.push(name);
      continue;
    }
    try {
      // It may be moved while the author waits, and a copy would bring its old folder back.
      assertProjectFolder(projectDir);
      const stats = statSync(source);
      if (stats.isFile() && stats.size > MAX_IMPORT_FILE_BYTES) {
        rejected.push(`${name} (超过 50MB 上限)`);
        continue;
      }
      const choosePlace = () => {
        if (stats.isDirectory()) makeRoomFor(join(folder, name));
        return placeFor(folder, name);
      };
      const destination = await copyInto(folder, source, choosePlace, needs.importSources);
      if (!destination) continue;
      const path = pathInProject(projectDir, destination);
      imported.push(path);
      needs.announce(path);
    } catch (err) {
      needs.log.warn({ projectDir, source, err }, "file not imported");
    }
  }
  return { imported, rejected };
}

/** The text of a Word file or PDF is kept beside it, in a Markdown file of its name: another document may not have that. */
function pathWithUnusedStem(folder: string, name: string): string {
  const taken = new Set(readdirSync(folder).map((entry) => parse(entry).name.toLowerCase()));
  const { name: stem, ext } = parse(name);
  let unused = stem;
  for (let count = 1; taken.has(unused.toLowerCase()); count++) unused = `${stem}-${count}`;
  return join(folder, unused + ext);
}

/** A new work has an empty folder for its chapters: an old manuscript's folder of that name has to become it. */
function makeRoomFor(folder: string): void {
  const isFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory();
  if (isFolder && readdirSync(folder).length === 0) rmdirSync(folder);
}

function shouldSkipImport(name: string): boolean {
  return name.startsWith(".") || name === "node_modules";
}

function normalizeExtension(given: unknown): string {
  if (typeof given !== "string") throw new Error("The allowed extensions are not texts");
  const extension = given.trim().toLowerCase();
  return extension.startsWith(".") ? extension : `.${extension}`;
}

/** The copy shows up under its name only once it is whole. Answers nothing for a project document. */
async function copyInto(
  folder: string,
  source: string,
  choosePlace: () => string,
  { isImportableSourcePath }: ImportSources,
): Promise<string | undefined> {
  const arriving = join(folder, `.import-${randomUUID()}`);
  try {
    await cp(realpathSync(source), arriving, { recursive: true, filter: isImportableSourcePath });
    const destination = choosePlace();
    if (isManagedPath(destination)) return undefined;
    renameSync(arriving, destination);
    return destination;
  } finally {
    await rm(arriving, { recursive: true, force: true });
  }
}
