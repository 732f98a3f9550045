/*
 * Answers a tool call that asks which entries are tied to a given one, and writes each out as a
 * short block of text. The handler finds the project by the directory of the call, walks the
 * relations from the seed entry and formats what it meets. A directory without a registered
 * project ends in a reply without hits, and an error during the walk in a failed reply.
 */
import { cutText, type RelationHit, relationQuerySchema } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import { type RegisteredProjectNeeds, registeredProjectId } from "../../workspace/tool-calls/registered-project";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { BODY_CAP } from "./query-story";
import { createRelationSearch } from "./relation-walk";
import { failedSearch, noHits, refuseSearch } from "./search-replies";

const TOOL_ID = "query_relations";

export interface QueryRelationsNeeds extends RegisteredProjectNeeds {
  database: Pick<StoryDatabase, "getDb">;
}

export function queryRelationsTool(needs: QueryRelationsNeeds): [toolId: string, handler: ToolHandler] {
  const { database, projectRepository, log } = needs;
  const searchRelations = createRelationSearch(database);
  const handler = checkedHandler(
    relationQuerySchema,
    ({ seed_entry_id, relation_type: relationType, ...walk }, { projectDir }) => {
      const projectId = registeredProjectId(projectRepository, projectDir);
      if (projectId === undefined) return noHits(TOOL_ID, "当前项目未注册到数据库，无法检索关系图。");
      // Taken out only for the metadata; both stay in `walk`, which hands them to the search.
      const { depth, budget } = walk;
      try {
        const hits = searchRelations(projectId, seed_entry_id, { ...walk, relationType });
        return {
          title: `${TOOL_ID}: ${cutText(seed_entry_id, 32)} (${hits.length})`,
          output: formatRelationHits(hits),
          metadata: { count: hits.length, hits, seedEntryId: seed_entry_id, depth, budget },
        };
      } catch (error) {
        const subject = { projectId, seed_entry_id };
        return failedSearch(TOOL_ID, log, { output: "关系遍历失败", warning: "traversal failed", subject }, error);
      }
    },
    refuseSearch(TOOL_ID, "检索参数无效，请提供 seed_entry_id（起点条目 id）。", log),
  );
  return [TOOL_ID, handler];
}

/**
 * Finding nothing is a normal result here: the text says so, and the metadata carries a count of
 * 0.
 */
export function formatRelationHits(hits: readonly RelationHit[]): string {
  if (hits.length === 0) return "未找到结构关联条目。";
  // Each body is cut by itself, so one long entry cannot crowd out the others. The hits in the
  // metadata keep their bodies as found.
  return hits
    .map(
      ({ name, entryType, bodyText, relationType, depth }) =>
        `## ${name} (${entryType})\n${cutText(bodyText, BODY_CAP)}\n_关系: ${relationType} · hop=${depth}_`,
    )
    .join("\n\n");
}
