/*
 * Finds the entries related to a seed entry. The relations of one project that pass the filters
 * become a two-way neighbour map, which is walked breadth first, and only then are the entries
 * read. The walk works on ids alone in memory, so the budget cuts ids before an entry is loaded.
 * The hits keep the order of the walk, which the entry query doesn't promise.
 */
import type { RelationHit, RelationQuery } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { plainId, storedIdsIn } from "../../ground/database/stored-ids";
import { allOf } from "../world-state/world-rows";

export interface RelationWalk extends Pick<RelationQuery, "depth" | "budget" | "visibility"> {
  /** Only such relations are walked. */
  relationType?: string;
}

interface Edge {
  source: string;
  target: string;
  relationType: string;
}

type Step = Pick<RelationHit, "relationType" | "depth" | "viaPath">;

/** The entries that a chain of relations leads to, whichever way they point; the nearest first. */
export function createRelationSearch(database: Pick<StoryDatabase, "getDb">) {
  // A filter that is absent hands allOf a falsy value in place of a condition. The order by
  // relation_id decides which of several equally near entries comes first.
  const listEdges = (projectId: string, { relationType, visibility }: RelationWalk): Edge[] =>
    database
      .getDb()
      .prepare<[Record<string, unknown>], Edge>(
        `SELECT src_entry_id AS source, tgt_entry_id AS target, relation_type AS relationType FROM tessary_relation
         WHERE ${allOf(
           "project_id = @projectId",
           relationType && "relation_type = @relationType",
           visibility && "visibility = @visibility",
         )} ORDER BY relation_id`,
      )
      .all({ projectId, relationType, visibility });

  // The ids go in as one JSON array, so the statement has two parameters however many entries are
  // asked for.
  const readEntries = (projectId: string, ids: readonly string[]) => {
    const db = database.getDb();
    // Relations name entries as the project knows them.
    const storedIds = ids.map(storedIdsIn(db, "tessary_entry", projectId));
    const entries = db
      .prepare<[string, string], Omit<RelationHit, keyof Step>>(
        `SELECT ${plainId("entry_id")} AS entryId, project_id AS projectId, entry_type AS entryType, name,
           body_text AS bodyText
         FROM tessary_entry WHERE project_id = ? AND entry_id IN (SELECT value FROM json_each(?))`,
      )
      .all(projectId, JSON.stringify(storedIds));
    // Keyed by the plain id, as the steps carry the ids that the relations use.
    return new Map(entries.map((entry) => [entry.entryId, entry]));
  };

  return function searchRelations(projectId: string, seedEntryId: string, walk: RelationWalk): RelationHit[] {
    // The seed holds the first place in the map, so the slice starts at 1: a budget of 3 takes
    // places 1 to 3.
    const reached = walkFrom(seedEntryId, neighboursIn(listEdges(projectId, walk)), walk.depth);
    // An entry that is gone has used its place in the budget.
    const steps = [...reached].slice(1, walk.budget + 1);
    const entries = readEntries(
      projectId,
      steps.map(([id]) => id),
    );
    // An id without an entry yields an empty list and drops out, but it can still stand in the
    // viaPath of a later hit.
    return steps.flatMap(([id, step]) => {
      const entry = entries.get(id);
      return entry ? { ...entry, ...step } : [];
    });
  };
}

type Neighbours = ReadonlyMap<string, readonly { id: string; relationType: string }[]>;

function neighboursIn(edges: readonly Edge[]): Neighbours {
  const neighbours = new Map<string, { id: string; relationType: string }[]>();
  const add = (from: string, id: string, relationType: string) => {
    const known = neighbours.get(from);
    if (known) known.push({ id, relationType });
    else neighbours.set(from, [{ id, relationType }]);
  };
  // Each relation is entered under both of its ends, so the walk needn't know which way it points.
  for (const { source, target, relationType } of edges) {
    add(source, target, relationType);
    add(target, source, relationType);
  }
  return neighbours;
}

/** In the order in which they are reached, with the seed before them. */
function walkFrom(seed: string, neighbours: Neighbours, depth: number): Map<string, Step> {
  // Queue and record of visits in one. A Map iterates in insertion order, so what lies at depth 1
  // comes up before anything at depth 2.
  const reached = new Map<string, Step>([[seed, { relationType: "", depth: 0, viaPath: [seed] }]]);
  // What is added while the loop runs comes up in it as well.
  for (const [from, { depth: steps, viaPath }] of reached) {
    // Depths never fall along the queue, so the first entry at the limit ends the walk. The test
    // is for equality: depth has to be a whole number, and 0 stops at the seed.
    if (steps === depth) break;
    for (const { id, relationType } of neighbours.get(from) ?? []) {
      // The first arrival wins and is a shortest path, and cycles end here. With a-b, b-c and c-a,
      // the seed a reaches c directly at depth 1, not through b at 2.
      if (!reached.has(id)) reached.set(id, { relationType, depth: steps + 1, viaPath: [...viaPath, id] });
    }
  }
  return reached;
}
