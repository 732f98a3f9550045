/*
 * Checks a search query on the calling thread, then runs the search as a job on the text threads
 * under a time limit. A bad query thus fails with its own message before a job starts.
 */
import { TextLimitError } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { type FileSearch, type ProjectSearch, searchFilesJob } from "./search-files-job";

const MAX_QUERY_LENGTH = 1000;
export const DEFAULT_MAX_RESULTS = 50;
const TIME_LIMIT_MS = 10_000;

export interface FileSearchRequest extends Pick<FileSearch, "typedTexts"> {
  projectDir: string;
  /** A regular expression, in any letter case. */
  query: unknown;
  maxResults?: number;
  /** "*" and the end of the file names to look at, such as "*.md". */
  glob?: string;
}

/** The lines of a project's files that match. */
export async function searchProjectFiles(textThreads: TextThreads, request: FileSearchRequest): Promise<ProjectSearch> {
  const { projectDir, query, maxResults = DEFAULT_MAX_RESULTS, glob = "", typedTexts } = request;
  assertQuery(query);
  // The job compares name ends, so "*.md" is passed on as ".md".
  const search = { projectDir, query, nameEnd: glob.replace("*", ""), maxResults, typedTexts };
  try {
    return await textThreads.run(searchFilesJob, search, TIME_LIMIT_MS);
  } catch (error) {
    // Only running out of time gets new wording; other errors pass through as they are.
    throw error instanceof TextLimitError ? new Error("search: timed out") : error;
  }
}

function assertQuery(query: unknown): asserts query is string {
  if (typeof query !== "string" || query === "") throw new Error("search: query must be a non-empty string");
  if (query.length > MAX_QUERY_LENGTH) throw new Error(`search: query too long (max ${MAX_QUERY_LENGTH} chars)`);
  try {
    // Compiled just to find syntax errors early, with the result dropped. A pattern can be valid
    // and still run very long, hence the time limit.
    new RegExp(query, "i");
  } catch (error) {
    throw new Error(`search: invalid regular expression: ${(error as Error).message}`);
  }
}
