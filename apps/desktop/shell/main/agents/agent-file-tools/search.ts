import { z } from "zod";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { searchProjectFiles } from "../../workspace/project-files/file-search";
import { checkedHandler, countParameter } from "../../workspace/tool-calls/checked-handler";
import type { FileToolReply } from "./tool-call";

/** The search itself says what is wrong with a query. */
const parameters = z.object({
  query: z.unknown(),
  glob: z.string().optional().catch(undefined),
  maxResults: countParameter,
});

export const createSearchHandler = (textThreads: TextThreads) =>
  checkedHandler(parameters, async ({ query, glob, maxResults }, { projectDir }): Promise<FileToolReply> => {
    const request = { projectDir, query, glob, maxResults: maxResults || undefined };
    const { results, skipped } = await searchProjectFiles(textThreads, request);
    return {
      title: `search: ${query}`,
      output: results.map(({ path, line, text }) => `${path}:${line}: ${text}`).join("\n") || "未找到匹配的内容。",
      metadata: { count: results.length, skipped },
    };
  });
