/*
 * Checks that opening a database brings whatever schema it finds up to today's without losing
 * rows, and that damaged full-text indexes are rebuilt. Each test gets its own temporary folder,
 * database handle and recorded log; the file is opened by the first `getDb()`, so an old database
 * has to be written before that call. Most upgrade tests then follow one path: put the database
 * into a former state, close and open it again so that the schema steps run, and read back tables,
 * indexes and log messages. The repair tests break an index on purpose and check that searching
 * and writing work again.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import type { Database } from "better-sqlite3";
import { load as loadVectors } from "sqlite-vec";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { createDatabase, type StoryDatabase } from "./connection";
import { checkFullTextJob, repairFullText, repairIfDamaged } from "./repair-full-text";
import { initSchema } from "./schema";
import { ENTRY_VECTORS } from "./tables/story-entries";
import { replaceVectorTable } from "./vector-tables";

let dataHome: string;
let database: StoryDatabase;
let log: ReturnType<typeof createRecordedLog>;

beforeEach(() => {
  dataHome = mkdtempSync(join(tmpdir(), "schema-"));
  log = createRecordedLog();
  database = createDatabase({ dataHome, resourcesDir: dataHome, log: log.log });
});
afterEach(() => {
  // Closed before the folder goes, since Windows refuses to delete a file that is still open.
  database.closeDb();
  rmSync(dataHome, { recursive: true });
});

/**
 * Taking the messages also empties the log, so each call answers only what was logged since the
 * one before. Tests also call it just to drop messages they don't care about.
 */
const messages = () => log.entries.splice(0).map(({ msg }) => msg);
/**
 * The schema steps run at every opening, so this stands for a restart of the app. Statements
 * prepared on the former connection can't be used afterwards.
 */
const reopen = () => {
  database.closeDb();
  return database.getDb();
};
/**
 * The double quotes make the text one FTS5 phrase instead of query syntax. A trigram index, as the
 * early table declares, finds nothing for fewer than three characters, so the phrases searched for
 * here have at least three. The table and column names go into the SQL as they are.
 */
const found = (text: string, index = "entry_fts", id = "entry_id") =>
  database.getDb().prepare(`SELECT ${id} FROM ${index} WHERE ${index} MATCH ? ORDER BY rank`).pluck().all(`"${text}"`);

