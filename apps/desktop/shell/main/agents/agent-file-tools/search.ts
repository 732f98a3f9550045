import { z } from "zod";
import { searchProjectFilesWithStats } from "../../workspace/project-files/file-search";
import { checkedHandler, countParameter } from "../../workspace/tool-calls/checked-handler";
import type { FileToolReply } from "./tool-call";

/** The search itself says what is wrong with a query. */
const parameters = z.object({
  query: z.unknown(),
  glob: z.string().optional().catch(undefined),
  maxResults: countParameter,
});

export const searchHandler = checkedHandler(parameters, async (given, { projectDir }): Promise<FileToolReply> => {
  const { query, glob, maxResults } = given;
  const { results, skipped } = await searchProjectFilesWithStats(projectDir, query, maxResults || undefined, glob);
  return {
    title: `search: ${query}`,
    output: results.map(({ path, line, text }) => `${path}:${line}: ${text}`).join("\n") || "未找到匹配的内容。",
    metadata: { count: results.length, skipped },
  };
});
