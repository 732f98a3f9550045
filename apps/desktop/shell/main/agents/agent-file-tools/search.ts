import { searchProjectFilesWithStats } from "../../workspace/project-files/file-search";
import { countParameter, type FileToolCall, type FileToolReply } from "./tool-call";

export async function searchHandler(call: FileToolCall): Promise<FileToolReply> {
  const { query, glob } = call.params;
  const { results, skipped } = await searchProjectFilesWithStats(
    call.projectDir,
    query,
    countParameter(call, "maxResults") || undefined,
    typeof glob === "string" ? glob : undefined,
  );
  return {
    title: `search: ${query}`,
    output: results.map(({ path, line, text }) => `${path}:${line}: ${text}`).join("\n") || "未找到匹配的内容。",
    metadata: { count: results.length, skipped },
  };
}