/** As the first versions made it, with a little of an author's work. */
const EARLY_DATABASE = `
  CREATE TABLE projects (
    project_id TEXT PRIMARY KEY, project_name TEXT NOT NULL,
    project_type TEXT NOT NULL CHECK(project_type IN ('novel','script')), local_fingerprint TEXT NOT NULL UNIQUE,
    created_at TEXT NOT NULL DEFAULT (datetime('now')), updated_at TEXT NOT NULL DEFAULT (datetime('now')));
  INSERT INTO projects (project_id, project_name, project_type, local_fingerprint) VALUES ('00001', '雨夜', 'novel', '/雨夜');

  CREATE TABLE project_assets (
    asset_id TEXT NOT NULL, project_id TEXT NOT NULL REFERENCES projects(project_id) ON DELETE CASCADE,
    asset_type TEXT NOT NULL, asset_name TEXT NOT NULL, asset_status TEXT NOT NULL, source_task_id TEXT, summary TEXT,
    version INTEGER NOT NULL DEFAULT 1, updated_at TEXT NOT NULL DEFAULT (datetime('now')),
    PRIMARY KEY (project_id, asset_id));

  CREATE TABLE tessary_entry (
    entry_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, entry_type TEXT NOT NULL,
    source_kind TEXT NOT NULL DEFAULT 'asset_card', name TEXT NOT NULL, body_text TEXT NOT NULL,
    visibility TEXT NOT NULL DEFAULT 'known', content_hash TEXT, model TEXT, dim INTEGER,
    updated_at TEXT NOT NULL DEFAULT (datetime('now')));
  CREATE VIRTUAL TABLE entry_fts USING fts5(
    entry_id UNINDEXED, name, body_text, content='tessary_entry', content_rowid='rowid', tokenize='trigram');
  CREATE TRIGGER tessary_entry_ai AFTER INSERT ON tessary_entry BEGIN
    INSERT INTO entry_fts(rowid, entry_id, name, body_text) VALUES (new.rowid, new.entry_id, new.name, new.body_text);
  END;
  CREATE TRIGGER tessary_entry_au AFTER UPDATE ON tessary_entry BEGIN
    INSERT INTO entry_fts(entry_fts, rowid, entry_id, name, body_text)
      VALUES ('delete', old.rowid, old.entry_id, old.name, old.body_text);
    INSERT INTO entry_fts(rowid, entry_id, name, body_text) VALUES (new.rowid, new.entry_id, new.name, new.body_text);
  END;
  INSERT INTO tessary_entry (entry_id, project_id, entry_type, name, body_text, content_hash, model)
    VALUES ('bridge', '00001', 'location', '断桥', '桥上的灯一夜没有亮', 'hash', 'embedding');
  CREATE VIRTUAL TABLE entry_vec USING vec0(entry_id TEXT PRIMARY KEY, embedding float[768]);

  CREATE TABLE tessary_relation (
    relation_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, src_entry_id TEXT NOT NULL, tgt_entry_id TEXT NOT NULL,
    relation_type TEXT NOT NULL, polarity TEXT, visibility TEXT, strength REAL, source_refs TEXT,
    updated_at TEXT NOT NULL DEFAULT (datetime('now')));
  INSERT INTO tessary_relation (relation_id, project_id, src_entry_id, tgt_entry_id, relation_type)
    VALUES ('r', '00001', 'a', 'b', 'friend');

  CREATE TABLE tessary_craft_entry (
    craft_id TEXT PRIMARY KEY, craft_type TEXT NOT NULL, source_kind TEXT NOT NULL DEFAULT 'craft_md',
    name TEXT NOT NULL, body_text TEXT NOT NULL, content_hash TEXT, model TEXT, dim INTEGER,
    updated_at TEXT NOT NULL DEFAULT (datetime('now')));
  INSERT INTO tessary_craft_entry (craft_id, craft_type, name, body_text, content_hash, model)
    VALUES ('hook', 'opening', '悬念开篇', '第一句就让人想问为什么', 'hash', 'embedding');
  CREATE VIRTUAL TABLE tessary_craft_vec USING vec0(craft_id TEXT PRIMARY KEY, embedding float[1024]);

  CREATE TABLE tessary_world_slice (
    id TEXT PRIMARY KEY, project_id TEXT NOT NULL, story_time INTEGER NOT NULL, kind TEXT, title TEXT NOT NULL,
    summary TEXT);
  CREATE TABLE tessary_world_patch (
    id TEXT PRIMARY KEY, slice_id TEXT NOT NULL REFERENCES tessary_world_slice(id) ON DELETE CASCADE,
    project_id TEXT NOT NULL, subject_id TEXT NOT NULL, path TEXT NOT NULL,
    op TEXT NOT NULL CHECK(op IN ('replace','increment','remove','append')), value TEXT, axis TEXT NOT NULL,
    source TEXT NOT NULL CHECK(source IN ('derived','amendment')), summary TEXT);
  CREATE TABLE tessary_craft_merge_review (
    review_id TEXT PRIMARY KEY, new_claim_json TEXT NOT NULL, existing_card_id TEXT NOT NULL, similarity REAL NOT NULL,
    resolution_json TEXT, created_at TEXT NOT NULL);
  CREATE TABLE tessary_llm_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT, ts INTEGER NOT NULL, protocol TEXT NOT NULL, key_id TEXT NOT NULL,
    model_id TEXT NOT NULL, task_type TEXT, lane TEXT, session_key TEXT, stream INTEGER NOT NULL DEFAULT 0,
    success INTEGER NOT NULL CHECK(success IN (0,1)), error_kind TEXT, error_message TEXT, input_tokens INTEGER,
    output_tokens INTEGER, thinking_tokens INTEGER, cache_read_tokens INTEGER, total_tokens INTEGER,
    latency_ms INTEGER NOT NULL, first_delta_ms INTEGER);`;

