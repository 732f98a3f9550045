import type { ToolDefinition } from "../contracts/tool";
import { writeChapterTool } from "./write-chapter";

/** Writing a chapter from its brief to the manuscript. */
export const chapterWritingTools: readonly ToolDefinition[] = [writeChapterTool];
