import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  openSync,
  readdirSync,
  readSync,
  rmSync,
  writeSync,
} from "node:fs";
import { join } from "node:path";
import { errorMessage, isRecord, type SessionMessage } from "@tessary/shared-contracts";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";

const LINE_FEED = 0x0a;

export function sessionsFolder(projectPath: string): string {
  return join(projectPath, ".brimel", "sessions");
}

/** Fails when the project is gone. */
export function makeSessionsFolder(projectPath: string): void {
  makeHiddenFolder(projectPath, "sessions");
}

/** Ids name files. One that would lead out of the folder never becomes part of a path. */
export function isPlainFileName(sessionId: string): boolean {
  return sessionId !== "" && sessionId !== "." && sessionId !== ".." && !/[/\\\0]/.test(sessionId);
}

export function sessionFiles(projectPath: string, sessionId: string) {
  if (!isPlainFileName(sessionId)) throw new Error(`session id "${sessionId}" is not a plain file name`);
  const fileOf = (ending: string) => join(sessionsFolder(projectPath), sessionId + ending);
  return { messages: fileOf(".jsonl"), meta: fileOf(".meta.json"), continuations: fileOf(".continuations.json") };
}

/** The ids that have messages or a meta file, in the order of the folder. */
export function storedSessionIds(projectPath: string): string[] {
  const folder = sessionsFolder(projectPath);
  if (!existsSync(folder)) return [];
  // Every name by which a file can be reached: a received project may have odd ones, and some disks overlook the case.
  const ids = readdirSync(folder).flatMap((name) => /^(.+?)(?:\.jsonl|\.meta\.json)$/is.exec(name)?.[1] ?? []);
  return [...new Set(ids)];
}

export function writeSessionFile(
  { projectPath, id }: { projectPath: string; id: string },
  kind: keyof ReturnType<typeof sessionFiles>,
  text: string,
): void {
  const file = sessionFiles(projectPath, id)[kind];
  makeSessionsFolder(projectPath);
  atomicWriteFileSync(file, text);
}

/**
 * Undefined for a missing file and, with a warning, for one that holds no JSON. One that cannot be read right now fails:
 * the defaults that a session would open with would soon be written over it.
 */
export function readMetaFile(projectPath: string, sessionId: string): unknown {
  const { meta } = sessionFiles(projectPath, sessionId);
  if (!existsSync(meta)) return undefined;
  const text = readRegularFileSync(meta).toString();
  try {
    return JSON.parse(text);
  } catch (error) {
    logger.warn({ sessionId, err: errorMessage(error) }, "session meta file unreadable, loading from messages alone");
    return undefined;
  }
}

/** Damaged lines are left out, each with a warning. */
export function loadMessagesFromFile(projectPath: string, sessionId: string): SessionMessage[] {
  const { messages } = sessionFiles(projectPath, sessionId);
  if (!existsSync(messages)) return [];
  return readRegularFileSync(messages)
    .toString()
    .trim()
    .split("\n")
    .filter((line) => line !== "")
    .flatMap((line) => parseMessage(line, sessionId));
}

function parseMessage(line: string, sessionId: string): SessionMessage[] {
  const entry = { sessionId, line: line.slice(0, 120) };
  try {
    const message: unknown = JSON.parse(line);
    if (isRecord(message) && "role" in message) return [message as unknown as SessionMessage];
    logger.warn(entry, "non-message JSONL line skipped");
  } catch (error) {
    logger.warn({ ...entry, err: errorMessage(error) }, "malformed JSONL line skipped");
  }
  return [];
}

export function overwriteMessagesFile(
  projectPath: string,
  sessionId: string,
  messages: readonly SessionMessage[],
): void {
  writeSessionFile({ projectPath, id: sessionId }, "messages", messages.map(messageLine).join(""));
}

/** As "a+". In a received project the conversation could be a link to any file of the author's, such as a start script. */
const APPEND_WITHOUT_LINKS = constants.O_APPEND | constants.O_CREAT | constants.O_RDWR | (constants.O_NOFOLLOW ?? 0);

export function appendMessage(projectPath: string, sessionId: string, message: SessionMessage): void {
  makeSessionsFolder(projectPath);
  const file = openSync(sessionFiles(projectPath, sessionId).messages, APPEND_WITHOUT_LINKS);
  try {
    const line = messageLine(message);
    // A process that died while it wrote leaves half a line: without a line feed the new message would be lost with it.
    const bytes = Buffer.from(endsInsideLine(file) ? `\n${line}` : line);
    for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written);
  } finally {
    closeSync(file);
  }
}

function endsInsideLine(file: number): boolean {
  const { size } = fstatSync(file);
  if (size === 0) return false;
  const last = Buffer.alloc(1);
  readSync(file, last, 0, 1, size - 1);
  return last[0] !== LINE_FEED;
}

function messageLine(message: SessionMessage): string {
  return `${JSON.stringify(message)}\n`;
}

export function removeSessionFiles(projectPath: string, sessionId: string): void {
  const { messages, meta } = sessionFiles(projectPath, sessionId);
  rmSync(messages, { force: true });
  rmSync(meta, { force: true });
}
