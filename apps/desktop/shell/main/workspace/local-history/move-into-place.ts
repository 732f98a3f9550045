import { createHash, randomUUID } from "node:crypto";
import { existsSync, linkSync, lstatSync, mkdirSync, readdirSync, rmdirSync, rmSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { readRegularFileSync, renameWithRetry } from "@tessary/desktop-agent";
import type { Logger } from "../../ground/logging/process-logger";
import { BRIMEL_DIR, ensureHistoryBase, snapshotToLocalHistory } from "./local-history";
import { createNotesOfIntent, type Move, type NoteOfIntent } from "./notes-of-intent";

/** What is under way, by the name of its folder in the project's hidden one. */
const KINDS = ["restore", "unfinished-save"] as const;
type Kind = (typeof KINDS)[number];

/** Where a folder's new files are made ready. It lies on the folder's own disk, so that they only move. */
export interface Workshop {
  folder: string;
  path: string;
  /** Random, and the name of the workshop: by it a folder that was moved after a crash finds its note again. */
  id: string;
}

/** The files by which a repository knows its branch. The workshop has them under their own names. */
export const REPOSITORY_MOVES: readonly Move[] = ["index", "HEAD"].map((name) => ({
  path: join(".git", name),
  fresh: name,
}));

export type FileMoves = ReturnType<typeof createFileMoves>;

/**
 * Changes of several files that are only right together. They are made ready first; once the note of what is to happen
 * stands, the next load finishes whatever a crash interrupts.
 */
export function createFileMoves(home: string, log: Logger) {
  const notes = createNotesOfIntent(home);
  const isWaiting = (folder: string, kind: Kind) => workshopsIn(folder, kind).some(({ id }) => notes.has(id));

  const finish = (workshop: Workshop) => {
    const { folder, id } = workshop;
    const moves = allMoves(notes.read(id, folder));
    for (const [at, move] of moves.entries()) if (isDue(workshop, at, move)) carryOut(workshop, move);
    removeEmptiedFolders(folder, moves);
    // Without its note, what a crash leaves of the rest is never used.
    notes.remove(id);
    rmSync(dirname(workshop.path), { recursive: true });
    log.info({ projectDir: folder }, "interrupted change of files finished");
  };

  return {
    /** Whether a change could not be finished yet, such as for a file that another program holds. */
    isWaiting,

    /** Makes an empty workshop. A change of this kind that still waits is given up. */
    openWorkshop(folder: string, kind: Kind): Workshop {
      ensureHistoryBase(folder);
      for (const { id } of workshopsIn(folder, kind)) notes.remove(id);
      rmSync(rootOf(folder, kind), { recursive: true, force: true });
      const id = randomUUID();
      const path = join(rootOf(folder, kind), id);
      mkdirSync(path, { recursive: true });
      return { folder, path, id };
    },

    /** Keeps what a change that could not be carried out still needs. */
    closeWorkshop({ path, id }: Workshop): void {
      // A program that looks into the folder must not make the change a failed one.
      if (!notes.has(id)) rmSync(dirname(path), { recursive: true, force: true, maxRetries: 3 });
    },

    /**
     * Lets all files take their places, or none: when a place cannot be taken, such as that of a file that is open in
     * another program, everything goes back. `withRepositoryFiles` adds `REPOSITORY_MOVES`.
     */
    moveIntoPlace(workshop: Workshop, moves: readonly Move[], { withRepositoryFiles = false } = {}): void {
      const { folder, id } = workshop;
      // Places become empty first: some disks take a name for the same one in other letter case.
      const ordered = [...moves].sort((a, b) => Number(a.fresh !== null) - Number(b.fresh !== null));
      const note = { moves: ordered, withRepositoryFiles };
      notes.write(id, folder, note);
      const waysBack: (() => void)[] = [];
      try {
        for (const [at, move] of allMoves(note).entries()) takePlace(workshop, at, move, waysBack);
      } catch (error) {
        // Should a way back be barred as well, the note stays, and the next load goes on with it.
        for (const goBack of waysBack.reverse()) goBack();
        notes.remove(id);
        throw error;
      }
      removeEmptiedFolders(folder, ordered);
      notes.remove(id);
    },

    /**
     * To be called before a project's files are read or its versions changed. Folders above the project are looked at too:
     * a repository that holds more than the project switches branches as a whole.
     */
    finishInterruptedMoves(projectDir: string): void {
      for (const folder of withFoldersAbove(projectDir)) {
        for (const kind of KINDS) {
          if (!existsSync(rootOf(folder, kind))) continue;
          removeForeignPlan(folder, kind, log);
          for (const workshop of workshopsIn(folder, kind)) {
            if (!notes.has(workshop.id)) continue;
            try {
              finish(workshop);
            } catch (err) {
              log.warn({ projectDir: folder, err }, "interrupted change of files could not be finished");
            }
          }
        }
      }
    },
  };
}

export function fingerprint(file: string): string | null {
  return existsSync(file) ? createHash("sha256").update(readRegularFileSync(file)).digest("hex") : null;
}

const rootOf = (folder: string, kind: Kind): string => join(folder, BRIMEL_DIR, kind);
const formerOf = ({ path }: Workshop, at: number): string => join(path, `former-${at}`);
const placeOf = ({ folder }: Workshop, { path }: Move): string => join(folder, path);

function workshopsIn(folder: string, kind: Kind): Workshop[] {
  const root = rootOf(folder, kind);
  if (!existsSync(root)) return [];
  const ids = readdirSync(root).filter((name) => /^[0-9a-f-]{36}$/.test(name));
  return ids.map((id) => ({ folder, path: join(root, id), id }));
}

/** The topmost first. */
function withFoldersAbove(projectDir: string): string[] {
  const folder = resolve(projectDir);
  return dirname(folder) === folder ? [folder] : [...withFoldersAbove(dirname(folder)), folder];
}

/** Versions before this one kept their notes in the project. Whoever made the project could have written such a note. */
function removeForeignPlan(folder: string, kind: Kind, log: Logger): void {
  const root = rootOf(folder, kind);
  if (!existsSync(join(root, "plan.json"))) return;
  log.warn({ projectDir: folder, kind }, "a plan to move files came with the project; it is not carried out");
  try {
    rmSync(root, { recursive: true });
  } catch (err) {
    log.warn({ projectDir: folder, err }, "the plan could not be removed");
  }
}

const allMoves = ({ moves, withRepositoryFiles }: NoteOfIntent): Move[] =>
  withRepositoryFiles ? [...moves, ...REPOSITORY_MOVES] : moves;

/** The former file stays until the end, and so does its place's content: a chapter is never missing for a moment. */
function takePlace(workshop: Workshop, at: number, move: Move, waysBack: (() => void)[]): void {
  const place = placeOf(workshop, move);
  const former = formerOf(workshop, at);
  const present = lstatSync(place, { throwIfNoEntry: false });
  if (present?.isDirectory()) throw new Error(`A folder has the place of a file: ${place}`);
  if (present) {
    if (move.fresh === null) renameWithRetry(place, former);
    else keepFormer(place, former);
    waysBack.push(() => renameWithRetry(former, place));
  }
  if (move.fresh === null) return;
  const fresh = join(workshop.path, move.fresh);
  mkdirSync(dirname(place), { recursive: true });
  renameWithRetry(fresh, place);
  waysBack.push(() => renameWithRetry(place, fresh));
}

/** Some disks know no second names. */
function keepFormer(place: string, former: string): void {
  try {
    linkSync(place, former);
  } catch {
    renameWithRetry(place, former);
  }
}

function isDue(workshop: Workshop, at: number, move: Move): boolean {
  const former = formerOf(workshop, at);
  if (move.fresh === null) return !existsSync(former);
  if (!existsSync(join(workshop.path, move.fresh))) return false;
  if (move.former === undefined) return true;
  const place = placeOf(workshop, move);
  // What the author has changed since the crash stays.
  return fingerprint(existsSync(place) ? place : former) === move.former;
}

function carryOut(workshop: Workshop, move: Move): void {
  const place = placeOf(workshop, move);
  if (move.former === undefined) snapshotToLocalHistory(workshop.folder, place);
  if (move.fresh === null) {
    rmSync(place, { force: true });
    return;
  }
  mkdirSync(dirname(place), { recursive: true });
  renameWithRetry(join(workshop.path, move.fresh), place);
}

/** Versions know no empty folders. */
function removeEmptiedFolders(folder: string, moves: readonly Move[]): void {
  for (const { path } of moves.filter(({ fresh }) => fresh === null)) {
    try {
      for (let emptied = dirname(path); emptied !== "."; emptied = dirname(emptied)) rmdirSync(join(folder, emptied));
    } catch {
      // It holds something else, or is gone already.
    }
  }
}
