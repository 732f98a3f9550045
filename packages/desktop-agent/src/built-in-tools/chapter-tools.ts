/*
 * Declares the chapter tools as data: remoteToolProxy turns an id, a class and a zod schema into a
 * tool definition, so no chapter is touched here. Reading and writing share one required
 * chapterId, and a write carries the full text of the chapter. A rewrite instead carries the old
 * and the new wording, and may name its source by chapter or by file path, both optional.
 */
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";

/**
 * Held once so that chapter_read and chapter_write tell the model the same thing. rewrite_passage
 * has its own optional version, since a passage may come from a file instead.
 */
const chapterId = z
  .string()
  .describe("Chapter identifier (filename without .md); the number alone will do, such as 第37章");

/** Reading, writing and rewriting chapters. */
export const chapterTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "chapter_list",
    class: "read",
    description: "List all chapters in the project.",
    parameters: z.object({}),
  }),
  remoteToolProxy({
    id: "chapter_read",
    class: "read",
    description: "Read the content of a specific chapter.",
    parameters: z.object({ chapterId }),
  }),
  remoteToolProxy({
    id: "chapter_write",
    class: "write",
    description: "Write or update a chapter.",
    parameters: z.object({ chapterId, content: z.string().describe("Full chapter content in Markdown") }),
  }),
  remoteToolProxy({
    id: "rewrite_passage",
    class: "diff",
    description:
      "Rewrite a selected passage of text. Does NOT apply the change directly — produces a diff for user review.",
    parameters: z.object({
      chapterId: z.string().describe("Chapter identifier if the passage is from a chapter").optional(),
      filePath: z.string().describe("File path if the passage is from a file").optional(),
      originalText: z.string().describe("The exact original text to be replaced"),
      replacement: z.string().describe("The new text to replace the original"),
    }),
  }),
];
