/*
 * Times a database of 100,000 text entries: the arrival of the last 10,000 in small portions, the
 * replacing of its vector table, and its reopening. The first 90,000 are written beforehand, so
 * that the portions meet a table that is already large. The later cases need the entries that the
 * earlier ones left.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { createDatabase } from "../apps/desktop/shell/main/ground/database/connection";
import { ENTRY_VECTORS } from "../apps/desktop/shell/main/ground/database/tables/story-entries";
import { replaceVectorTable } from "../apps/desktop/shell/main/ground/database/vector-tables";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { createRecordedLog } from "../tests/support/recorded-log";
import { longestStep, measure, record } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-database-bench-"));
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log, textThreads });

const CHARACTERS = [..."天地玄黄宇宙洪荒日月盈昃辰宿列张寒来暑往秋收冬藏闰余成岁律吕调阳云腾致雨露结为霜"];
/**
 * Text without chance, the same in every run: seed 1 at place 2 gives 7 + 52 + 2 = 61, and 61
 * modulo the 40 characters is 21, which is 收.
 */
const passage = (seed: number) =>
  Array.from({ length: 300 }, (_, at) => CHARACTERS[(seed * 7 + at * at * 13 + at * seed) % CHARACTERS.length]).join(
    "",
  );

/**
 * The upper bound is left out, so portions that follow each other share no entry id.
 */
const writeEntries = (from: number, to: number) =>
  database.transaction((db) => {
    const write = db.prepare(`
      INSERT INTO tessary_entry (entry_id, project_id, entry_type, name, body_text, content_hash, model)
      VALUES (?, '00001', 'chapter', '第一章', ?, 'hash', 'embedding')`);
    for (let entry = from; entry < to; entry++) write.run(`entry-${entry}`, passage(entry));
  });
writeEntries(0, 90_000);
const writeInPortions = async () => {
  // 500 transactions of 20 entries, with the event loop let in after each. Without that pause the
  // portions would run as one long step.
  for (let entry = 90_000; entry < 100_000; entry += 20) {
    writeEntries(entry, entry + 20);
    await nextTurn();
  }
};
record({
  name: "longest step while 10,000 more entries arrive",
  took: await longestStep(writeInPortions),
  limitMs: 50,
});

await measure(
  "vectors of 100,000 entries given up for a new embedding model",
  () => {
    replaceVectorTable(database.getDb(), ENTRY_VECTORS, 1536);
  },
  { limitMs: 1000 },
);
await measure(
  "opening with 100,000 searchable entries",
  () => {
    // getDb opens the database anew after a close, so both the closing and the opening are timed.
    database.closeDb();
    database.getDb();
  },
  { limitMs: 1700 },
);

database.closeDb();
rmSync(home, { recursive: true });
