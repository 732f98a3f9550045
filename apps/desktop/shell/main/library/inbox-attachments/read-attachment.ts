import { existsSync, readFileSync, statSync } from "node:fs";
import { extname, posix, resolve } from "node:path";
import { atomicWriteFileSync, decodeFileToUtf8 } from "@tessary/desktop-agent";
import { characterBoundary, type InboxFileRefusal } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { contentHashOf } from "../../ground/content-hash";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { keepBeforeLoss } from "../../workspace/local-history/local-history";
import { classifyDocumentKind } from "../document-reading/document-kind";
import type { ParseDocument } from "../document-reading/parse-document";
import type { DocumentKind, ParseFailure, ParseRoute } from "../document-reading/parse-result";
import type { AttachmentMeta } from "./attachment-meta";

const INBOX_PREVIEW_MAX_CHARS = 200;

/** What a message can carry. Whole books belong to the materials. */
const ATTACHED_KINDS: readonly DocumentKind[] = ["text", "docx", "pdf"];

export interface ReadAttachment {
  ok: true;
  /** Missing when the text was there already. */
  via?: ParseRoute;
  content: string;
  /** Empty for a text that does not seem to be UTF-8. */
  preview: string;
  notes: string[];
  mtimeMs: number;
  /** The file that agents should read. */
  pointerRelPath: string;
  /** The attachment itself, when its text lies in another file. */
  derivedOf: string | null;
}

export interface AttachmentReadingNeeds {
  parseDocumentToMarkdown: ParseDocument;
  attachmentMeta: Pick<AttachmentMeta, "loadAttachmentMeta">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
}

/** The attachment's path from the project folder on. Undefined for whatever lies outside the inbox. */
export function normalizeInboxFilePath(filePath: string): string | undefined {
  const path = filePath.replace(/^[/\\]+/, "").replaceAll("\\", "/");
  if (!path.startsWith("inbox/")) return undefined;
  const normal = posix.normalize(path);
  return normal.startsWith("inbox/") && normal !== "inbox/" ? normal : undefined;
}

/**
 * The text of an attachment. That of a Word file or PDF is kept in a Markdown file beside it, which is never put in place of
 * one that the author has written or edited.
 */
export function createAttachmentReading(needs: AttachmentReadingNeeds) {
  const { parseDocumentToMarkdown, attachmentMeta, toolEvents } = needs;

  const mayReplace = (projectDir: string, filePath: string, present: string | undefined): boolean =>
    present !== undefined &&
    attachmentMeta
      .loadAttachmentMeta(projectDir)
      .some((entry) => entry.derivedOf === filePath && entry.contentHash === contentHashOf(present));

  return async function deriveInboxMaterial(
    projectDir: string,
    filePath: string,
    /** Whether a text that is not older than the document serves. */
    { reparseStaleOnly }: { reparseStaleOnly: boolean },
  ): Promise<ReadAttachment | InboxFileRefusal> {
    const refusal = refusalOfKind(filePath);
    if (refusal) return refusal;
    const file = resolve(projectDir, filePath);
    assertWithinProject(projectDir, file);
    const mtimeMs = statSync(file, { throwIfNoEntry: false })?.mtimeMs;
    if (mtimeMs === undefined) return { ok: false, error: `文件不存在或无法访问：${filePath}` };

    if (classifyDocumentKind(filePath) === "text") {
      const parsed = await parseDocumentToMarkdown(projectDir, filePath);
      if (!parsed.ok) return mapCoreFailure(parsed);
      const { content, via, notes, nonUtf8 } = parsed;
      const preview = nonUtf8 ? "" : buildPreview(content);
      return { ok: true, via, content, preview, notes, mtimeMs, pointerRelPath: filePath, derivedOf: null };
    }

    const derivedRel = `${filePath.slice(0, -extname(filePath).length)}.md`;
    const derivedFile = resolve(projectDir, derivedRel);
    assertWithinProject(projectDir, derivedFile);
    const answer = (content: string, notes: string[] = [], via?: ParseRoute): ReadAttachment => ({
      ok: true,
      via,
      content,
      preview: buildPreview(content),
      notes,
      mtimeMs,
      pointerRelPath: derivedRel,
      derivedOf: filePath,
    });
    const derivedStats = statSync(derivedFile, { throwIfNoEntry: false });
    if (reparseStaleOnly && derivedStats && mtimeMs <= derivedStats.mtimeMs) {
      const present = readTextOrNothing(derivedFile);
      if (present !== undefined) return answer(present);
    }

    const parsed = await parseDocumentToMarkdown(projectDir, filePath);
    if (!parsed.ok) return mapCoreFailure(parsed);
    const { content, notes, via } = parsed;
    if (existsSync(derivedFile)) {
      const present = readTextOrNothing(derivedFile);
      if (present === content) return answer(content, notes, via);
      if (!mayReplace(projectDir, filePath, present)) {
        const error = `派生文件 ${derivedRel} 已存在，且无法确认它是本附件的解析产物（描述缓存无该原件的派生记录，或该文件内容已被手动修改）。为防止覆盖已有文件已拒绝写入——请先在文件树中删除或重命名该 .md 后重试。`;
        return { ok: false, error };
      }
      keepBeforeLoss(projectDir, derivedFile);
    }
    atomicWriteFileSync(derivedFile, content);
    toolEvents.notifyUI({ type: "file:changed", projectPath: projectDir, path: `/${derivedRel}` });
    return answer(content, notes, via);
  };
}

function refusalOfKind(filePath: string): InboxFileRefusal | undefined {
  const kind = classifyDocumentKind(filePath);
  if (ATTACHED_KINDS.includes(kind)) return undefined;
  const extension = extname(filePath);
  const advice = kind === "unsupported" ? "" : `；${extension.slice(1).toUpperCase()} 请放入 materials/ 材料目录`;
  const error = `不支持的附件格式：${extension || "(无扩展名)"}（支持 TXT / MD / DOCX / PDF${advice}）`;
  return { ok: false, error };
}

function mapCoreFailure({ reason, error }: ParseFailure): InboxFileRefusal {
  if (reason !== "scanned") return { ok: false, error };
  const advice =
    "建议在设置「研究与视觉」配置文档解析端点（MinerU / docling，带 OCR 能力），或将 PDF 页面截图交给识图模型识别；原件已保留在项目中。";
  return { ok: false, kind: "scanned", error: `${error}${advice}` };
}

function buildPreview(text: string): string {
  // A long text need not be looked through for its first lines.
  const beginning = text.trimStart().slice(0, INBOX_PREVIEW_MAX_CHARS * 50);
  const preview = beginning.replace(/\s+/g, " ").trim();
  return preview.slice(0, characterBoundary(preview, Math.min(preview.length, INBOX_PREVIEW_MAX_CHARS)));
}

function readTextOrNothing(file: string): string | undefined {
  try {
    return decodeFileToUtf8(readFileSync(file));
  } catch {
    // What cannot be read is neither used nor replaced.
    return undefined;
  }
}
