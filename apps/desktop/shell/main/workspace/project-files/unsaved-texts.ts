import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { atomicWriteFileSync, makeHiddenFolder, readRegularFileSync } from "@tessary/desktop-agent";
import { errorMessage, type UnsavedText } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import { buildProjectPath, pathInProject } from "../../ground/path-safety/project-paths";
import { lastSavedText } from "../local-history/local-history";
import type { ProjectRepository } from "../project-registry/project-repository";
import { proseFiles } from "./word-count";

const FOLDER = "unsaved";

export type UnsavedTexts = ReturnType<typeof createUnsavedTexts>;

/**
 * What the author has typed, for as long as it may not go into its file. It lies under the file's path in the project's
 * hidden folder; in the author's home while the project's disk is away, full or read-only, or the project has another
 * name by now. A file that gets another name before the next start is known by what it holds.
 */
export function createUnsavedTexts(
  home: string,
  { projectRepository, log }: { projectRepository: Pick<ProjectRepository, "getProject">; log: Logger },
) {
  /** Throws when a received project leads elsewhere from there. */
  const folderOf = (projectDir: string): string => buildProjectPath(projectDir, `.brimel/${FOLDER}`);
  const homeFolder = (key: string): string =>
    join(home, ".brimel", FOLDER, createHash("sha256").update(key).digest("hex").slice(0, 16));
  const byPath = (projectDir: string): string => {
    // Texts of earlier starts lie there. So the name keeps its form, whatever else counts as the same path by now.
    const path = process.platform === "win32" ? resolve(projectDir).toLowerCase() : resolve(projectDir);
    return homeFolder(path);
  };
  /** A project that is moved or renamed outside the application takes its registration along. */
  const byRegistration = (projectDir: string): string | undefined => {
    const project = projectRepository.getProject(resolve(projectDir));
    return project && homeFolder(`${project.projectId} ${project.createdAt}`);
  };
  /** The window may still write under the former path when the project is registered under its new one. */
  const lastKnown = new Map<string, string>();
  const folderAtHome = (projectDir: string): string => {
    const folder = byRegistration(projectDir) ?? lastKnown.get(projectDir) ?? byPath(projectDir);
    lastKnown.set(projectDir, folder);
    return folder;
  };

  const keepInProject = (projectDir: string, copy: string, text: string) => {
    // A disk that is not connected leaves an empty folder in its place.
    if (listableEntries(projectDir).length === 0) throw new Error(`ENOENT: Project is not in its place: ${projectDir}`);
    const folders = relative(folderOf(projectDir), dirname(copy)).split(/[\\/]/).filter(Boolean);
    makeHiddenFolder(projectDir, FOLDER, ...folders);
    atomicWriteFileSync(copy, text);
  };

  const noteBasis = (projectDir: string, path: string, copy: string, isUndisputed: boolean) => {
    try {
      const file = buildProjectPath(projectDir, path);
      const held = existsSync(file) ? readRegularFileSync(file) : lastSavedText(projectDir, file);
      if (held) atomicWriteFileSync(basisOf(copy), fingerprint(held) + (isUndisputed ? UNDISPUTED : ""));
    } catch (error) {
      log.warn({ copy, err: errorMessage(error) }, "an unsaved text will not follow its file to another name");
    }
  };

  const textsIn = (folder: string): UnsavedText[] => {
    if (!existsSync(folder)) return [];
    const files = readdirSync(folder, { recursive: true, withFileTypes: true });
    return files.flatMap((file) => {
      if (!file.isFile() || file.name.startsWith(".")) return [];
      const copy = join(file.parentPath, file.name);
      try {
        const text = readRegularFileSync(copy).toString("utf8");
        return { path: pathInProject(folder, copy), text };
      } catch (err) {
        log.warn({ copy, err }, "an unsaved text could not be read back");
        return [];
      }
    });
  };

  /** Null: it is no longer needed. */
  const keep = (projectDir: string, path: string, text: string | null, isUndisputed = false): void => {
    const copy = buildProjectPath(projectDir, `.brimel/${FOLDER}/${path}`);
    const inFolder = relative(folderOf(projectDir), copy);
    const copyAtHome = join(folderAtHome(projectDir), inFolder);
    if (text !== null) {
      try {
        keepInProject(projectDir, copy, text);
      } catch (error) {
        log.warn({ copy, err: errorMessage(error) }, "an unsaved text is kept in the author's home");
        mkdirSync(dirname(copyAtHome), { recursive: true });
        atomicWriteFileSync(copyAtHome, text);
        noteBasis(projectDir, path, copyAtHome, isUndisputed);
        return;
      }
      noteBasis(projectDir, path, copy, isUndisputed);
    } else remove(copy);
    for (const former of [copyAtHome, join(byPath(projectDir), inFolder)]) remove(former);
  };

  /** Where the file of an unsaved text lies by now. */
  const findRenamed = (projectDir: string, path: string, isTaken: (path: string) => boolean): string | undefined => {
    const held = basesOf(projectDir, path).map((basis) => basis.replace(UNDISPUTED, ""));
    if (held.length === 0) return undefined;
    const isRenamed = (file: string): boolean => {
      const { size } = statSync(file);
      if (size === 0 || isTaken(pathInProject(projectDir, file))) return false;
      if (!held.some((basis) => basis.startsWith(`${size} `))) return false;
      return held.includes(fingerprint(readRegularFileSync(file)));
    };
    const renamed = proseFiles(projectDir).find(isRenamed);
    return renamed && pathInProject(projectDir, renamed);
  };

  const basesOf = (projectDir: string, path: string): string[] =>
    foldersOf(projectDir)
      .map((folder) => basisOf(join(folder, path)))
      .filter((file) => existsSync(file))
      .map((file) => readFileSync(file, "utf8"));

  const isFileUntouched = (projectDir: string, path: string): boolean => {
    try {
      const held = readRegularFileSync(buildProjectPath(projectDir, path));
      return basesOf(projectDir, path).at(-1) === fingerprint(held) + UNDISPUTED;
    } catch {
      return false; // It is gone.
    }
  };

  // Whatever lies at home is newer: it goes as soon as there is a copy in the project again.
  const foldersOf = (projectDir: string): string[] => [
    ...new Set([folderOf(projectDir), byPath(projectDir), folderAtHome(projectDir)]),
  ];

  /** By path: what the author has typed into files that nobody else has changed since. */
  const typedTexts = (projectDir: string): Map<string, string> => {
    try {
      const typed = new Map(
        foldersOf(projectDir)
          .flatMap(textsIn)
          .map(({ path, text }) => [path, text]),
      );
      return new Map([...typed].filter(([path]) => isFileUntouched(projectDir, path)));
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "the saved texts stand for what may have been typed since");
      return new Map();
    }
  };

  return {
    keep,

    typedTexts,

    /** What the author has typed into a file since they last saved it, as long as nobody else has changed the file. */
    typedInto: (projectDir: string, file: string): string | undefined =>
      typedTexts(projectDir).get(pathInProject(projectDir, file)),

    /** What a window that ended without a word has left. */
    list(projectDir: string): UnsavedText[] {
      const texts = new Map(
        foldersOf(projectDir)
          .flatMap(textsIn)
          .map(({ path, text }) => [path, text]),
      );
      for (const [path, text] of [...texts]) {
        try {
          if (existsSync(buildProjectPath(projectDir, path))) continue;
          const renamed = findRenamed(projectDir, path, (other) => texts.has(other));
          if (renamed === undefined) continue;
          keep(projectDir, renamed, text, basesOf(projectDir, path).at(-1)?.endsWith(UNDISPUTED));
          keep(projectDir, path, null);
          texts.delete(path);
          texts.set(renamed, text);
        } catch (error) {
          log.warn({ path, err: errorMessage(error) }, "an unsaved text stays under the name that its file had");
        }
      }
      return Array.from(texts, ([path, text]) => ({
        path,
        text,
        ...(isFileUntouched(projectDir, path) && { isFileUntouched: true }),
      }));
    },
  };
}

/** Ends the basis where nobody else had changed the file. */
const UNDISPUTED = " undisputed";

/** Lies beside a copy and tells what its file held. */
const basisOf = (copy: string): string => join(dirname(copy), `.${basename(copy)}.basis`);

/** Begins with the size, by which most other files need not be read. */
const fingerprint = (bytes: Uint8Array): string =>
  `${bytes.length} ${createHash("sha256").update(bytes).digest("hex")}`;

function remove(copy: string): void {
  for (const file of [copy, basisOf(copy)]) rmSync(file, { force: true });
}
