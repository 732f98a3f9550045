import {
  applyPatches,
  assembleWorldSnapshot,
  type FoldedState,
  type PatchFoldOptions,
  parseJson,
  type ReducedState,
  recordOf,
  WORLD_SNAPSHOT_SUBJECT_CAP,
  type WorldPatch,
  type WorldSnapshotOptions,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { allOf, PATCH_ORDER, PATCH_WINDOW_COLS, PATCHES_WITH_SLICE, type PatchRow, rowToPatch } from "./world-rows";

/** The state of a subject at one story time, for later folds to start from. */
export interface WorldCheckpointInput {
  subjectId: string;
  atStoryTime: number;
  state: ReducedState;
  /** Patches refused on the way here. */
  issueCount: number;
  /** The row number of the last written patch among those folded. */
  patchRowidHigh: number;
  patchCountFolded: number;
}
export type WorldCheckpoint = WorldCheckpointInput & { projectId: string };

/** Before a chapter: all that happens until then, but not what this chapter itself or a later one tells of that hour. */
export interface PlaceInStory {
  storyTime: number;
  /** The chapter's place in the outline. */
  episodeIndex: number;
}

export interface PatchWindow {
  patches: WorldPatch[];
  /** 0 without patches. */
  maxRowid: number;
  /** Minus infinity without patches. */
  maxStoryTime: number;
}

/** The issues are those of this fold; the count includes those met before the checkpoint. */
export type CheckpointedFold = FoldedState & { issueCount: number; patchesFolded: number } & (
    | { checkpointHit: false }
    | { checkpointHit: true; hitAtStoryTime: number; hitPatchCountFolded: number }
  );

export interface CheckpointedFoldOptions extends PatchFoldOptions {
  /** False to store nothing when there is no checkpoint to start from. */
  writeCheckpoint?: boolean;
}

export type WorldCheckpoints = ReturnType<typeof createWorldCheckpoints>;

export function createWorldCheckpoints({ getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">) {
  /** The latest that still holds: no patch has since been written into the time that it covers. */
  const getLatestWorldCheckpoint = (projectId: string, subjectId: string, at?: number): WorldCheckpoint | undefined => {
    const patchRowidHigh = getWorldPatchRowidHigh(projectId, subjectId);
    const candidates = getDb()
      .prepare<[Record<string, unknown>], CheckpointRow>(
        `SELECT project_id AS projectId, subject_id AS subjectId, at_story_time AS atStoryTime, state,
           issue_count AS issueCount, patch_rowid_high AS patchRowidHigh, patch_count_folded AS patchCountFolded
         FROM tessary_world_checkpoint AS checkpoint
         WHERE ${allOf(
           "project_id = @projectId AND subject_id = @subjectId",
           at !== undefined && "at_story_time <= @at",
           "patch_rowid_high <= @patchRowidHigh",
           `NOT EXISTS (SELECT 1 FROM ${PATCHES_WITH_SLICE}
              WHERE patch.project_id = @projectId AND patch.subject_id = @subjectId
                AND patch.rowid > checkpoint.patch_rowid_high AND slice.story_time <= checkpoint.at_story_time)`,
         )}
         ORDER BY at_story_time DESC`,
      )
      .iterate({ projectId, subjectId, at, patchRowidHigh });
    for (const row of candidates) {
      const checkpoint = checkpointRowToRecord(row);
      if (checkpoint) return checkpoint;
    }
    return undefined;
  };

  const insertWorldCheckpoints = (projectId: string, rows: readonly WorldCheckpointInput[]): void => {
    if (rows.length === 0) return;
    transaction((db) => {
      const write = db.prepare(
        `INSERT INTO tessary_world_checkpoint
           (project_id, subject_id, at_story_time, state, issue_count, patch_rowid_high, patch_count_folded)
         VALUES (@projectId, @subjectId, @atStoryTime, @state, @issueCount, @patchRowidHigh, @patchCountFolded)
         ON CONFLICT (project_id, subject_id, at_story_time) DO UPDATE SET state = excluded.state,
           issue_count = excluded.issue_count, patch_rowid_high = excluded.patch_rowid_high,
           patch_count_folded = excluded.patch_count_folded`,
      );
      for (const row of rows) write.run({ ...row, projectId, state: JSON.stringify(row.state) });
    });
  };

  /** The patches later than `afterExclusive` and no later than `at`, of which only those before `place` count. */
  const listWorldPatchWindow = (
    projectId: string,
    subjectId: string,
    afterExclusive?: number,
    at?: number,
    place?: PlaceInStory,
  ): PatchWindow => {
    const conditions = allOf(
      "patch.project_id = @projectId AND patch.subject_id = @subjectId",
      afterExclusive !== undefined && "slice.story_time > @afterExclusive",
      at !== undefined && "slice.story_time <= @at",
      place && IS_BEFORE_PLACE,
    );
    const rows = getDb()
      .prepare<[Record<string, unknown>], PatchRow & { _rowid: number }>(
        `SELECT ${PATCH_WINDOW_COLS} FROM ${PATCHES_WITH_SLICE} WHERE ${conditions} ORDER BY ${PATCH_ORDER}`,
      )
      .all({ projectId, subjectId, afterExclusive, at, ...place });
    return {
      patches: rows.map(({ _rowid, ...row }) => rowToPatch(row)),
      maxRowid: rows.reduce((highest, { _rowid }) => Math.max(highest, _rowid), 0),
      maxStoryTime: rows.at(-1)?.storyTime ?? Number.NEGATIVE_INFINITY,
    };
  };

  const reduceWorldSubjectCheckpointed = (
    projectId: string,
    subjectId: string,
    at?: number,
    { kindResolver, writeCheckpoint = true }: CheckpointedFoldOptions = {},
  ): CheckpointedFold => {
    const checkpoint = getLatestWorldCheckpoint(projectId, subjectId, at);
    const window = listWorldPatchWindow(projectId, subjectId, checkpoint?.atStoryTime, at);
    const { state, issues } = applyPatches(checkpoint?.state ?? {}, window.patches, { kindResolver });
    const issueCount = (checkpoint?.issueCount ?? 0) + issues.length;
    const patchesFolded = window.patches.length;
    const fold = { state, issues, issueCount, patchesFolded };
    if (checkpoint) {
      const { atStoryTime: hitAtStoryTime, patchCountFolded: hitPatchCountFolded } = checkpoint;
      return { ...fold, checkpointHit: true, hitAtStoryTime, hitPatchCountFolded };
    }
    if (writeCheckpoint && patchesFolded > 0) {
      const atStoryTime = at ?? window.maxStoryTime;
      const patchRowidHigh = window.maxRowid;
      insertWorldCheckpoints(projectId, [
        { subjectId, atStoryTime, state, issueCount, patchRowidHigh, patchCountFolded: patchesFolded },
      ]);
    }
    return { ...fold, checkpointHit: false };
  };

  /** Stores nothing: the state is that of no single story time. */
  const reduceWorldSubjectBefore = (
    projectId: string,
    subjectId: string,
    place: PlaceInStory,
    { kindResolver }: PatchFoldOptions = {},
  ): FoldedState & { issueCount: number } => {
    const { storyTime, episodeIndex } = place;
    const ownStart = getDb()
      .prepare<[string, number], number | null>(
        "SELECT MIN(story_time) FROM tessary_world_slice WHERE project_id = ? AND episode_index = ?",
      )
      .pluck()
      .get(projectId, episodeIndex);
    // A later checkpoint would hold what the chapter's own former text has told.
    const checkpoint = getLatestWorldCheckpoint(projectId, subjectId, Math.min(storyTime, ownStart ?? storyTime) - 1);
    const window = listWorldPatchWindow(projectId, subjectId, checkpoint?.atStoryTime, storyTime, place);
    const { state, issues } = applyPatches(checkpoint?.state ?? {}, window.patches, { kindResolver });
    return { state, issues, issueCount: (checkpoint?.issueCount ?? 0) + issues.length };
  };

  /** The row number of the last written patch, of one subject when given; 0 when there is none. */
  const getWorldPatchRowidHigh = (projectId: string, subjectId?: string, at?: number): number => {
    const conditions = allOf(
      "patch.project_id = @projectId",
      subjectId && "patch.subject_id = @subjectId",
      at !== undefined && "slice.story_time <= @at",
    );
    const patches = at === undefined ? "tessary_world_patch AS patch" : PATCHES_WITH_SLICE;
    const highest = getDb()
      .prepare<[Record<string, unknown>], number | null>(`SELECT MAX(patch.rowid) FROM ${patches} WHERE ${conditions}`)
      .pluck()
      .get({ projectId, subjectId, at });
    return highest ?? 0;
  };

  return {
    getLatestWorldCheckpoint,
    insertWorldCheckpoints,
    listWorldPatchWindow,
    reduceWorldSubjectCheckpointed,
    reduceWorldSubjectBefore,
    getWorldPatchRowidHigh,

    /** The subjects that changed last, up to the story time and before the chapter. */
    listLastChangedSubjects(projectId: string, count: number, at?: number, before?: number): string[] {
      const found = new Set<string>();
      // Goes back through the slices, in this order of tables: the last few hold enough of them.
      const changes = getDb()
        .prepare<[Record<string, unknown>], string>(
          `SELECT patch.subject_id FROM tessary_world_slice AS slice CROSS JOIN tessary_world_patch AS patch
             ON patch.slice_id = slice.id
           WHERE ${allOf(
             "slice.project_id = @projectId",
             at !== undefined && "slice.story_time <= @storyTime",
             at !== undefined && before !== undefined && IS_BEFORE_PLACE,
           )} ORDER BY slice.story_time DESC, slice.episode_index DESC`,
        )
        .pluck()
        .iterate({ projectId, storyTime: at, episodeIndex: before });
      for (const subjectId of changes) if (found.add(subjectId).size >= count) break;
      return [...found];
    },

    /**
     * Where the given subjects stand, or the first ones of the story. `before` is a chapter's place in the outline. Stores
     * nothing.
     */
    buildWorldSnapshotCheckpointed(
      projectId: string,
      at?: number,
      options: WorldSnapshotOptions & { subjectIds?: readonly string[]; before?: number } = {},
    ): WorldStateSnapshot {
      const { subjectCap = WORLD_SNAPSHOT_SUBJECT_CAP, kindResolver, attrs, before } = options;
      const firstSubjects = () =>
        getDb()
          .prepare<[Record<string, unknown>], string>(
            `SELECT id FROM tessary_world_subject
             WHERE ${allOf("project_id = @projectId", at !== undefined && "first_seen_story_time <= @at")}
             ORDER BY first_seen_story_time, id LIMIT @subjectCap`,
          )
          .pluck()
          .all({ projectId, at, subjectCap });
      const entries = (options.subjectIds ?? firstSubjects()).map((subjectId) => {
        const { state, issueCount } =
          at !== undefined && before !== undefined
            ? reduceWorldSubjectBefore(projectId, subjectId, { storyTime: at, episodeIndex: before }, { kindResolver })
            : reduceWorldSubjectCheckpointed(projectId, subjectId, at, { kindResolver, writeCheckpoint: false });
        return { subjectId, state, issueCount };
      });
      const subjects = assembleWorldSnapshot(entries, attrs);
      return at === undefined ? { subjects } : { at, subjects };
    },
  };
}

/** Facts of no chapter in the outline count by their story time alone. */
const IS_BEFORE_PLACE = `(slice.episode_index IS NULL OR (slice.episode_index <> @episodeIndex AND
  (slice.story_time < @storyTime OR slice.episode_index < @episodeIndex)))`;

type CheckpointRow = Omit<WorldCheckpoint, "state"> & { state: string };

/** A row whose state cannot be read counts as absent: an older checkpoint or a full fold takes its place. */
function checkpointRowToRecord(row: CheckpointRow): WorldCheckpoint | undefined {
  const state = recordOf(parseJson(row.state));
  // Whatever a JSON text holds is a JSON value.
  return state && { ...row, state: state as ReducedState };
}
