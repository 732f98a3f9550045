import { statSync } from "node:fs";
import { join } from "node:path";
import { listWaitingChapters } from "@tessary/desktop-agent";
import { hasProse, type WaitingChapter } from "@tessary/shared-contracts";
import { z } from "zod";
import { assertWithinProject } from "../../ground/path-safety/containment";
import type { UnsavedTexts } from "../../workspace/project-files/unsaved-texts";
import { checkedHandler, type ToolHandlers, textParameter } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { readChapterSource } from "../story-index/chapter-source";
import { type ChapterCatalogueNeeds, listChapters } from "./chapter-catalogue";
import { CHAPTERS_DIR, type ChapterWriteNeeds, chapterIdParameter, chapterWriteHandler } from "./write-chapter";

export interface ChapterToolsNeeds extends ChapterCatalogueNeeds, ChapterWriteNeeds {
  unsavedTexts: Pick<UnsavedTexts, "typedInto">;
}

/** The tools that read and change chapters. */
export function createChapterTools(needs: ChapterToolsNeeds): ToolHandlers {
  return new Map<string, ToolHandler>([
    ["chapter_list", ({ projectDir }) => listHandler(needs, projectDir)],
    ["chapter_read", createReadHandler(needs.unsavedTexts)],
    ["chapter_write", (call) => chapterWriteHandler(needs, call)],
    ["rewrite_passage", createRewriteHandler(needs.unsavedTexts)],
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

const createReadHandler = (texts: ChapterToolsNeeds["unsavedTexts"]) =>
  checkedHandler(z.object({ chapterId: chapterIdParameter }), ({ chapterId }, { projectDir, sessionId }): ToolReply => {
    // Only the writing of chapters asks without a conversation.
    const output =
      (sessionId === "" ? overtakingText(texts, projectDir, chapterId) : undefined) ??
      readChapter(texts, projectDir, chapterId);
    if (output === undefined) throw new Error(`未找到章节：${chapterId}`);
    return { title: `chapter: ${chapterId}`, output };
  });

function readChapter({ typedInto }: ChapterToolsNeeds["unsavedTexts"], projectDir: string, chapterId: string) {
  const file = join(projectDir, CHAPTERS_DIR, `${chapterId}.md`);
  assertWithinProject(projectDir, file);
  const written = typedInto(projectDir, file) ?? readChapterSource(projectDir, chapterId);
  return written !== undefined && hasProse(written) ? written : (waitingText(projectDir, chapterId) ?? written);
}

/**
 * Of a chapter that was written anew, the ledgers know the text that waits for the author and no longer the one in its
 * file. What the author has changed there since is theirs.
 */
function overtakingText(
  { typedInto }: ChapterToolsNeeds["unsavedTexts"],
  projectDir: string,
  chapterId: string,
): string | undefined {
  const waiting = findWaiting(projectDir, chapterId);
  if (!waiting?.isReadBack) return undefined;
  const file = join(projectDir, CHAPTERS_DIR, `${waiting.data.chapterId}.md`);
  assertWithinProject(projectDir, file);
  const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const isChangedSince = typedInto(projectDir, file) !== undefined || writtenAt > Date.parse(waiting.createdAt);
  return isChangedSince ? undefined : withNote(waiting);
}

/** Whoever writes the next chapter has to go on from this one, also before the author has accepted it. */
function waitingText(projectDir: string, chapterId: string): string | undefined {
  const waiting = findWaiting(projectDir, chapterId);
  return waiting && withNote(waiting);
}

const findWaiting = (projectDir: string, chapterId: string): WaitingChapter | undefined =>
  listWaitingChapters(projectDir).find(({ data }) => [data.chapterId, data.episodeId].includes(chapterId));

const withNote = ({ data }: WaitingChapter): string =>
  `【这一章写好了，作者还没有采纳，文字可能还会改】\n\n${data.candidate.content}`;

const optionalText = z.string().optional().catch(undefined);

const passageParameters = z.object({
  chapterId: optionalText,
  filePath: optionalText,
  originalText: textParameter("originalText"),
  replacement: textParameter("replacement"),
});

/** The author accepts or rejects the passage on the page, which also writes it. */
const createRewriteHandler = (texts: ChapterToolsNeeds["unsavedTexts"]) =>
  checkedHandler(passageParameters, (passage, { projectDir }): ToolReply => {
    const { chapterId, filePath, originalText, replacement } = passage;
    if (!chapterId && !filePath) throw new Error("chapterId or filePath must say where the passage is");
    if (!originalText.trim()) throw new Error("originalText must hold the passage to be replaced");
    const chapter = chapterId ? readChapter(texts, projectDir, chapterId) : undefined;
    if (chapter !== undefined && !speaksOf(chapter, originalText)) {
      throw new Error("这一章里没有 originalText 这段话，没有交给作者。先用 chapter_read 读这一章，再逐字照抄原文。");
    }
    return {
      title: "rewrite_passage",
      output: `选段改写已备好（约 ${replacement.length} 字）。请等待用户审阅。`,
      metadata: { type: "passage", ...passage },
    };
  });

/** Agents seldom quote letter by letter, and the page finds what is nearly there. Nothing of a passage is in no chapter. */
function speaksOf(chapter: string, passage: string): boolean {
  const clauses = passage.split(/[^\p{L}\p{N}]+/u).filter(Boolean);
  const telling = clauses.filter(({ length }) => length > 3);
  return (telling.length > 0 ? telling : clauses).some((clause) => chapter.includes(clause));
}
