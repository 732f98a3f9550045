/*
 * Keeps the proposals of a conversation in one JSON file per session id, under the project's
 * hidden folder. Writing an empty set deletes the file, so a missing file and an empty set mean
 * the same, and reading gives two empty lists for both. Listing takes the ids from the file names
 * and reads them one by one.
 */
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import {
  type ConversationProposals,
  errorMessage,
  parseJson,
  readConversationProposals,
} from "@tessary/shared-contracts";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";
import { isPlainFileName } from "./session-files";

const FOLDER = "proposals";
const ENDING = ".json";

const folderOf = (projectPath: string): string => join(projectPath, ".brimel", FOLDER);

function fileOf(projectPath: string, sessionId: string): string {
  // Thrown before a path is built, so neither a write nor a removal can leave the folder.
  // readProposals catches it and returns empty lists.
  if (!isPlainFileName(sessionId)) throw new Error(`session id "${sessionId}" is not a plain file name`);
  return join(folderOf(projectPath), sessionId + ENDING);
}

/** Keeps what waits in a conversation, and what became of the rest, until the conversation goes. */
export function keepProposals(projectPath: string, sessionId: string, proposals: ConversationProposals): void {
  if (proposals.waiting.length + proposals.answered.length === 0) {
    forgetProposals(projectPath, sessionId);
    return;
  }
  makeHiddenFolder(projectPath, FOLDER);
  atomicWriteFileSync(fileOf(projectPath, sessionId), JSON.stringify(proposals));
}

export function forgetProposals(projectPath: string, sessionId: string): void {
  rmSync(fileOf(projectPath, sessionId), { force: true });
}

/** By conversation. */
export function listProposals(projectPath: string): Record<string, ConversationProposals> {
  // The empty array makes flatMap drop a name without the ending; "s1.json" loses its last five
  // characters and becomes "s1".
  const ids = fileNames(projectPath).flatMap((name) => (name.endsWith(ENDING) ? name.slice(0, -ENDING.length) : []));
  return Object.fromEntries(ids.map((id) => [id, readProposals(projectPath, id)]));
}

export function readProposals(projectPath: string, sessionId: string): ConversationProposals {
  try {
    // Path, read and parse share one try, so a damaged file costs its own conversation and not the
    // whole list.
    return readConversationProposals(parseJson(readRegularFileSync(fileOf(projectPath, sessionId)).toString("utf8")));
  } catch (error) {
    warnUnlessMissing(error, "proposals of a conversation are unreadable → left out", { projectPath, sessionId });
    return { waiting: [], answered: [] };
  }
}

function fileNames(projectPath: string): string[] {
  try {
    return readdirSync(folderOf(projectPath));
  } catch (error) {
    warnUnlessMissing(error, "proposals cannot be listed", { projectPath });
    return [];
  }
}

function warnUnlessMissing(error: unknown, warning: string, subject: object): void {
  // A missing file or folder is normal as long as nothing is kept. Errors without a code, such as
  // a failed parse, are logged.
  if ((error as NodeJS.ErrnoException).code !== "ENOENT")
    logger.warn({ ...subject, err: errorMessage(error) }, warning);
}
