/*
 * Rewrites one project's rows in tessary_foreshadow from the promises and beats of its document.
 * Standings and the first planting and payoff scenes are worked out first; one transaction then
 * deletes the old rows and inserts the new ones. If an insert fails, the deletion is undone with
 * it and the former rows stay.
 */
import { type ProjectDocument, type PromiseBeat, promisesNow } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { storedIdsIn } from "../../ground/database/stored-ids";

/** Stores what the story owes its reader, one row a promise, so that a search can list it. Answers how many there are. */
export function createPromiseMirror(database: Pick<StoryDatabase, "transaction">) {
  return (document: ProjectDocument, projectId: string): number => {
    // A document without a registry counts as one with no promises: the project's rows are deleted
    // and the answer is 0.
    const { promises = [], beats = [] } = document.promise_registry ?? {};
    const standings = promisesNow({ promises, beats }, document);
    const plantings = firstScenes(beats, "plant");
    const payoffs = firstScenes(beats, "payoff");
    database.transaction((db) => {
      // The insert below replaces nothing, so the old rows must go first.
      db.prepare("DELETE FROM tessary_foreshadow WHERE project_id = ?").run(projectId);
      const insert = db.prepare(`
        INSERT INTO tessary_foreshadow (foreshadow_id, project_id, title, summary, status, category, importance, entry_id,
          plant_ref, resolve_ref, deadline_episode_id)
        VALUES (@id, @projectId, @title, @summary, @status, @category, @importance, @entryId,
          @plantRef, @resolveRef, @deadline)`);
      const rowIdOf = storedIdsIn(db, "tessary_foreshadow", projectId);
      for (const { promise, status } of standings) {
        const { title, summary, category, importance, related_asset_ids, deadlineEpisodeId } = promise;
        insert.run({
          id: rowIdOf(promise.id),
          projectId,
          title,
          summary,
          status,
          category,
          importance,
          entryId: related_asset_ids[0],
          plantRef: plantings.get(promise.id),
          resolveRef: payoffs.get(promise.id),
          deadline: deadlineEpisodeId,
        });
      }
    });
    return promises.length;
  };
}

/** Where each promise has its first beat of the kind, in the order of the registry. */
function firstScenes(beats: readonly PromiseBeat[], kind: PromiseBeat["kind"]): ReadonlyMap<string, string> {
  const scenes = new Map<string, string>();
  for (const { promiseId, sceneRef, kind: beatKind } of beats) {
    // The first match holds. For p1 with the beats advance b1, plant b2 and plant b3, asking for
    // "plant" gives the scene of b2.
    if (beatKind === kind && !scenes.has(promiseId)) scenes.set(promiseId, sceneRef);
  }
  return scenes;
}
