import { basename, join } from "node:path";
import { errorMessage, findDiskNameViolation, type LintChapterReport } from "@tessary/shared-contracts";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { logger } from "../runs/logger";
import { getLintEngine } from "./lint-engine";

/** In the project's hidden folder, beside the report of the whole manuscript. */
const LEDGER_FOLDER = "lint";
const WHOLE_MANUSCRIPT = "full-report";

export interface ChapterLedgerEntry {
  projectPath: string;
  chapterId?: string;
  /** The final prose. */
  text?: string;
  /** The shared engine when absent. */
  getEngine?: typeof getLintEngine;
}

/** Keeps what the lint finds in a chapter's final prose. False when nothing was written, which costs the caller nothing. */
export async function writeLintChapterLedger(entry: ChapterLedgerEntry): Promise<boolean> {
  const { projectPath, chapterId, text, getEngine = getLintEngine } = entry;
  if (!chapterId?.trim()) {
    logger.info({ projectPath }, "lintLedger: chapterId missing → skip (no settle anchor)");
    return false;
  }
  if (!text) {
    logger.info({ projectPath, chapterId }, "lintLedger: draftText missing → skip (no final prose)");
    return false;
  }
  const file = ledgerFileOf(projectPath, chapterId);
  try {
    const engine = await getEngine();
    if (engine) return keepChapterReport(projectPath, engine.scanText(text, { chapterId }));
    logger.warn({ file }, "lintLedger: lint engine unavailable → skip");
  } catch (error) {
    logger.warn({ file, err: errorMessage(error) }, "lintLedger: scan threw → skip");
  }
  return false;
}

/** The same for a text that was scanned already. */
export function keepChapterReport(projectPath: string, report: LintChapterReport): boolean {
  const { chapterId, summary } = report;
  const file = ledgerFileOf(projectPath, chapterId);
  try {
    makeHiddenFolder(projectPath, LEDGER_FOLDER);
    atomicWriteFileSync(file, JSON.stringify(report, null, 2));
    logger.info({ chapterId, total: summary.total, high: summary.high }, "lintLedger: chapter report written");
    return true;
  } catch (error) {
    logger.warn({ file, err: errorMessage(error) }, "lintLedger: chapter report not written → skip");
    return false;
  }
}

const ledgerFileOf = (projectPath: string, chapterId: string): string =>
  join(projectPath, ".brimel", LEDGER_FOLDER, `${ledgerNameOf(chapterId)}.json`);

/** One file name for each chapter, on every system. */
export function ledgerNameOf(chapterId: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no file name may hold them
  const name = chapterId.replace(/[%/\\:*?"<>|\u0000-\u001F]/g, (character) => {
    const code = character.charCodeAt(0).toString(16).toUpperCase();
    return `%${code.padStart(2, "0")}`;
  });
  const isTaken = name.toLowerCase() === WHOLE_MANUSCRIPT || findDiskNameViolation(name) === "reserved";
  return isTaken ? `%${name}` : name;
}

/** Not every disk gives accents back as they were written. */
export const isNamedAfter = (file: string, chapterId: string): boolean =>
  basename(file).normalize() === `${ledgerNameOf(chapterId)}.json`.normalize();
