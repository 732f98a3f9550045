/*
 * Brings the subjects of each project that are stored under several ids together under one.
 * `mergeSubjects` loads them with their patch counts, has the merges planned and carries them out
 * in one transaction: first the subject rows with their patches and checkpoints, then the ids
 * mentioned inside patch values, checkpoint states and chapter summaries. The counts are filled
 * along the way. `migrateWorldSubjectIds` adds them up over the projects and reports those where
 * something changed or failed.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { withoutNulls } from "../../ground/database/without-nulls";
import type { Logger } from "../../ground/logging/process-logger";
import { type CountedSubject, planSubjectMerges, type SubjectMerge } from "./plan-subject-merges";
import { rewriteChapterSummaries, rewriteCheckpointStates, rewritePatchValues } from "./rewrite-subject-ids";
import type { CardFinder } from "./tie-to-cards";
import { SUBJECT_COLS } from "./world-rows";

/**
 * Must be copied before counting, as both functions do; counts added to this object itself would
 * carry over into the next project.
 */
const NOTHING_DONE = {
  projectsScanned: 0,
  subjectsRenamed: 0,
  subjectsMerged: 0,
  patchesRewritten: 0,
  patchValuesRewritten: 0,
  checkpointsRenamed: 0,
  checkpointsDropped: 0,
  summariesRewritten: 0,
};
export type SubjectMigrationCounts = typeof NOTHING_DONE;

/**
 * Earlier versions stored one character under several forms of the name, its patches scattered among them. Brings every
 * subject under one id and leaves data that is in order alone. A project that fails stays as it was until next time.
 */
export function migrateWorldSubjectIds(db: Database, log: Logger): SubjectMigrationCounts {
  const projectIds = db.prepare<[], string>("SELECT DISTINCT project_id FROM tessary_world_subject").pluck().all();
  const total = { ...NOTHING_DONE, projectsScanned: projectIds.length };
  for (const projectId of projectIds) {
    try {
      const { counts } = mergeSubjects(db, projectId, log);
      // `projectsScanned` stays 0 in the counts of a single project, so it does not make an idle
      // project look changed and adds nothing to the total.
      if (Object.values(counts).every((count) => count === 0)) continue;
      for (const [name, count] of Object.entries(counts)) total[name as keyof typeof total] += count;
      log.info(
        { projectId, ...counts },
        "tessary_world_subject id migration: subjects canonicalized/merged (dogfood R2 #91)",
      );
    } catch (error) {
      log.warn(
        { err: errorMessage(error), projectId },
        "tessary_world_subject id migration failed for project (skipped, retried next startup)",
      );
    }
  }
  return total;
}

/** Answers what it did, and to whom. */
export function mergeSubjects(
  db: Database,
  projectId: string,
  log: Pick<Logger, "warn">,
  findCard?: CardFinder,
): { counts: SubjectMigrationCounts; subjectIds: string[] } {
  const counts = { ...NOTHING_DONE };
  const merges = planSubjectMerges(projectId, loadSubjects(db, projectId), log, findCard);
  // Holds the new and the former ids. An id occurs twice when a member had the final one already.
  const subjectIds = merges.flatMap(({ members, result }) => [result.id, ...members.map(({ id }) => id)]);
  if (merges.length === 0) return { counts, subjectIds };
  // Rows and references change together. If only the rows were written, values would still name
  // the former ids, and the next run would find no merge left from which to correct them.
  db.transaction(() => {
    for (const merge of merges) applyMerge(db, projectId, merge, counts);
    // Gathered over all merges, since a patch of one subject can refer to a subject from another
    // merge.
    const newIds = new Map(merges.flatMap(({ members, result }) => members.map(({ id }) => [id, result.id])));
    counts.patchValuesRewritten = rewritePatchValues(db, projectId, newIds);
    rewriteCheckpointStates(db, projectId, newIds);
    counts.summariesRewritten = rewriteChapterSummaries(db, projectId, newIds);
  })();
  return { counts, subjectIds };
}

/**
 * The plan recognises a missing name by `undefined`, while SQLite gives null. The patch count
 * decides which id is preferred, and the order by id keeps the plan the same from run to run.
 */
function loadSubjects(db: Database, projectId: string): CountedSubject[] {
  return db
    .prepare<[string], CountedSubject>(
      `SELECT ${SUBJECT_COLS}, (SELECT COUNT(*) FROM tessary_world_patch AS patch
         WHERE patch.project_id = subject.project_id AND patch.subject_id = subject.id) AS patchCount
       FROM tessary_world_subject AS subject WHERE project_id = ? ORDER BY id`,
    )
    .all(projectId)
    .map(withoutNulls);
}

function applyMerge(db: Database, projectId: string, merge: SubjectMerge, counts: SubjectMigrationCounts): void {
  const { members, survivor, result } = merge;
  const others = members.filter((member) => member !== survivor);
  const remove = db.prepare("DELETE FROM tessary_world_subject WHERE project_id = ? AND id = ?");
  for (const { id } of others) remove.run(projectId, id);
  counts.subjectsMerged += others.length;

  // An undefined field is bound as NULL: without a `type` in the result, COALESCE keeps the one in
  // the row.
  db.prepare(
    `UPDATE tessary_world_subject SET id = @id, name = @name, source_card_id = @sourceCardId,
       first_seen_story_time = @firstSeenStoryTime, type = COALESCE(@type, type)
     WHERE project_id = @projectId AND id = @formerId`,
  ).run({ ...result, projectId, formerId: survivor.id });
  if (survivor.id !== result.id) counts.subjectsRenamed++;

  const rowsOfMember = "WHERE project_id = @projectId AND subject_id = @formerId";
  const movePatches = db.prepare(`UPDATE tessary_world_patch SET subject_id = @id ${rowsOfMember}`);
  const moveCheckpoints = db.prepare(`UPDATE tessary_world_checkpoint SET subject_id = @id ${rowsOfMember}`);
  const dropCheckpoints = db.prepare(`DELETE FROM tessary_world_checkpoint ${rowsOfMember}`);
  for (const { id: formerId } of members) {
    const ids = { projectId, formerId, id: result.id };
    // An update to the same id would count patches that did not change.
    if (formerId !== result.id) counts.patchesRewritten += movePatches.run(ids).changes;
    // None of them holds the patches of the others.
    if (others.length > 0) counts.checkpointsDropped += dropCheckpoints.run(ids).changes;
    else counts.checkpointsRenamed += moveCheckpoints.run(ids).changes;
  }
}
