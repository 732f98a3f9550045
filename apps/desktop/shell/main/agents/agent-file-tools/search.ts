/*
 * Searches a project's files, with the texts not yet saved handed to the search, and prints each
 * hit as path, line and text. When there are more hits than may be listed, a closing line says so
 * and suggests how to narrow the search.
 */
import { z } from "zod";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { DEFAULT_MAX_RESULTS, searchProjectFiles } from "../../workspace/project-files/file-search";
import type { UnsavedTexts } from "../../workspace/project-files/unsaved-texts";
import { checkedHandler, countParameter } from "../../workspace/tool-calls/checked-handler";
import type { FileToolReply } from "./tool-call";

/** The search itself says what is wrong with a query. */
const parameters = z.object({
  query: z.unknown(),
  glob: z.string().optional().catch(undefined),
  maxResults: countParameter,
});

export const createSearchHandler = (textThreads: TextThreads, { typedTexts }: Pick<UnsavedTexts, "typedTexts">) =>
  checkedHandler(parameters, async ({ query, glob, maxResults }, { projectDir }): Promise<FileToolReply> => {
    const most = maxResults || DEFAULT_MAX_RESULTS;
    const search = { projectDir, query, glob, typedTexts: typedTexts(projectDir) };
    // One hit beyond the limit is requested just to learn whether more exist: for 20, a 21st
    // result brings the closing line but is neither shown nor counted.
    const found = await searchProjectFiles(textThreads, { ...search, maxResults: most + 1 });
    const results = found.results.slice(0, most);
    const lines = results.map(({ path, line, text }) => `${path}:${line}: ${text}`);
    if (found.results.length > most) lines.push(MORE_THAN_LISTED);
    return {
      title: `search: ${query}`,
      output: lines.join("\n") || "未找到匹配的内容。",
      metadata: { count: results.length, skipped: found.skipped },
    };
  });

const MORE_THAN_LISTED =
  "（后面还有，没有列完。把词写得更具体，用 glob 只看几个文件，或调大 maxResults；按意思找，用 query_story。）";