/**
 * Must run before the first `getDb()`, and at the very path the app opens; otherwise the test
 * would get a new, empty database.
 */
function writeDatabase(statements: string): void {
  mkdirSync(join(dataHome, "data"), { recursive: true });
  const early = openSqlite(join(dataHome, "data", "projects.db"));
  // The statements may create `vec0` tables, which SQLite refuses without the extension.
  loadVectors(early);
  early.exec(statements);
  early.close();
}

/** Every table with its columns, in whatever order they were added, and every index and trigger. */
function shapeOf(db: Database): unknown {
  // Sorting by table and column name hides that `ALTER TABLE` puts added columns last, where a
  // fresh table has them elsewhere. `notnull` is quoted because it is an SQL keyword.
  const columns = db.prepare(`
    SELECT master.name || '.' || info.name AS name, info.type, "notnull", dflt_value, pk
    FROM sqlite_master AS master, pragma_table_info(master.name) AS info WHERE master.type = 'table' ORDER BY 1`);
  // The SQL text is compared literally, so an old trigger with the right name but a former body
  // counts as a difference.
  const others = db.prepare("SELECT name, sql FROM sqlite_master WHERE type IN ('index', 'trigger') ORDER BY name");
  return [columns.all(), others.all()];
}

describe("a database of an early version", () => {
  it("gets today's shape at one opening and keeps every row", () => {
    writeDatabase(EARLY_DATABASE);
    const db = database.getDb();
    // The yardstick is an empty database that only ever saw today's schema steps, so the test
    // needs no change when a table gets a new column.
    const fresh = openSqlite(":memory:");
    loadVectors(fresh);
    initSchema(fresh, true, log.log);
    expect(shapeOf(db)).toEqual(shapeOf(fresh));

    expect(found("没有亮")).toEqual(["bridge"]);
    // The early database has no full-text table for craft entries at all: a hit proves that the
    // new index was filled from rows that were there before it.
    expect(found("想问为什么", "tessary_craft_fts", "craft_id")).toEqual(["hook"]);
    const row = (sql: string) => db.prepare(sql).get();
    // The early table has no `project_path`; when the column is added, it takes its value from
    // `local_fingerprint`, here `/雨夜`.
    expect(row("SELECT project_path, identity_backfill_pending FROM projects")).toEqual({
      project_path: "/雨夜",
      identity_backfill_pending: 1,
    });
    expect(row("SELECT source FROM tessary_relation")).toEqual({ source: "graph" });
    // Their vectors are gone, so they wait to be embedded again.
    expect(row("SELECT content_hash, model FROM tessary_entry")).toEqual({ content_hash: null, model: "embedding" });
    expect(row("SELECT content_hash FROM tessary_craft_entry")).toEqual({ content_hash: null });
    // The whole list is compared, in order, so an additional rebuild or warning at this opening
    // fails the test too.
    expect(messages()).toEqual([
      "sqlite-vec extension loaded",
      expect.stringContaining("entry_fts: pre-8.3 structure"),
      expect.stringContaining("entry_vec: pre-8.7/pre-8.3 structure"),
      expect.stringContaining("tessary_craft_vec: pre-8.7 single-vector structure"),
    ]);

    // SQLite raises `schema_version` with every change to the schema. The same number after a
    // second opening shows that no step created, dropped or altered anything again.
    const version = db.pragma("schema_version");
    expect(reopen().pragma("schema_version")).toEqual(version);
    expect(messages()).toEqual(["sqlite-vec extension loaded"]);
  });

  it("asks only live projects for their identity, and leaves a path that was never set", () => {
    writeDatabase(`${EARLY_DATABASE}
      ALTER TABLE projects ADD COLUMN project_path TEXT;
      ALTER TABLE projects ADD COLUMN deleted_at TEXT;
      INSERT INTO projects (project_id, project_name, project_type, local_fingerprint, deleted_at)
        VALUES ('00002', '断桥', 'novel', '/断桥', '2031-01-01 00:00:00')`);
    // Here the path column exists already and holds null, so it is not filled from the fingerprint
    // as in the test above. The first project is live and gets 1, the second has a `deleted_at`
    // and gets 0.
    const rows = database.getDb().prepare("SELECT project_path, identity_backfill_pending FROM projects").raw().all();
    expect(rows).toEqual([
      [null, 1],
      [null, 0],
    ]);
  });

  it("keeps its vectors and hashes while the vector extension is missing", () => {
    const early = openSqlite(":memory:");
    loadVectors(early);
    early.exec(EARLY_DATABASE);
    // The extension is loaded, since the early tables need it; only the `false` tells the steps
    // that it is missing. They must then leave the old 768-dimension table alone, and clearing the
    // hashes would ask for embeddings that could not be stored.
    initSchema(early, false, log.log);
    expect(early.prepare("SELECT content_hash FROM tessary_entry").pluck().get()).toBe("hash");
    expect(early.prepare("SELECT sql FROM sqlite_master WHERE name = 'entry_vec'").pluck().get()).toContain("768");
  });
});

