import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { atomicWriteFileSync, decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { hasProse, preserveChapterFrontmatter } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { assertNotManaged, assertProjectFolder } from "../../ground/path-safety/project-paths";
import { snapshotToLocalHistory } from "../../workspace/local-history/local-history";
import { checkedHandler, textParameter } from "../../workspace/tool-calls/checked-handler";
import type { ToolCall, ToolReply } from "../../workspace/tool-calls/tool-handler";

export const CHAPTERS_DIR = "chapters";

export interface ChapterWriteNeeds {
  toolEvents: Pick<ToolEvents, "notifyUI">;
  /** Marks who appears in the chapter as read from an older text. Never fails. */
  degradeMentionLedgerForChapterFile?(projectDir: string, chapterId: string): Promise<void>;
}

export interface WrittenChapter extends ToolReply {
  /** The former text lets the pages show the change and take it back. */
  metadata: { wordCount: number; previousContent: string | null; existedBefore: boolean };
}

/** The id names the file. */
export const chapterIdParameter = textParameter("chapterId").min(1, "chapterId must not be empty");

const parameters = z.object({ chapterId: chapterIdParameter, content: textParameter("content") });

/**
 * Writes a whole chapter for an agent, or for the chapter chain that lands an accepted draft. It has written the file when
 * it answers, and not when it throws. Takes no lock.
 */
export function chapterWriteHandler(needs: ChapterWriteNeeds, call: ToolCall): Promise<WrittenChapter> {
  return checkedHandler(parameters, (given, { projectDir }) => writeChapter(needs, projectDir, given))(call);
}

async function writeChapter(
  { toolEvents, degradeMentionLedgerForChapterFile }: ChapterWriteNeeds,
  projectDir: string,
  { chapterId, content }: z.output<typeof parameters>,
): Promise<WrittenChapter> {
  const path = `${CHAPTERS_DIR}/${chapterId}.md`;
  const file = join(projectDir, path);
  assertWithinProject(projectDir, file);
  assertNotManaged(file);

  const existedBefore = existsSync(file);
  const previousContent = existedBefore ? decodeFileToUtf8(readRegularFileSync(file)) : null;
  assertKeepsProse(previousContent, content);
  const text = preserveChapterFrontmatter(previousContent ?? undefined, content);
  const wordCount = text.replace(/\s+/g, "").length;
  const reply = (output: string): WrittenChapter => ({
    title: `chapter_write: ${chapterId}`,
    output,
    metadata: { wordCount, previousContent, existedBefore },
  });
  const name = chapterName(chapterId);
  if (text === previousContent) return reply(`${name}内容已是最新（约 ${wordCount} 字），无需改动——可以继续下一章了。`);

  assertProjectFolder(projectDir);
  mkdirSync(dirname(file), { recursive: true });
  snapshotToLocalHistory(projectDir, file);
  atomicWriteFileSync(file, text);
  toolEvents.notifyUI({ type: "chapter:changed", projectPath: projectDir, chapterId });
  toolEvents.notifyUI({ type: "file:changed", projectPath: projectDir, path });
  await degradeMentionLedgerForChapterFile?.(projectDir, chapterId);
  return reply(`${name}已写入并保存（约 ${wordCount} 字），可以继续下一章了。`);
}

/** Arguments that were cut off arrive empty, and would empty the chapter. */
export function assertKeepsProse(former: string | null, content: string): void {
  if (former === null || !hasProse(former) || hasProse(content)) return;
  throw new Error(
    "没有写入：content 里没有正文，而这一章现在有。请把整章正文重新发一遍；作者真要清空它，请作者自己删。",
  );
}

/** "第 7 章" for ch-007; authors name their files as they like. */
function chapterName(chapterId: string): string {
  const number = /^ch-0*(\d+)$/.exec(chapterId)?.[1];
  return number ? `第 ${number} 章` : `「${chapterId}」`;
}
