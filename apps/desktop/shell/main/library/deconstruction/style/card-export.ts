/*
 * Exports a stored style description into the style card of a project without losing what the
 * author wrote there. The export checks ids, payload and project first and answers with a refusal
 * for each. Then, under the project's lock, it reads the card, merges, saves the old card to the
 * history and writes the new one. The merge itself is pure text work: sections are matched by
 * their meaning, replaced in place or appended. Anything thrown while writing becomes a refusal as
 * well.
 */
import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import {
  atomicWriteFileSync,
  cardLines,
  parseStyleSections,
  type StyleSectionKey,
  sectionText,
} from "@tessary/desktop-agent";
import {
  DECON_STYLE_SECTION_HEADINGS,
  DECON_STYLE_SECTION_KEYS,
  type DeconStyleExportReply,
  type DeconStylePayload,
  type DeconStyleSectionKey,
  deconStylePayloadSchema,
  errorMessage,
  isRecord,
  normalizeSettingMdContent,
  refuse,
  textUnlessEmpty,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { readOptionalText } from "../../../ground/optional-text";
import type { AllowedPaths } from "../../../ground/path-safety/allowed-paths";
import { assertProjectFolder, buildProjectPath } from "../../../ground/path-safety/project-paths";
import { snapshotToLocalHistory } from "../../../workspace/local-history/local-history";
import { withProjectLock } from "../../../workspace/project-document/project-lock";
import type { ProjectRepository } from "../../../workspace/project-registry/project-repository";
import type { DeconRecords } from "../records/deconstruction-records";

const STYLE_CARD_FILE = "settings/style.md";
const DECON_STYLE_CARD_HEADER = `# 风格卡片

> 本卡管「像谁」（正面画像）；varbeck 管「不像 AI」（负面清单）——两者互补。`;

const deconStyleCardSourceNote = (bookTitle: string): string =>
  `> 本卡由拆书风格维导出生成（来源《${bookTitle}》）——再次导出按语义节替换，手写节保留。`;

export interface StyleExportNeeds {
  records: Pick<DeconRecords, "getDeconJob" | "getDeconProduct">;
  projectRepository: Pick<ProjectRepository, "getProjectById">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

/** Writes the style that a job has found into the style card of a project, beside what the author has written there. */
export async function exportStyleDecon(input: unknown, needs: StyleExportNeeds): Promise<DeconStyleExportReply> {
  const { records, projectRepository, allowedPaths, log } = needs;
  // Input that is no object leaves both ids undefined and so ends in the same refusal as a missing
  // id.
  const { jobId, projectId } = isRecord(input) ? input : {};
  const [ofJob, ofProject] = [textUnlessEmpty(jobId), textUnlessEmpty(projectId)];
  if (!ofJob || !ofProject) return refuse("invalid-input", "decon:export-style 需要 {jobId, projectId}");
  if (!records.getDeconJob(ofJob)) return refuse("not-found", `拆解会话 ${ofJob} 不存在`);
  // A missing product and one of the wrong shape both come out as undefined here.
  const payload = deconStylePayloadSchema.safeParse(records.getDeconProduct(ofJob, "p4:style", "all")?.payload).data;
  if (!payload) {
    const message = "风格维产物缺失（或形状坏）——先跑完 p4:style（档位维度含 style）再导出";
    return refuse("style-payload-missing", message);
  }
  // A project without a path is treated like one that does not exist.
  const folder = projectRepository.getProjectById(ofProject)?.path;
  if (!folder) {
    return refuse("project-not-found", `项目 ${ofProject} 不存在（或无路径）——目标绑定取操作时项目上下文`);
  }

  try {
    const card = buildProjectPath(folder, STYLE_CARD_FILE);
    // Comes before the lock and before the disk is touched, so a path outside the allowed folders
    // is not even read.
    allowedPaths.assertSafePath(card);
    // Reading, merging and writing form one step under the lock. Otherwise an edit made in between
    // by another holder of the lock would be overwritten.
    const writtenSections = await withProjectLock(folder, () => {
      // Must precede mkdirSync, which would create a deleted project folder anew because it is
      // recursive.
      assertProjectFolder(folder);
      const present = readOptionalText(log, card, "decon:export-style card cannot be read");
      // A card that exists but cannot be read must stop the export. Merging as if there were none
      // would replace the author's text with a fresh card.
      if (!present.ok) throw new Error(present.reason);
      const merged = mergeDeconStyleCard(
        normalizeSettingMdContent(present.content),
        payload,
        payload.bookTitle ?? "未命名材料",
      );
      mkdirSync(dirname(card), { recursive: true });
      // Has to come before the write, since afterwards the old content is gone from the card.
      snapshotToLocalHistory(folder, card);
      atomicWriteFileSync(card, merged.content);
      return merged.writtenSections;
    });
    return { ok: true, writtenSections };
  } catch (error) {
    const message = errorMessage(error);
    log.warn({ err: message, jobId: ofJob, projectId: ofProject }, "decon:export-style write failed");
    return refuse("operation-failed", message);
  }
}

/** Replaces the sections that the job has written. All others stay as they are and where they are. */
export function mergeDeconStyleCard(
  existingBody: string | undefined,
  { sections }: Pick<DeconStylePayload, "sections">,
  bookTitle: string,
): { content: string; writtenSections: DeconStyleSectionKey[] } {
  // Shared by both rounds below: keys replaced in place are skipped when the remaining sections
  // are appended.
  const written = new Set<StyleSectionKey>();
  // Gives a list of one part or of none, so that the same function serves as a replacement with a
  // fallback and as a step of flatMap. None means an unknown key, a key already written, or no new
  // text.
  const write = (key: StyleSectionKey | undefined): string[] => {
    const text = key && !written.has(key) ? sections[key] : undefined;
    if (!key || text === undefined) return [];
    written.add(key);
    return [`${DECON_STYLE_SECTION_HEADINGS[key]}\n\n${text.trim()}`];
  };

  const parts: string[] = [];
  // A card of nothing but blanks is treated as new and gets the header.
  if (existingBody?.trim()) {
    const present = parseStyleSections(existingBody);
    // Without any section the whole body is preamble and is kept in front.
    const begin = present[0] ? indexOfHeadingOutsideFences(existingBody, present[0].heading) : existingBody.length;
    // The search may answer -1, and slice would read that as "all but the last character"; the
    // lower bound of 0 makes it an empty preamble.
    const preamble = existingBody.slice(0, Math.max(0, begin)).trimEnd();
    if (preamble) parts.push(preamble);
    // The first section of a kind takes the new text. A later one of the same kind finds its key
    // in the set and keeps its own.
    for (const section of present) parts.push(write(section.key)[0] ?? sectionText(section));
    // What follows would belong to a quotation that the author has not closed, and come once more with each export.
    if (endsInFence(parts.join("\n"))) parts.push(`${parts.pop()}\n\`\`\``);
  } else {
    parts.push(`${DECON_STYLE_CARD_HEADER}\n${deconStyleCardSourceNote(bookTitle)}`);
  }
  // Whatever found no place in the old card follows in the order of the keys.
  parts.push(...DECON_STYLE_SECTION_KEYS.flatMap(write));
  return {
    content: `${parts.join("\n\n\n")}\n`,
    writtenSections: DECON_STYLE_SECTION_KEYS.filter((key) => written.has(key)),
  };
}

/**
 * The extra line feed moves the question past the last line: would text that is appended here
 * still be inside the quotation?
 */
const endsInFence = (body: string): boolean => [...cardLines(`${body}\n`)].at(-1)?.isFenced ?? false;

/** -1 when no line is this heading. */
export function indexOfHeadingOutsideFences(body: string, heading: string): number {
  // The line must equal the heading in full; a heading that merely begins with the same words does
  // not match.
  for (const { text, start, isFenced } of cardLines(body)) if (!isFenced && text === heading) return start;
  return -1;
}
