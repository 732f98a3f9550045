/*
 * Replaces a project's relations that come from its graph. Edges join nodes, while the stored rows
 * join cards, so both ends are translated through a map before writing. Deleting and writing share
 * one transaction, and edges left out are reported once it is over.
 */
import type { RelationshipGraph } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { storedIdsIn } from "../../ground/database/stored-ids";
import type { Logger } from "../../ground/logging/process-logger";

export interface RelationGraphNeeds {
  database: Pick<StoryDatabase, "transaction">;
  log: Logger;
}

/** Stores the bonds between cards, so that a search can walk from one card to the next. Answers how many there are. */
export function createRelationGraphIndex({ database, log }: RelationGraphNeeds) {
  return (graph: RelationshipGraph | undefined, projectId: string): number => {
    const { nodes = [], edges = [] } = graph ?? {};
    const cardOfNode = new Map(nodes.map(({ id, assetCardId }) => [id, assetCardId]));
    const written = database.transaction((db) => {
      // Rows of another source are not the graph's and stay.
      db.prepare("DELETE FROM tessary_relation WHERE project_id = ? AND source = 'graph'").run(projectId);
      // Of two edges with one id, the later one holds.
      const write = db.prepare(`
        INSERT OR REPLACE INTO tessary_relation (relation_id, project_id, src_entry_id, tgt_entry_id, relation_type,
          polarity, visibility, strength, source_refs, source)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'graph')`);
      const relationIdOf = storedIdsIn(db, "tessary_relation", projectId);
      let count = 0;
      for (const { id, from, to, relationType, polarity, visibility, strength, sourceRefs } of edges) {
        const ends = [cardOfNode.get(from), cardOfNode.get(to)];
        // An end is missing when its node is not in the graph or has no card. Such an edge is
        // skipped, and the others are still written.
        if (!ends.every(Boolean)) continue;
        const tie = [relationType, polarity, visibility, strength, JSON.stringify(sourceRefs)];
        write.run(relationIdOf(id), projectId, ...ends, ...tie);
        // Counts writes, not rows: an edge that replaces one of the same id counts too, and so is
        // not reported as skipped.
        count++;
      }
      return count;
    });
    if (written < edges.length) {
      log.warn(
        { projectId, total: edges.length, written, skipped: edges.length - written },
        "relation indexer: skipped edges with unresolved node→assetCardId (orphan nodes missing assetCardId)",
      );
    }
    return written;
  };
}
