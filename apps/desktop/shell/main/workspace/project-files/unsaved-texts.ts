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
 * hidden folder, apart from what is typed on other machines that share the project; in the author's home while the
 * project's disk is away, full or read-only, or the project has another name by now. A file that gets another name before
 * the next start is known by what it holds.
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

  const ownFolders = (projectDir: string): string[] => {
    const atHome = folderAtHome(projectDir);
    // Whatever lies at home is newer: it goes as soon as there is a copy in the project again.
    return [...new Set([join(folderOf(projectDir), basename(atHome)), byPath(projectDir), atHome])];
  };
  /** What earlier versions have kept lies in the folder itself. */
  const foldersOfOthers = (projectDir: string): string[] => {
    const folder = folderOf(projectDir);
    if (!existsSync(folder)) return [];
    // In a received project, a link could lead to texts that are the author's own.
    const machines = readdirSync(folder, { withFileTypes: true }).filter(
      (entry) => entry.isDirectory() && MACHINE.test(entry.name),
    );
    const others = machines
      .map(({ name }) => join(folder, name))
      .filter((other) => !ownFolders(projectDir).includes(other));
    return [folder, ...others];
  };
  /** By file, what was typed on another machine and is shown here. */
  const takenUp = new Map<string, string>();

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
      const path = pathInProject(folder, copy);
      if (MACHINE.test(path.split("/")[1] ?? "")) return [];
      try {
        return { path, text: readRegularFileSync(copy).toString("utf8") };
      } catch (err) {
        log.warn({ copy, err }, "an unsaved text could not be read back");
        return [];
      }
    });
  };

  /** Null: it is no longer needed. */
  const keep = (projectDir: string, path: string, text: string | null, isUndisputed = false): void => {
    const atHome = folderAtHome(projectDir);
    const copy = buildProjectPath(projectDir, `.brimel/${FOLDER}/${basename(atHome)}/${path}`);
    if (text !== null) {
      try {
        keepInProject(projectDir, copy, text);
      } catch (error) {
        log.warn({ copy, err: errorMessage(error) }, "an unsaved text is kept in the author's home");
        const copyAtHome = join(atHome, path);
        mkdirSync(dirname(copyAtHome), { recursive: true });
        atomicWriteFileSync(copyAtHome, text);
        noteBasis(projectDir, path, copyAtHome, isUndisputed);
        return;
      }
      noteBasis(projectDir, path, copy, isUndisputed);
    } else remove(copy);
    for (const folder of [atHome, byPath(projectDir)]) remove(join(folder, path));
    for (const folder of foldersOfOthers(projectDir)) {
      const others = join(folder, path);
      // Where its author has gone on typing, it is not what was taken up.
      if (existsSync(others) && readRegularFileSync(others).toString("utf8") === takenUp.get(others)) remove(others);
    }
  };

  /** Where the file of an unsaved text lies by now. */
  const findRenamed = (projectDir: string, copy: Copy, isTaken: (path: string) => boolean): string | undefined => {
    const held = basesOf(copy).map((basis) => basis.replace(UNDISPUTED, ""));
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

  const basesOf = ({ folders, path }: Copy): string[] =>
    folders
      .map((folder) => basisOf(join(folder, path)))
      .filter((file) => existsSync(file))
      .map((file) => readFileSync(file, "utf8"));

  const isFileUntouched = (projectDir: string, copy: Copy): boolean => {
    try {
      const held = readRegularFileSync(buildProjectPath(projectDir, copy.path));
      return basesOf(copy).at(-1) === fingerprint(held) + UNDISPUTED;
    } catch {
      return false; // It is gone.
    }
  };

  /** By path. What was typed on another machine counts where nothing was typed on this one. */
  const copiesOf = (projectDir: string): Map<string, Copy> => {
    const machines = [...foldersOfOthers(projectDir).map((folder) => [folder]), ownFolders(projectDir)];
    const copies = machines.flatMap((folders) =>
      folders.flatMap(textsIn).map(({ path, text }) => ({ path, text, folders })),
    );
    return new Map(copies.map((copy) => [copy.path, copy]));
  };

  /** By path: what the author has typed into files that nobody else has changed since. */
  const typedTexts = (projectDir: string): Map<string, string> => {
    try {
      const typed = [...copiesOf(projectDir).values()].filter((copy) => isFileUntouched(projectDir, copy));
      return new Map(typed.map(({ path, text }) => [path, text]));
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
      const copies = copiesOf(projectDir);
      for (const copy of [...copies.values()]) {
        const { path, text, folders } = copy;
        for (const folder of folders) takenUp.set(join(folder, path), text);
        try {
          if (existsSync(buildProjectPath(projectDir, path))) continue;
          const renamed = findRenamed(projectDir, copy, (other) => copies.has(other));
          if (renamed === undefined) continue;
          keep(projectDir, renamed, text, basesOf(copy).at(-1)?.endsWith(UNDISPUTED));
          keep(projectDir, path, null);
          copies.delete(path);
          copies.set(renamed, { path: renamed, text, folders: ownFolders(projectDir) });
        } catch (error) {
          log.warn({ path, err: errorMessage(error) }, "an unsaved text stays under the name that its file had");
        }
      }
      return Array.from(copies.values(), (copy) => ({
        path: copy.path,
        text: copy.text,
        ...(isFileUntouched(projectDir, copy) && { isFileUntouched: true }),
      }));
    },
  };
}

/** How the folder of a machine goes by. */
const MACHINE = /^[0-9a-f]{16}$/;

interface Copy extends UnsavedText {
  /** Those in which its machine keeps such texts, the newest last. */
  folders: readonly string[];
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
