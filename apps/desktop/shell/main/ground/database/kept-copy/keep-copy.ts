/*
 * Keeps a recent copy beside the open database, and records damage where the next start looks for
 * it. `keepCopies` decides when a copy is due, and `renewCopy` has the copy job make it on a text
 * thread. A failed copy is only logged, while damage ends the loop.
 */
import { writeFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../logging/process-logger";
import type { TextThreads } from "../../text-thread/text-threads";
import type { StoryDatabase } from "../connection";
import { damageMarkOf, versionOf } from "./copy-files";
import { type CopyInput, copyDatabaseJob } from "./copy-job";

const COPY_EVERY_MS = 15 * 60_000;

/** Renews the copy as long as the program runs. Ends with what is damaged in the database, which the next start mends. */
export async function keepCopies(
  database: Pick<StoryDatabase, "file" | "getDb">,
  textThreads: Pick<TextThreads, "answers">,
  log: Logger,
): Promise<string> {
  // No count is -1, so the first round copies at once and checks everything, again after a
  // failure. The pause does not keep the process alive.
  for (let copied = -1; ; await pause(COPY_EVERY_MS, undefined, { ref: false })) {
    // Counted before the copy, so that rows written meanwhile make the next one due.
    const changes = Number(database.getDb().prepare("SELECT total_changes()").pluck().get());
    if (changes === copied) continue;
    try {
      const damage = await renewCopy(database, textThreads, { withCheckOfAll: copied === -1 });
      if (damage) return damage;
      copied = changes;
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "database was not copied - tried again later");
    }
  }
}

export async function renewCopy(
  { file, getDb }: Pick<StoryDatabase, "file" | "getDb">,
  textThreads: Pick<TextThreads, "answers">,
  { withCheckOfAll }: Pick<CopyInput, "withCheckOfAll">,
): Promise<string | undefined> {
  const db = getDb();
  // Raised first, so the copy carries the same number: if the database falls back from 8 to 7, its
  // copy with 8 shows the loss.
  db.pragma(`user_version = ${versionOf(db) + 1}`);
  for await (const damage of textThreads.answers(copyDatabaseJob, { file, withCheckOfAll })) {
    if (damage === undefined) continue;
    writeFileSync(damageMarkOf(file), damage);
    return damage;
  }
  return undefined;
}
