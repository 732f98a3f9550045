/*
 * Runs the database against real files, each test in a temporary folder of its own that serves as
 * data home and resources. `createDatabase` opens nothing yet; the first `getDb` or `transaction`
 * does. The tests follow that connection through opening, closing, a delayed checkpoint and a
 * failed opening.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { createTextThreads } from "../text-thread/text-threads";
import { createDatabase, type StoryDatabase } from "./connection";

let dataHome: string;
let database: StoryDatabase;

beforeEach(() => {
  dataHome = mkdtempSync(join(tmpdir(), "database-"));
  database = createDatabase({ dataHome, resourcesDir: dataHome, log: createRecordedLog().log });
});
// Closing comes before the folder is removed, and does nothing when a test has closed the database
// already.
afterEach(() => {
  database.closeDb();
  rmSync(dataHome, { recursive: true });
});

it("keeps one connection until it is closed, and finds the data again", () => {
  const first = database.getDb();
  first.exec("CREATE TABLE note (text TEXT); INSERT INTO note VALUES ('第一章')");
  expect(database.getDb()).toBe(first);
  expect(database.isSqliteVecAvailable()).toBe(true);

  database.closeDb();
  database.closeDb();
  expect(database.isSqliteVecAvailable()).toBe(false);
  expect(database.getDb().prepare("SELECT text FROM note").pluck().get()).toBe("第一章");
});

it("offers what the tables rely on", () => {
  const db = database.getDb();
  expect(db.pragma("journal_mode", { simple: true })).toBe("wal");
  expect(db.pragma("foreign_keys", { simple: true })).toBe(1);

  // By cosine distance [0.9, 0.1] lies about 0.006 from "left" and 0.89 from "up".
  db.exec("CREATE VIRTUAL TABLE near USING vec0(id TEXT PRIMARY KEY, face FLOAT[2] distance_metric=cosine)");
  const add = db.prepare("INSERT INTO near (id, face) VALUES (?, ?)");
  add.run("left", new Float32Array([1, 0]));
  add.run("up", new Float32Array([0, 1]));
  const nearest = db.prepare("SELECT id FROM near WHERE face MATCH ? AND k = 1").pluck();
  expect(nearest.get(new Float32Array([0.9, 0.1]))).toBe("left");
});

it.each([
  ["a thread", textThreadsInPlace()],
  ["its own connection where no thread starts", createTextThreads("")],
])("has what a long transaction wrote moved to its place by %s, once others had their turn", async (_, textThreads) => {
  database = createDatabase({ dataHome, resourcesDir: dataHome, log: createRecordedLog().log, textThreads });
  const write = () =>
    database.transaction((db) => db.exec("CREATE TABLE long (text); INSERT INTO long VALUES (zeroblob(5000000))"));
  // NOOP only reports how many pages the log holds and how many were moved, so looking does not
  // move them.
  const pages = () => database.getDb().pragma("wal_checkpoint(NOOP)") as { log: number; checkpointed: number }[];
  write();
  // 5,000,000 bytes fill about 1,220 pages of 4 KB: enough for a planned checkpoint (500), too few
  // for SQLite's own at commit (16,000).
  expect(pages()).toMatchObject([{ log: expect.toSatisfy((log) => log > 1000), checkpointed: 0 }]);
  // The commit queued its checkpoint with `setImmediate` first, so this turn comes after it.
  await nextTurn();
  // The defaults differ, so a missing row fails the comparison.
  const [{ log, checkpointed } = { log: 0, checkpointed: -1 }] = pages();
  expect(checkpointed).toBe(log);

  // Whoever closes the database at once has it closed.
  database.transaction((db) => db.exec("DROP TABLE long"));
  write();
  database.closeDb();
  await nextTurn();
  // Asked this way because `getDb` would itself open the file again.
  expect(database.isSqliteVecAvailable()).toBe(false);
});

it("fails when the file is no database, and opens once that is mended", () => {
  const file = join(dataHome, "data", "projects.db");
  mkdirSync(join(dataHome, "data"));
  writeFileSync(file, "not a database, but long enough to look like one".repeat(20));
  // A failed opening closes its handle and keeps no connection, so the next `getDb` starts afresh.
  expect(() => database.getDb()).toThrow("file is not a database");

  rmSync(file);
  expect(database.getDb().open).toBe(true);
});
