import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";

/**
 * Required wherever it is used, in read_file and write_file. list_files has a separate optional
 * dirPath, because there leaving it out means the project root.
 */
const filePath = z.string().describe("Relative path from project root");

/** Plain access to the files of the project, and to the notes that agents keep about the story. */
export const fileTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "read_file",
    class: "read",
    description: "Read the contents of a file within the project directory.",
    parameters: z.object({
      filePath,
      offset: z.int().min(0).describe("Line offset (0-indexed)").optional(),
      limit: z.int().min(1).describe("Max lines to read").optional(),
    }),
  }),
  remoteToolProxy({
    id: "write_file",
    class: "write",
    description: "Write content to a file within the project directory. Creates directories as needed.",
    parameters: z.object({ filePath, content: z.string().describe("File content to write") }),
  }),
  remoteToolProxy({
    id: "list_files",
    class: "read",
    description: "List files and directories in the project.",
    parameters: z.object({
      dirPath: z.string().describe("Relative directory path (default: project root)").optional(),
      recursive: z.boolean().describe("Whether to list recursively").optional(),
    }),
  }),
  remoteToolProxy({
    id: "search",
    class: "read",
    description: "Search for text content across project files.",
    parameters: z.object({
      query: z.string().describe("Search query (regex supported)"),
      glob: z.string().describe('File pattern filter (e.g. "*.md")').optional(),
      maxResults: z.int().min(1).describe("Max results (default 50)").optional(),
    }),
  }),
  remoteToolProxy({
    id: "memory_query",
    class: "read",
    description: "Query the story memory (story-memory.yaml). Optionally filter by keyword.",
    parameters: z.object({ query: z.string().describe("Keyword to filter memory entries").optional() }),
  }),
  remoteToolProxy({
    id: "memory_update",
    class: "write",
    description: "Update the story memory file with new content.",
    parameters: z.object({ content: z.string().describe("Full YAML content for story-memory.yaml") }),
  }),
];
