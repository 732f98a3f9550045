import { createHash } from "node:crypto";
import {
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
} from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import { mapInTurns } from "../../ground/in-turns";
import type { Logger } from "../../ground/logging/process-logger";
import { findProjectRootFor, isProjectRoot } from "./find-project-root";
import { holdsText, moveIntoHistory } from "./local-history";

const PROSE = /\.(md|txt|text)$/i;
const HIDDEN = /(^|[\\/])\./;

export type LastTexts = ReturnType<typeof createLastTexts>;

/**
 * Each chapter and note as it was saved here last. They lie in the author's home: a backup that is put in the place of the
 * project while the program does not run brings an older history along.
 */
export function createLastTexts(home: string, log: Logger) {
  const folderOf = (projectDir: string): string =>
    join(home, ".brimel", "last-texts", createHash("sha256").update(resolve(projectDir)).digest("hex").slice(0, 16));
  /** Copies from this run, whose former texts the history has, or has by now. */
  const current = new Set<string>();
  /** By project, the files whose text was found in the author's home alone. */
  const replaced = new Map<string, string[]>();

  /** Answers whether the project holds the text, now that its history may have taken it over. */
  const isInProject = (projectDir: string, copy: string): boolean => {
    const path = relative(folderOf(projectDir), copy);
    const file = join(projectDir, path);
    if (isAsSaved(file, copy)) return true;
    const text = readFileSync(copy);
    if (text.length === 0 || holdsText(projectDir, file, text)) return true;
    moveIntoHistory(projectDir, file, copy);
    // The project's disk may be full.
    if (existsSync(copy)) return false;
    replaced.set(projectDir, [...(replaced.get(projectDir) ?? []), path]);
    return true;
  };

  return {
    /** To be called after a file was written, and before the history counts its text as the one saved last. */
    keep(fullPath: string): void {
      const file = resolve(fullPath);
      const projectDir = PROSE.test(file) ? findProjectRootFor(file) : null;
      const path = projectDir === null ? "" : relative(projectDir, file);
      if (projectDir === null || HIDDEN.test(path)) return;
      const copy = join(folderOf(projectDir), path);
      try {
        if (!current.has(copy) && existsSync(copy) && !isInProject(projectDir, copy)) return;
        mkdirSync(dirname(copy), { recursive: true });
        rmSync(copy, { force: true });
        copyFileSync(file, copy, constants.COPYFILE_FICLONE);
        const { atime, mtime } = statSync(file);
        utimesSync(copy, atime, mtime);
        current.add(copy);
      } catch (error) {
        log.warn({ file, err: errorMessage(error) }, "the text that was just saved has no copy in the author's home");
      }
    },

    /** For a folder that was just made: a project that lay there before is none of its business. */
    forget: (projectDir: string): void => rmSync(folderOf(projectDir), { recursive: true, force: true }),

    /** The files that have lost the text saved here last, between two starts. Their history has it by now. Only once. */
    async takeReplaced(folder: string): Promise<string[]> {
      const projectDir = resolve(folder);
      const copies = folderOf(projectDir);
      // A disk that is not connected can leave an empty folder in its place.
      if (!existsSync(copies) || !isProjectRoot(projectDir)) return [];
      const entries = readdirSync(copies, { recursive: true, withFileTypes: true });
      const files = entries.filter((entry) => entry.isFile());
      await mapInTurns(files, ({ parentPath, name }) => isInProject(projectDir, join(parentPath, name)));
      const found = replaced.get(projectDir) ?? [];
      replaced.delete(projectDir);
      return found;
    },
  };
}

/** Without reading either. */
function isAsSaved(file: string, copy: string): boolean {
  const present = statSync(file, { throwIfNoEntry: false });
  const kept = statSync(copy);
  return present?.size === kept.size && Math.abs(present.mtimeMs - kept.mtimeMs) < 1;
}
