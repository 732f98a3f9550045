/*
 * Answers a tool call with the craft entries that fit a query or tags, written out as text. The
 * handler searches first, because the places of passages and the contents of cards are then looked
 * up by the craft ids of the hits, and the formatter receives all three together. The search
 * itself can also be used alone through `createCraftSearch`, without the library's readers.
 */
import { type CraftHit, cutText, type TessaryCraftQuery, tessaryCraftQuerySchema } from "@tessary/shared-contracts";
import { CRAFT_VECTORS } from "../../ground/database/tables/craft-entries";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { formatCraftHitsForLlm, hashTags } from "./craft-blocks";
import { type CraftReaders, collectCardRenderContext, collectMaterialSpanNotes } from "./craft-sources";
import { createHybridSearch, type HybridSearchNeeds, type SearchableIndex } from "./hybrid-search";
import { failedSearch, noHits, refuseSearch } from "./search-replies";

const TOOL_ID = "query_craft";

/** Vectors know no tags: of the nearest ones, those without the tag are dropped afterwards. */
const TAG_VEC_WINDOW_MULTIPLIER = 4;

/**
 * These strings become part of the SQL text, where `c` must be the alias of the entries table. The
 * column aliases in `hit` have to match the fields of `CraftHit`, since rows are passed on without
 * being mapped.
 */
const CRAFT_ENTRIES: SearchableIndex = {
  label: "craft retrieval",
  taskTypes: { embed: "craft-query-embed", rerank: "craft-rerank" },
  entries: "tessary_craft_entry",
  id: "craft_id",
  fullText: "tessary_craft_fts",
  vectors: CRAFT_VECTORS.name,
  text: "c.body_text",
  hit: `c.craft_id AS craftId, c.craft_type AS craftType, c.source_kind AS sourceKind, c.name, c.body_text AS bodyText,
    c.summary_text AS summaryText`,
};

export interface QueryCraftNeeds extends HybridSearchNeeds {
  /** Without them a card is shown as it stands in the index. */
  craftReaders?: CraftReaders;
}

/** Finds what all projects share: documents on writing, cards of single techniques, passages of global materials. */
export function createCraftSearch(needs: HybridSearchNeeds) {
  const search = createHybridSearch(needs);
  return async function searchCraft(
    query: string,
    { k = 10, craftType, tags: given = [] }: { k?: number; craftType?: string; tags?: readonly string[] } = {},
  ): Promise<CraftHit[]> {
    // Trimming comes before the `#` is cut, or a leading space would shield it. Empty tags are
    // dropped last: " #pace", "pace" and "#" leave just "pace".
    const tags = [...new Set(given.map((tag) => tag.trim().replace(/^#/, "")).filter(Boolean))];
    // With k = 10 the window is 20 candidates, so 40 vectors are looked at without tags and 160
    // with them. `craft_type` needs no such margin, as the vector table filters by it itself.
    const hits: CraftHit[] = await search(CRAFT_ENTRIES, {
      query,
      k,
      vectorsEach: tags.length > 0 ? 2 * TAG_VEC_WINDOW_MULTIPLIER : 2,
      filter: { craft_type: craftType },
      tags,
      logFields: { craftType },
    });
    // Only reported: the search is not repeated with a wider window, and the caller gets the
    // shorter list.
    if (tags.length > 0 && hits.length < k) {
      needs.log.info(
        { tags, expected: k, got: hits.length },
        "craft retrieval: tags filter left fewer than k hits (F-08 vec-window boundary - refine tags or widen query)",
      );
    }
    return hits;
  };
}

export function queryCraftTool(needs: QueryCraftNeeds): [toolId: string, handler: ToolHandler] {
  const { craftReaders, log } = needs;
  const searchCraft = createCraftSearch(needs);
  const handler = checkedHandler(
    tessaryCraftQuerySchema,
    async ({ query, craft_type: craftType, tags = [], k }: TessaryCraftQuery) => {
      // Tags alone are enough. With no words and no vector to rank by, the statement picks the
      // entries changed last that carry one of them.
      const hasQuery = query.trim() !== "";
      if (!hasQuery && tags.length === 0) return noHits(TOOL_ID, "请提供检索查询。");
      try {
        const hits = await searchCraft(query, { craftType, tags, k });
        // Neither lookup throws when the library cannot be read; it logs a warning and gives
        // undefined, so the hits are still shown.
        const spans = collectMaterialSpanNotes(hits, craftReaders, log);
        const cards = collectCardRenderContext(hits, craftReaders, log);
        return {
          title: `${TOOL_ID}: ${cutText(hasQuery ? query : hashTags(tags), 40)}`,
          output: formatCraftHitsForLlm(query, hits, tags, { spans, cards }),
          metadata: { count: hits.length, hits },
        };
      } catch (error) {
        const failure = { output: "检索失败", warning: "retrieval failed", subject: { query, tags } };
        return failedSearch(TOOL_ID, log, failure, error);
      }
    },
    refuseSearch(TOOL_ID, "检索参数无效，请提供查询文本。", log),
  );
  return [TOOL_ID, handler];
}
