import { join } from "node:path";
import { errorMessage, findDiskNameViolation } from "@tessary/shared-contracts";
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
  const fileName = `${ledgerNameOf(chapterId)}.json`;
  const file = join(projectPath, ".brimel", LEDGER_FOLDER, fileName);
  try {
    const engine = await getEngine();
    if (!engine) {
      logger.warn({ file }, "lintLedger: lint engine unavailable → skip");
      return false;
    }
    const report = engine.scanText(text, { chapterId });
    const folder = makeHiddenFolder(projectPath, LEDGER_FOLDER);
    atomicWriteFileSync(join(folder, fileName), JSON.stringify(report, null, 2));
    const { total, high } = report.summary;
    logger.info({ chapterId, total, high }, "lintLedger: chapter report written");
    return true;
  } catch (error) {
    logger.warn({ file, err: errorMessage(error) }, "lintLedger: chapter report not written → skip");
    return false;
  }
}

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
