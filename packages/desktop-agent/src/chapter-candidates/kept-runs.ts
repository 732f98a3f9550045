import { readdirSync, rmSync, statSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import {
  type ChainEvent,
  errorMessage,
  nonEmptyText,
  parseJson,
  recordOf,
  type WaitingChapter,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { isNamedAfter, ledgerNameOf } from "../prose-lint/chapter-ledger";
import { logger } from "../runs/logger";
import { archiveDraftOnce } from "./draft-archive";
import { listWaitingChapters } from "./waiting-chapters";

const FOLDER = "chapter-runs";

/** A run at work writes itself down far more often. */
const AT_WORK_MS = 5 * 60_000;

const folderOf = (projectPath: string): string => join(projectPath, ".brimel", FOLDER);

const fileOf = (projectPath: string, episodeId: string): string =>
  join(folderOf(projectPath), `${ledgerNameOf(episodeId)}.json`);

/** A chapter's run as far as it has come, until the author has its text or gives it up. */
const keptRunSchema = z.object({
  /** The conversation that it was last driven from, which may be gone. */
  sessionId: nonEmptyText,
  episodeId: nonEmptyText,
  /** The computer that has written it down. */
  machine: z.string().optional(),
  run: z.object({
    runId: z.string(),
    status: z.enum(["running", "paused", "blocked", "error", "aborted", "completed"]),
    currentNodeId: z.string().nullable(),
    completedNodes: z.array(z.string()),
    pendingNodes: z.array(z.string()),
    /** Without what is read from the project anew. */
    artifacts: z.record(z.string(), z.unknown()),
    errors: z.array(z.string()),
    revisionCount: z.number().optional(),
    escalatePause: z.boolean().optional(),
  }),
  /** What the window has heard of the run. Only the project's last one is still shown. */
  told: z.array(z.custom<ChainEvent>((event) => recordOf(recordOf(event)?.data) !== undefined)),
});
export type KeptRun = z.infer<typeof keptRunSchema>;

/** A disk that refuses costs no more than that the run ends with the program. */
export function writeKeptRun(projectPath: string, kept: KeptRun): void {
  try {
    makeHiddenFolder(projectPath, FOLDER);
    atomicWriteFileSync(fileOf(projectPath, kept.episodeId), JSON.stringify({ ...kept, machine: hostname() }));
  } catch (error) {
    logger.warn({ projectPath, err: errorMessage(error) }, "chapter run not kept → it ends with the program");
  }
}

export function findKeptRun(projectPath: string, episodeId: string): KeptRun | undefined {
  return readRun(fileOf(projectPath, episodeId));
}

/** Without those that another computer, which shares the project, has at work. */
export function listKeptRuns(projectPath: string): KeptRun[] {
  const folder = folderOf(projectPath);
  try {
    return readdirSync(folder).flatMap((name) => {
      const file = join(folder, name);
      const kept = readRun(file);
      // What a sync tool lays beside a run is never forgotten with it.
      return kept && isNamedAfter(name, kept.episodeId) && !isAtWorkElsewhere(file, kept) ? [kept] : [];
    });
  } catch {
    // Mostly no chapter was ever broken off here.
    return [];
  }
}

function isAtWorkElsewhere(file: string, { machine = hostname(), run }: KeptRun): boolean {
  return machine !== hostname() && run.status === "running" && Date.now() - statSync(file).mtimeMs < AT_WORK_MS;
}

/** The project's last run, unless it has come to its end. */
export const findLastRun = (projectPath: string): KeptRun | undefined =>
  listKeptRuns(projectPath).find(({ told }) => told.length > 0);

/** The same, if it ended on the way and nobody has gone on with it. While one is at work, it is that one. */
export function findBrokenOffRun(projectPath: string): KeptRun | undefined {
  const last = findLastRun(projectPath);
  return last?.run.status === "paused" ? undefined : last;
}

/** The texts that wait for nobody but the author. One whose run was broken off has that run to go on first. */
export const listFinishedChapters = (projectPath: string): WaitingChapter[] =>
  listWaitingChapters(projectPath).filter(({ data }) => {
    const { run } = findKeptRun(projectPath, data.episodeId ?? data.chapterId) ?? {};
    return run === undefined || run.status === "paused";
  });

function readRun(file: string): KeptRun | undefined {
  try {
    return keptRunSchema.parse(parseJson(readRegularFileSync(file).toString("utf8")));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
      logger.warn({ file, err: errorMessage(error) }, "kept chapter run is unreadable → left out");
    }
    return undefined;
  }
}

/** What the run had begun to write goes into the archive: the next one begins that text anew. */
export function archiveHalfWritten(projectPath: string, { episodeId, told }: KeptRun): void {
  for (const { type, data } of told) {
    const isProse = type === "chain-delta" && data.phase === "writing" && data.channel === "text";
    if (isProse) archiveDraftOnce(projectPath, episodeId, data.delta);
  }
}

export function forgetKeptRun(projectPath: string, episodeId: string): void {
  try {
    const kept = findKeptRun(projectPath, episodeId);
    if (kept) archiveHalfWritten(projectPath, kept);
    rmSync(fileOf(projectPath, episodeId), { force: true });
  } catch (error) {
    logger.warn({ projectPath, episodeId, err: errorMessage(error) }, "ended chapter run is still kept");
  }
}