it("takes each synopsis out of the summary that held it once", () => {
  // Without its table, the database looks like one from before synopses had their own. The four
  // summaries cover a synopsis to be trimmed, an empty one, broken JSON and one with a
  // `degradedNote`. Only the first and last give a row, and the note makes the last one outdated.
  database.getDb().exec(`
    DROP TABLE tessary_chapter_synopsis;
    INSERT INTO tessary_chapter_summary (project_id, episode_id, patch_rowid_high, summary) VALUES
      ('00001', 'e1', 0, '{"synopsis": " 雨停了 "}'), ('00001', 'e2', 0, '{"synopsis": ""}'), ('00001', 'e3', 0, '{'),
      ('00001', 'e4', 0, '{"synopsis": "灯灭了", "degradedNote": "正文已修订：梗概与出场申报基于修订前版本"}')`);
  const synopses = reopen().prepare("SELECT episode_id, synopsis, outdated FROM tessary_chapter_synopsis").raw().all();
  expect(synopses).toEqual([
    ["e1", "雨停了", 0],
    ["e4", "灯灭了", 1],
  ]);
});

it("keeps the vector table at the dimension of the embedding model", () => {
  // A dimension other than the one the table is created with: the reopening must not set it back.
  replaceVectorTable(database.getDb(), ENTRY_VECTORS, 1536);
  const add = reopen().prepare(`
    INSERT INTO entry_vec (vector_id, project_id, entry_id, entry_type, source_kind, vector_kind, status, visibility, embedding)
    VALUES ('bridge#body', '00001', 'bridge', 'location', 'setting_card', 'body', '', 'known', ?)`);
  // The refused insert leaves no row behind, so the same `vector_id` can be used for the one that
  // fits.
  expect(() => add.run(new Float32Array(1024))).toThrow("1536");
  expect(add.run(new Float32Array(1536)).changes).toBe(1);
});

it("keeps the vectors of a table that did not store them apart by kind", () => {
  const former = "vector_id TEXT PRIMARY KEY, craft_id TEXT, craft_type TEXT, source_kind TEXT, vector_kind TEXT";
  const db = database.getDb();
  db.exec(`DROP TABLE tessary_craft_vec; CREATE VIRTUAL TABLE tessary_craft_vec USING vec0(
    ${former}, embedding float[2] distance_metric=cosine)`);
  // There is no column list, so the values follow the order of `former`: id, craft id, type,
  // source, kind, and the embedding last.
  const add = db.prepare("INSERT INTO tessary_craft_vec VALUES (?, ?, 'opening', 'material_chunk', ?, ?)");
  add.run("a", "mat:a", "chunk", new Float32Array([1, 0]));
  add.run("b#claim", "card:b", "claim", new Float32Array([0, 1]));

  // A start with a full disk leaves them where they are.
  const pages = db.pragma("max_page_count", { simple: true });
  // With the limit at the present size, a write that needs the file to grow fails with
  // `SQLITE_FULL`.
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  // Called directly instead of through `reopen()`, because the page limit belongs to this
  // connection and would be lost with it.
  initSchema(db, true, log.log);
  expect(messages()).toContain("vectors not regrouped - tried again at the next start");
  expect(db.prepare("SELECT vector_id FROM tessary_craft_vec").all()).toHaveLength(2);
  db.pragma(`max_page_count = ${pages}`);
  const nearest = reopen().prepare(`
    SELECT vector_id, craft_id, craft_type, source_kind, distance FROM tessary_craft_vec
    WHERE embedding MATCH ? AND k = 2 AND vector_kind = 'claim'`);
  // The vector `a` equals the one asked for and would come first at distance 0, but it is a
  // `chunk`. Only the claim may answer, although two are asked for; it stands at a right angle, so
  // its cosine distance is 1 - 0 = 1.
  expect(nearest.raw().all(new Float32Array([1, 0]))).toEqual([["b#claim", "card:b", "opening", "material_chunk", 1]]);
  expect(database.getDb().prepare("SELECT vector_id FROM tessary_craft_vec").all()).toHaveLength(2);
});

