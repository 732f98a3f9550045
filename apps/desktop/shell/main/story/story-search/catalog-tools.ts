/*
 * Offers two tools on the story's entities: one pages through the catalog with filters, the other
 * shows a single entry in full. Both read rows from the database and join them with mention
 * statistics. The second prefers the text of the card in the project document and falls back to
 * the indexed text. Both are wrapped by `registeredProjectTool`, which supplies the project's id
 * and folder and is given the replies for an unregistered project and for a failure.
 */
import { type CatalogRow, catalogEntriesRequestSchema, getEntryRequestSchema } from "@tessary/shared-contracts";
import { dump } from "js-yaml";
import type { StoryDatabase } from "../../ground/database/connection";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { type RegisteredProjectNeeds, registeredProjectTool } from "../../workspace/tool-calls/registered-project";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import type { MentionStore } from "../mentions/mention-store";
import {
  buildAggregateMap,
  composeCatalogResult,
  createEntityCatalog,
  formatEntryDetail,
  renderCatalogRow,
} from "./entity-catalog";

export interface CatalogToolsNeeds extends RegisteredProjectNeeds {
  database: Pick<StoryDatabase, "getDb">;
  mentionStore: Pick<MentionStore, "getMentionAggregates">;
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
}

const unregistered = "当前项目未注册到数据库，无法查询。";

/** The tools that tell which entities the story has, where a search tells what a question is about. */
export function createCatalogTools(needs: CatalogToolsNeeds): [toolId: string, handler: ToolHandler][] {
  const { listCatalogEntries, getCatalogEntry } = createEntityCatalog(needs.database);
  const aggregatesOf = async (projectId: string) =>
    buildAggregateMap(await needs.mentionStore.getMentionAggregates(projectId));
  return [
    registeredProjectTool(needs, {
      toolId: "catalog_entries",
      parameters: catalogEntriesRequestSchema,
      unregistered,
      failure: { output: "目录查询失败", reason: "query_failed" },
      async work({ entry_type: entryType, status, visibility, offset = 0, limit }, { projectId }) {
        // `total` counts what matches the filters, not the rows of this page, so an offset past
        // the end gives no rows but a total above 0.
        const page = listCatalogEntries(projectId, { entryType, status, visibility }, { offset, limit });
        const { total } = page;
        // Without any entry nobody asks where they appear.
        const rows = total === 0 ? [] : composeCatalogResult(page.rows, await aggregatesOf(projectId));
        // Filters that were not given drop out. With none left this is an empty string, and the
        // heading then shows no brackets.
        const filters = [entryType, status, visibility].filter(Boolean).join(" / ");
        return {
          title: `catalog_entries (${total})`,
          output: pageText(rows, { total, offset, limit, filters }),
          metadata: { ok: true, total, count: rows.length, offset, limit, rows },
        };
      },
    }),
    registeredProjectTool(needs, {
      toolId: "get_entry",
      parameters: getEntryRequestSchema,
      unregistered,
      failure: { output: "条目查询失败", reason: "query_failed" },
      subject: ({ entry_id }) => ({ entryId: entry_id }),
      async work({ entry_id: entryId }, { projectId, projectDir }) {
        const title = `get_entry: ${entryId}`;
        const detail = getCatalogEntry(projectId, entryId);
        if (!detail) {
          const output = `条目 ${entryId} 不存在（或不在本项目知识库中）。可先用 catalog_entries 翻目录确认 id。`;
          // The title comes after the spread so that it replaces the one from `refusal` and names
          // the entry.
          return { ...refusal("get_entry", output, "entry_not_found", { entryId }), title };
        }
        // An entry that is mentioned nowhere has no aggregate and gets an empty object. The card's
        // text goes only into the output below, while `detail` in the metadata stays as the index
        // holds it.
        const mentionStats = (await aggregatesOf(projectId)).get(entryId) ?? {};
        return {
          title,
          output: formatEntryDetail(
            { ...detail, bodyText: (await readCardText(needs, projectDir, entryId)) ?? detail.bodyText },
            mentionStats,
          ),
          metadata: { ok: true, entryId, detail, mentionStats },
        };
      },
    }),
  ];
}

/** By field: the index holds the bare values, from which nobody can tell a wish from a fear. */
async function readCardText(
  { projectDocuments, log }: CatalogToolsNeeds,
  projectDir: string,
  entryId: string,
): Promise<string | undefined> {
  // The card text only improves on what the index has, so a failure here is logged and answered
  // with undefined instead of failing the whole tool.
  try {
    // Awaited first, because `loadProject` is then called synchronously.
    await projectDocuments.readAhead(projectDir);
    const card = projectDocuments.loadProject(projectDir)?.asset_cards?.find(({ id }) => id === entryId);
    if (!card) return undefined;
    // Takes the named fields out of the text. Whatever else the card holds is told under its own
    // key, including fields this code does not know.
    const { id, name, type, status, sourceRefs, ...told } = card;
    // Long texts are not folded, and nested values are written inline, so that lists and objects
    // stay beside their field. Values that YAML cannot express are left out, where `dump` would
    // otherwise throw.
    return dump(told, { lineWidth: -1, flowLevel: 1, skipInvalid: true }).trimEnd();
  } catch (err) {
    log.warn({ projectDir, entryId, err }, "get_entry: the card is told as the index holds it");
    return undefined;
  }
}

interface CatalogPlace {
  total: number;
  offset: number;
  limit: number;
  /** As the heading names them. */
  filters: string;
}

function pageText(rows: readonly CatalogRow[], { total, offset, limit, filters }: CatalogPlace): string {
  // Has to be asked before the check for an empty page: without any match there are no rows
  // either, and advice to lower the offset would not help.
  if (total === 0) {
    return "没有匹配的条目。可放宽过滤条件（entry_type/status），或先确认项目已建立设定卡/设定文档。";
  }
  if (rows.length === 0) {
    // With 30 matches and an offset of 40, this names 30 as the last place and 29 as the highest
    // usable offset, since offsets count from 0 and places from 1.
    return `offset=${offset} 已超出范围——过滤后共 ${total} 条（末条在第 ${total} 页位）。请回退 offset（≤ ${total - 1}）重查。`;
  }
  // With offset 20, limit 10 and 45 matches, a full page shows entries 21 to 30, and as 45 is more
  // than 30 the next page starts at offset 30. When `last` reaches the total, the end is announced
  // instead.
  const last = offset + rows.length;
  const further = total > last ? `——还有更多，翻下一页传 offset=${offset + limit}。` : "（已到末页）。";
  return [
    `## 实体目录${filters && `（${filters}）`}`,
    ...rows.map(renderCatalogRow),
    `_共 ${total} 条，本页第 ${offset + 1}-${last} 条${further}_`,
    "_看某条的完整内容用 get_entry（传 entry_id）。_",
  ].join("\n");
}
