import {
  closeSync,
  copyFileSync,
  cpSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { buildInterruptible } from "../../../../../../../tests/support/interrupted-process";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { textThreadsInPlace } from "../../../../../../../tests/support/text-threads-in-place";
import { createDatabase, type StoryDatabase } from "../connection";
import { copyOf, damageMarkOf } from "./copy-files";
import { renewCopy } from "./keep-copy";
import { mendDatabase } from "./mend-database";

vi.setConfig({ testTimeout: 60_000 });

const disk = vi.hoisted(() => ({ freeBytes: 1e12 }));
vi.mock("node:fs", async (original) => ({
  ...(await original<typeof import("node:fs")>()),
  statfsSync: () => ({ bavail: disk.freeBytes, bsize: 1 }),
}));

let dataHome: string;
let database: StoryDatabase;
const start = (home = dataHome) => {
  database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log, mayMend: true });
};
beforeEach(() => {
  dataHome = mkdtempSync(join(tmpdir(), "kept-copy-"));
  start();
});
afterEach(() => {
  database.closeDb();
  rmSync(dataHome, { recursive: true });
});

const addCards = (first: number, last: number) =>
  database.transaction((db) => {
    const add = db.prepare(`
      INSERT INTO tessary_craft_card
        (card_id, category, term_id, title, claim_json, teachings_json, status, confidence, created_at, updated_at)
      VALUES (?, 'qingxu', 'term-1', ?, ?, '[]', 'verified', 1, '', '')`);
    for (let card = first; card <= last; card++) add.run(`card-${card}`, `第 ${card} 张`, "先抑后扬".repeat(100));
    db.prepare(`
      INSERT INTO tessary_craft_entry (craft_id, craft_type, source_kind, name, body_text, content_hash)
      VALUES (?, 'qingxu', 'craft_card', ?, '先抑后扬', 'hash')`).run(`card:${last}`, `第 ${last} 张`);
  });
const cards = () =>
  database.getDb().prepare<[], string>("SELECT card_id FROM tessary_craft_card ORDER BY rowid").pluck().all();
const cardsUpTo = (last: number) => Array.from({ length: last }, (_, at) => `card-${at + 1}`);
const keep = () => renewCopy(database, textThreadsInPlace(), { withCheckOfAll: true });

const overwrite = (file: string, at: number) => {
  const descriptor = openSync(file, "r+");
  writeSync(descriptor, Buffer.alloc(100_000, 7), 0, 100_000, at);
  closeSync(descriptor);
};
const sizeOf = (file: string) => statSync(file).size;

it.each<[string, (file: string) => void, firstTitle: string]>([
  ["was cut off", (file) => truncateSync(file, Math.floor(sizeOf(file) * 0.7)), "后来改的"],
  ["was overwritten at its beginning", (file) => overwrite(file, 0), "第 1 张"],
  ["is empty", (file) => truncateSync(file, 0), "第 1 张"],
  ["is gone", (file) => rmSync(file), "第 1 张"],
])("brings back what can be read, and the rest from the copy, when the file %s", async (_, damage, firstTitle) => {
  addCards(1, 1000);
  expect(await keep()).toBeUndefined();
  database.transaction((db) => db.exec("UPDATE tessary_craft_card SET title = '后来改的' WHERE card_id = 'card-1'"));
  database.closeDb();
  damage(database.file);

  start();
  expect(cards()).toEqual(cardsUpTo(1000));
  const title = database.getDb().prepare("SELECT title FROM tessary_craft_card WHERE card_id = 'card-1'");
  expect(title.pluck().get()).toBe(firstTitle);
  const found = database.getDb().prepare("SELECT craft_id FROM tessary_craft_fts WHERE tessary_craft_fts MATCH ?");
  expect(found.pluck().all("先抑后")).toContain("card:1000");
  expect(existsSync(database.mendedFrom() ?? "")).toBe(true);
  database.closeDb();
  start();
  expect([cards().length, database.mendedFrom()]).toEqual([1000, undefined]);
});

it("finds damage in the middle, keeps the former copy and mends it all at the next start", async () => {
  addCards(1, 2000);
  await keep();
  addCards(2001, 2010);
  database.closeDb();
  overwrite(database.file, Math.floor(sizeOf(database.file) / 2));
  start();
  expect(cards).toThrow("malformed");
  expect(await keep()).toBeTruthy();
  database.closeDb();
  start();
  expect(cards()).toEqual(cardsUpTo(2010));
  expect(await keep()).toBeUndefined();
});

