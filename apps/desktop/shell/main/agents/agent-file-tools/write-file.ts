/*
 * Writes a whole file for a model and leaves a way back. The path must pass its checks first; then
 * the former text is read, chapter files are tested for lost prose, a snapshot is taken and the
 * file is replaced. Only after the write does the page hear of the change and a chapter's mention
 * ledger get degraded.
 */
import { existsSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteFileSync, decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { z } from "zod";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { assertNotManaged } from "../../ground/path-safety/project-paths";
import { assertKeepsProse } from "../../story/chapters/write-chapter";
import { snapshotToLocalHistory } from "../../workspace/local-history/local-history";
import { chapterIdOfChapterFilePath } from "../../workspace/project-files/chapter-file-path";
import { checkedHandler, textParameter } from "../../workspace/tool-calls/checked-handler";
import { type FileToolReply, resolveInProject } from "./tool-call";

const parameters = z.object({ filePath: textParameter("filePath"), content: textParameter("content") });

/** The reply carries the former text, from which the pages show the change and take it back. */
export function createWriteFileHandler(
  { notifyUI }: Pick<ToolEvents, "notifyUI">,
  degradeMentionLedgerForChapterFile?: (projectDir: string, chapterId: string) => Promise<void>,
) {
  return checkedHandler(parameters, async ({ filePath, content }, { projectDir }): Promise<FileToolReply> => {
    const fullPath = resolveInProject(projectDir, filePath);
    assertNotManaged(fullPath);

    mkdirSync(dirname(fullPath), { recursive: true });
    const existedBefore = existsSync(fullPath);
    // Must be read before the write replaces it. Null stands for a file that did not exist, which
    // differs from an empty one.
    const previousContent = existedBefore ? decodeFileToUtf8(readRegularFileSync(fullPath)) : null;
    const chapterId = chapterIdOfChapterFilePath(fullPath, projectDir);
    // Throws ahead of the snapshot and the write, so a refused chapter keeps its text.
    if (chapterId !== undefined) assertKeepsProse(previousContent, content);
    // The snapshot is given only the path, so it has to run while the former text is still on
    // disk.
    snapshotToLocalHistory(projectDir, fullPath);
    atomicWriteFileSync(fullPath, content);
    notifyUI({ type: "file:changed", projectPath: projectDir, path: filePath });
    if (chapterId !== undefined) await degradeMentionLedgerForChapterFile?.(projectDir, chapterId);
    return {
      title: filePath,
      output: `已写入 ${filePath}（${content.length} 字符）`,
      metadata: { previousContent, existedBefore },
    };
  });
}
