import { join } from "node:path";
import { z } from "zod";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { checkedHandler, type ToolHandlers, textParameter } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { readChapterSource } from "../story-index/chapter-source";
import { type ChapterCatalogueNeeds, listChapters } from "./chapter-catalogue";
import { CHAPTERS_DIR, type ChapterWriteNeeds, chapterIdParameter, chapterWriteHandler } from "./write-chapter";

export type ChapterToolsNeeds = ChapterCatalogueNeeds & ChapterWriteNeeds;

/** The tools that read and change chapters. */
export function createChapterTools(needs: ChapterToolsNeeds): ToolHandlers {
  return new Map<string, ToolHandler>([
    ["chapter_list", ({ projectDir }) => listHandler(needs, projectDir)],
    ["chapter_read", readHandler],
    ["chapter_write", (call) => chapterWriteHandler(needs, call)],
    ["rewrite_passage", rewriteHandler],
  ]);
}

async function listHandler(needs: ChapterCatalogueNeeds, projectDir: string): Promise<ToolReply> {
  const lines = await listChapters(needs, projectDir);
  return {
    title: "chapter_list",
    output: lines ? lines.join("\n") : "尚未创建章节目录（还没有任何章节）。",
    metadata: { count: lines?.length ?? 0 },
  };
}

const readHandler = checkedHandler(
  z.object({ chapterId: chapterIdParameter }),
  ({ chapterId }, { projectDir }): ToolReply => {
    assertWithinProject(projectDir, join(projectDir, CHAPTERS_DIR, `${chapterId}.md`));
    const output = readChapterSource(projectDir, chapterId);
    if (output === undefined) throw new Error(`未找到章节：${chapterId}`);
    return { title: `chapter: ${chapterId}`, output };
  },
);

const optionalText = z.string().optional().catch(undefined);

const passageParameters = z.object({
  chapterId: optionalText,
  filePath: optionalText,
  originalText: optionalText,
  replacement: textParameter("replacement"),
});

/** The author accepts or rejects the passage on the page, which also writes it. */
const rewriteHandler = checkedHandler(
  passageParameters,
  (passage): ToolReply => ({
    title: "rewrite_passage",
    output: `选段改写已备好（约 ${passage.replacement.length} 字）。请等待用户审阅。`,
    metadata: { type: "passage", ...passage },
  }),
);
