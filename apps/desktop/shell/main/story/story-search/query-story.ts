import {
  chapterLabel,
  cutText,
  type EntryHit,
  type TessaryStoryQuery,
  tessaryStoryQuerySchema,
} from "@tessary/shared-contracts";
import { plainId } from "../../ground/database/stored-ids";
import { ENTRY_VECTORS } from "../../ground/database/tables/story-entries";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import { type RegisteredProjectNeeds, registeredProjectId } from "../../workspace/tool-calls/registered-project";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { OPEN_PROMISES } from "../story-index/chapter-summary-entries";
import { createHybridSearch, type HybridSearchNeeds, type SearchableIndex } from "./hybrid-search";
import { failedSearch, noHits, refuseSearch } from "./search-replies";
import { CHAPTER_NUMBER } from "./search-terms";

const TOOL_ID = "query_story";

/** In UTF-16 units, of each hit. */
export const BODY_CAP = 500;

const STORY_ENTRIES: SearchableIndex = {
  label: "tessary retrieval",
  taskTypes: { embed: "kb-query-embed", rerank: "kb-rerank" },
  entries: "tessary_entry",
  id: "entry_id",
  fullText: "entry_fts",
  vectors: ENTRY_VECTORS.name,
  // The index text of a passage begins with its chapter's synopsis and holds the passage.
  text: "ifnull(c.index_text, c.body_text)",
  hit: `${plainId("c.entry_id", "c.project_id")} AS entryId, c.project_id AS projectId, c.entry_type AS entryType,
    c.source_kind AS sourceKind, c.name, c.body_text AS bodyText, c.visibility, c.summary_text AS summaryText,
    c.chapter_id AS chapterId, c.chapter_index AS chapterIndex, c.char_start AS charStart, c.char_end AS charEnd,
    c.para_start AS paraStart, c.para_end AS paraEnd`,
};

const IS_SUMMARY = "(c.source_kind = 'chapter_summary')";

/**
 * A promise stands in the summary of every chapter between its planting and its payoff. Whoever looks for it wants the
 * chapters that tell of it.
 */
const WITHOUT_OPEN_PROMISES: SearchableIndex = {
  ...STORY_ENTRIES,
  text: `iif(${IS_SUMMARY}, substr(c.body_text, 1, instr(c.body_text || '${OPEN_PROMISES}', '${OPEN_PROMISES}') - 1),
    ${STORY_ENTRIES.text})`,
  isSummary: IS_SUMMARY,
};

export interface QueryStoryNeeds extends HybridSearchNeeds, RegisteredProjectNeeds {}

export type StorySearchOptions = Partial<Pick<TessaryStoryQuery, "k" | "status" | "visibility">> & {
  entryType?: string;
};

/** Finds what a project's index holds on a question: cards, settings, passages, summaries and materials. */
export function createStorySearch(needs: HybridSearchNeeds) {
  const search = createHybridSearch(needs);
  return async function searchTessary(
    projectId: string,
    query: string,
    { k = 10, entryType, status, visibility }: StorySearchOptions = {},
  ): Promise<EntryHit[]> {
    const wanted = {
      query,
      k,
      vectorsEach: 2,
      filter: { project_id: projectId, entry_type: entryType, status, visibility },
      logFields: { projectId, entryType, status, visibility },
    };
    const hits = await search<EntryHit>(WITHOUT_OPEN_PROMISES, wanted);
    return hits.length > 0 ? hits : search(STORY_ENTRIES, wanted);
  };
}

export function queryStoryTool(needs: QueryStoryNeeds): [toolId: string, handler: ToolHandler] {
  const { projectRepository, log } = needs;
  const searchTessary = createStorySearch(needs);
  const handler = checkedHandler(
    tessaryStoryQuerySchema,
    async ({ query, entry_type: entryType, ...options }, { projectDir }) => {
      const projectId = registeredProjectId(projectRepository, projectDir);
      if (projectId === undefined) return noHits(TOOL_ID, "当前项目未注册到数据库，无法检索知识库。");
      if (query.trim() === "") return noHits(TOOL_ID, "请提供检索查询。");
      try {
        const hits = await searchTessary(projectId, query, { ...options, entryType });
        return {
          title: `${TOOL_ID}: ${cutText(query, 40)}`,
          output: formatHitsForLlm(query, hits) + chapterNote(query),
          metadata: { count: hits.length, hits },
        };
      } catch (error) {
        const failure = { output: "检索失败", warning: "retrieval failed", subject: { projectId, query } };
        return failedSearch(TOOL_ID, log, failure, error);
      }
    },
    refuseSearch(TOOL_ID, "检索参数无效，请提供查询文本。", log),
  );
  return [TOOL_ID, handler];
}

export function formatHitsForLlm(query: string, hits: readonly EntryHit[]): string {
  if (hits.length === 0) return `未找到与 "${query}" 相关的条目。`;
  return hits
    .map((hit) => [renderHitHeader(hit), cutText(hit.bodyText, BODY_CAP), relevanceLine(hit)].join("\n"))
    .join("\n\n");
}

/** A search does not keep to one chapter. */
function chapterNote(query: string): string {
  const [chapter] = query.match(CHAPTER_NUMBER) ?? [];
  return chapter ? `\n\n（检索不按章收窄。读${chapter}的原文用 chapter_read，chapterId 就写「${chapter}」。）` : "";
}

/** With the id that other tools ask for. Chapters go by the number in their name, by which others find them. */
export function renderHitHeader(hit: EntryHit): string {
  const { entryId, name, entryType, sourceKind, chapterId, paraStart, paraEnd } = hit;
  if (sourceKind !== "chapter" || !chapterId || paraStart === undefined || paraEnd === undefined) {
    return `## ${name} (${entryType}) id=${entryId}`;
  }
  const chapter = chapterLabel(chapterId);
  // An entry may be older than the last change of the outline.
  return `## ${name.replace(/^第\d+章(?=·段)/, chapter)}（出处：${chapter} 第${paraStart + 1}-${paraEnd}段）`;
}

function relevanceLine({ score, vecDistance }: EntryHit): string {
  const distance = vecDistance === undefined ? "" : ` vec=${vecDistance.toFixed(3)}`;
  return `_相关性: ${score.toFixed(4)}${distance}_`;
}