describe("full-text search", () => {
  // It always writes the one entry `lamp`: the first call inserts it, later ones update the same
  // row, so the index has to drop the old words as well as take the new.
  const write = (name: string, indexText: string | null = null) =>
    database
      .getDb()
      .prepare(`
        INSERT INTO tessary_entry (entry_id, project_id, entry_type, name, body_text, index_text)
        VALUES ('lamp', '00001', 'item', ?, '铜制的旧灯', ?)
        ON CONFLICT (entry_id) DO UPDATE SET name = excluded.name, index_text = excluded.index_text`)
      .run(name, indexText);

  it("follows every change of an entry", () => {
    write("长明灯");
    expect(found("长明灯")).toEqual(["lamp"]);
    write("引魂灯", "他把灯留在了渡口");
    // The former name is gone, while the new name, the index text and the unchanged body all lead
    // to the entry.
    expect([found("长明灯"), found("引魂灯"), found("留在了渡口"), found("铜制的")]).toEqual([
      [],
      ["lamp"],
      ["lamp"],
      ["lamp"],
    ]);
    database.getDb().exec("DELETE FROM tessary_entry");
    expect(found("引魂灯")).toEqual([]);
  });

  it("is repaired after the start when its index is damaged", async () => {
    write("长明灯");
    const db = database.getDb();
    // better-sqlite3 otherwise forbids writing to the internal tables of a virtual table. The rows
    // deleted next hold the index itself; `tessary_entry` stays whole, which is what a rebuild
    // reads from.
    db.unsafeMode();
    db.exec("DELETE FROM entry_fts_data");
    messages();

    // A new connection has nothing of the index in memory and meets the damage in the file.
    reopen();
    messages();
    await repairFullText(database, textThreadsInPlace(), log.log);
    expect(messages()).toEqual(["tessary entry_fts integrity-check failed — rebuilding FTS index"]);
    expect(found("长明灯")).toEqual(["lamp"]);
    // The second check finds both indexes sound, so nothing is rebuilt or logged.
    await repairFullText(database, textThreadsInPlace(), log.log);
    expect(messages()).toEqual([]);
  });

  it("leaves the database to others as soon as it has been checked", () => {
    const db = database.getDb();
    // The generator is left waiting at its first `yield` and never finished, so the check must
    // have closed its connection before answering.
    const answers = checkFullTextJob.answers(database.file) as Generator;
    expect(answers.next().value).toEqual([undefined, undefined]);
    // Refused while anybody else has the database open.
    expect(db.pragma("journal_mode = DELETE", { simple: true })).toBe("delete");
  });

  it("serves whoever comes before a damaged index has been repaired", () => {
    write("长明灯");
    const damage = () => {
      database.getDb().unsafeMode();
      database.getDb().exec("DELETE FROM entry_fts_data");
      reopen();
    };
    damage();
    // The write itself meets the damaged index, and must still go through, with the old name gone
    // from the search.
    database.transaction(() => write("引魂灯"));
    expect([found("长明灯"), found("引魂灯")]).toEqual([[], ["lamp"]]);
    damage();
    // This time a question meets the damage: it fails, the index is rebuilt, and the same question
    // is asked again on the same connection.
    expect(repairIfDamaged(database.getDb(), log.log, () => found("引魂灯"))).toEqual(["lamp"]);
  });
});
