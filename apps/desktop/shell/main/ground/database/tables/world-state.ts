import type { Database } from "better-sqlite3";
import { createTable, storedStatement } from "../create-table";

/** A chapter summary that can be read is an "object". Queries have these two from an index, since the texts are long. */
export const SUMMARY_KIND = "CASE WHEN json_valid(summary) THEN json_type(summary) END";
export const SUMMARY_STORY_TIME_START = `CASE WHEN json_valid(summary) THEN
  iif(json_type(summary, '$.storyTimeStart') IN ('integer', 'real'), summary ->> '$.storyTimeStart', NULL) END`;

/** The chapter was rewritten after its summary. */
export const SUMMARY_SAYS_OUTDATED = "instr(summary, '正文已修订：梗概与出场申报基于修订前版本') > 0";

/**
 * Subjects, the moments of story time that change them, the changes, and the states and chapter summaries folded from
 * these. A change's row number tells its place in the order of writing; `patch_rowid_high` is the last one folded.
 */
export function createWorldTables(db: Database): void {
  createTable(
    db,
    "tessary_world_subject",
    {
      id: "TEXT NOT NULL",
      project_id: "TEXT NOT NULL",
      type: "TEXT NOT NULL",
      name: "TEXT",
      source_card_id: "TEXT",
      first_seen_story_time: "INTEGER NOT NULL",
    },
    "PRIMARY KEY (project_id, id)",
  );
  createTable(db, "tessary_world_slice", {
    id: "TEXT PRIMARY KEY",
    project_id: "TEXT NOT NULL",
    story_time: "INTEGER NOT NULL",
    kind: "TEXT",
    title: "TEXT NOT NULL",
    summary: "TEXT",
    // The chapter that tells of it, with its place in the outline: of two at one hour, the later one has the last word.
    episode_id: "TEXT",
    episode_index: "INTEGER",
  });
  createTable(db, "tessary_world_patch", {
    id: "TEXT PRIMARY KEY",
    slice_id: "TEXT NOT NULL REFERENCES tessary_world_slice(id) ON DELETE CASCADE",
    project_id: "TEXT NOT NULL",
    subject_id: "TEXT NOT NULL",
    // A JSON Pointer into the subject's state.
    path: "TEXT NOT NULL",
    op: "TEXT NOT NULL CHECK(op IN ('replace','increment','remove','append'))",
    // JSON; NULL for a plain removal.
    value: "TEXT",
    axis: "TEXT NOT NULL",
    source: "TEXT NOT NULL CHECK(source IN ('derived','amendment'))",
    summary: "TEXT",
    evidence_scene_id: "TEXT",
    // 1 for the correction of a text that was rewritten since: the chapter's next reading takes it back.
    overtaken: "INTEGER NOT NULL DEFAULT 0",
  });
  createTable(
    db,
    "tessary_world_checkpoint",
    {
      project_id: "TEXT NOT NULL",
      subject_id: "TEXT NOT NULL",
      at_story_time: "INTEGER NOT NULL",
      // JSON.
      state: "TEXT NOT NULL",
      issue_count: "INTEGER NOT NULL DEFAULT 0",
      patch_rowid_high: "INTEGER NOT NULL",
      patch_count_folded: "INTEGER NOT NULL",
      created_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (project_id, subject_id, at_story_time)",
  );
  createTable(
    db,
    "tessary_chapter_summary",
    {
      project_id: "TEXT NOT NULL",
      episode_id: "TEXT NOT NULL",
      episode_index: "INTEGER",
      story_time_end: "INTEGER",
      // JSON.
      summary: "TEXT NOT NULL",
      token_estimate: "INTEGER NOT NULL DEFAULT 0",
      // 1 when a list of the summary was cut.
      truncated: "INTEGER NOT NULL DEFAULT 0",
      // 0 once something before the chapter's end has changed: whoever reads the summary makes it anew first.
      patch_rowid_high: "INTEGER NOT NULL",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (project_id, episode_id)",
  );
  createSynopsisTable(db);
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_world_subject_proj_type ON tessary_world_subject(project_id, type);
    CREATE INDEX IF NOT EXISTS idx_tessary_world_slice_proj_time ON tessary_world_slice(project_id, story_time);
    CREATE INDEX IF NOT EXISTS idx_tessary_world_slice_episode ON tessary_world_slice(project_id, episode_id);
    CREATE INDEX IF NOT EXISTS idx_tessary_world_patch_proj_sub_time
      ON tessary_world_patch(project_id, subject_id, slice_id);
    CREATE INDEX IF NOT EXISTS idx_tessary_world_patch_slice ON tessary_world_patch(slice_id);
    CREATE INDEX IF NOT EXISTS idx_world_ckpt_lookup
      ON tessary_world_checkpoint(project_id, subject_id, at_story_time DESC);
    CREATE INDEX IF NOT EXISTS idx_chapter_summary_order ON tessary_chapter_summary(project_id, episode_index);
    CREATE INDEX IF NOT EXISTS idx_chapter_summary_overtaken ON tessary_chapter_summary(project_id, episode_id)
      WHERE patch_rowid_high = 0;
    CREATE INDEX IF NOT EXISTS idx_chapter_summary_outdated ON tessary_chapter_summary(project_id, episode_id)
      WHERE ${SUMMARY_SAYS_OUTDATED};
    CREATE INDEX IF NOT EXISTS idx_chapter_summary_story_time ON tessary_chapter_summary
      (project_id, episode_id, episode_index, story_time_end, (${SUMMARY_KIND}), (${SUMMARY_STORY_TIME_START}));
  `);
}

/** The writer's own words on a chapter. They stood inside its summary once. */
function createSynopsisTable(db: Database): void {
  const isNew = storedStatement(db, "tessary_chapter_synopsis") === undefined;
  createTable(
    db,
    "tessary_chapter_synopsis",
    {
      project_id: "TEXT NOT NULL",
      episode_id: "TEXT NOT NULL",
      synopsis: "TEXT NOT NULL",
      // 1 when the chapter was rewritten since.
      outdated: "INTEGER NOT NULL DEFAULT 0",
    },
    "PRIMARY KEY (project_id, episode_id)",
  );
  if (!isNew) return;
  db.exec(`
    INSERT INTO tessary_chapter_synopsis (project_id, episode_id, synopsis, outdated)
    SELECT project_id, episode_id, trim(summary ->> '$.synopsis'), ifnull(instr(summary ->> '$.degradedNote', '正文已修订'), 0) > 0
    FROM tessary_chapter_summary
    WHERE CASE WHEN json_valid(summary) THEN trim(summary ->> '$.synopsis') <> '' END
  `);
}