it.each<[string, (file: string) => void, last: number]>([
  ["is damaged in an index", (file) => writeFileSync(damageMarkOf(file), "in an index"), 1010],
  ["is gone", (file) => rmSync(file), 1000],
])("loses nothing when the program ends while it mends a file that %s", async (_, damage, last) => {
  addCards(1, 1000);
  await keep();
  addCards(1001, 1010);
  database.closeDb();
  damage(database.file);
  const program = await buildInterruptible(
    new URL("../../../../../../../tests/support/interrupted-operations/database-start.ts", import.meta.url),
  );
  const runs = await program.endAtEachChange((run) => {
    const home = join(dataHome, String(run));
    cpSync(join(dataHome, "data"), join(home, "data"), { recursive: true });
    return [home];
  });
  program.remove();
  for (const [home = ""] of runs) {
    start(home);
    expect(cards()).toEqual(cardsUpTo(last));
    database.closeDb();
  }
});

it("goes back to its copy when the log with the latest changes is gone", async () => {
  addCards(1, 10);
  database.closeDb();
  start();
  addCards(11, 20);
  await keep();
  const lost = readdirSync(join(dataHome, "data")).filter((name) => /-(wal|shm)$/.test(name));
  expect(lost).toHaveLength(2);
  const saved = join(dataHome, "saved.db");
  copyFileSync(database.file, saved);
  database.closeDb();
  copyFileSync(saved, database.file);
  // The file was there before its copy.
  renameSync(copyOf(database.file), saved);
  renameSync(saved, copyOf(database.file));
  start();
  expect(cards()).toEqual(cardsUpTo(20));
});

it("takes no row of an earlier version for damage", async () => {
  addCards(1, 10);
  const db = database.getDb();
  db.pragma("ignore_check_constraints = ON");
  db.exec("UPDATE tessary_craft_card SET status = 'draft' WHERE card_id = 'card-3'");
  expect(await keep()).toBeUndefined();
  database.closeDb();
  start();
  expect(cards()).toEqual(cardsUpTo(10));
});

it("leaves a backup in its place that the author has put back", async () => {
  const backup = join(dataHome, "backup.db");
  addCards(1, 10);
  database.closeDb();
  copyFileSync(database.file, backup);
  start();
  addCards(11, 20);
  await keep();
  database.closeDb();
  copyFileSync(backup, database.file);
  for (const _start of ["first", "second"]) {
    start();
    expect(cards()).toEqual(cardsUpTo(10));
    database.closeDb();
  }
  expect(readdirSync(join(dataHome, "data"))).toContainEqual(expect.stringMatching(/\.copy-/));
});

it("leaves the rest of a full disk free that has no room for a mended database", () => {
  const empty = join(dataHome, "empty.db");
  database.getDb();
  database.closeDb();
  copyFileSync(database.file, empty);
  start();
  addCards(1, 1000);
  database.closeDb();
  const create = (path: string) => {
    copyFileSync(empty, path);
    const db = openSqlite(path);
    db.pragma("max_page_count = 200");
    return db;
  };
  expect(() => mendDatabase({ file: database.file, isOutdated: false, create })).toThrow("full");
  expect(readdirSync(join(dataHome, "data")).filter((name) => name.includes("mended"))).toEqual([]);
  start();
  expect(cards()).toEqual(cardsUpTo(1000));
});

it("makes no copy that would fill the disk", async () => {
  disk.freeBytes = 50_000_000;
  await expect(keep()).rejects.toThrow("ENOSPC");
  disk.freeBytes = 1e12;
  expect(readdirSync(join(dataHome, "data")).filter((name) => name.includes("copy"))).toEqual([]);
});

it("leaves a damaged file alone that another program may have open", () => {
  addCards(1, 1000);
  database.closeDb();
  truncateSync(database.file, 50_000);
  const other = createDatabase({ dataHome, resourcesDir: dataHome, log: createRecordedLog().log });
  expect(other.getDb).toThrow("malformed");
  expect(readdirSync(join(dataHome, "data"))).toEqual(["projects.db"]);
});
