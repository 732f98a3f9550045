import { mkdirSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteParts } from "@tessary/desktop-agent";
import type { Material, MaterialChapterDetection } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../../ground/channels/tool-events";
import type { Logger } from "../../../ground/logging/process-logger";
import { lengthOfShared, readSharedFile, type SharedText, shareText } from "../../../ground/text-thread/shared-text";
import { TextLimitError } from "../../../ground/text-thread/text-job";
import { keepBeforeLoss } from "../../../workspace/local-history/local-history";
import { historyRootOf, type Lane } from "../lane";
import type { ChapterDecisionNeeds } from "./choose-headings";
import { decideChapters } from "./decide-chapters";
import { type IngestFailure, ingestFailure, isDiskFull } from "./ingest-failure";
import { hashOfSource, type LocatedSource, locateSource, sizeOfSource } from "./locate-source";
import { compareSourceJob, composeDerivedJob, type FormerDerivedText, rebuildChaptersJob } from "./material-text-jobs";
import { polishSubtitleText, speechOf } from "./polish-subtitles";
import { readSource, type SourceReadingNeeds, type SourceText } from "./read-source";
import { type NextStep, nextStepForSubtitles, nextStepForText } from "./reuse-derived";
import { materialIdFor, materialSourcePath } from "./source-path";
import { sourceRecord } from "./source-record";

export interface MaterialIngestionNeeds extends SourceReadingNeeds, ChapterDecisionNeeds {
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

export type IngestOutcome =
  | "fresh"
  | "reingested"
  /** The derived text was kept, and its marker lines gave the chapters. */
  | "reused"
  /** It was kept because the author has edited it. */
  | "reingest-skipped-manual";

export interface IngestedMaterial {
  ok: true;
  /** Its id is that of the plain path, also where another project has a material there. */
  material: Material;
  /** From the lane's folder of source files. */
  derivedRelPath: string;
  outcome: IngestOutcome;
  /** It is the one that was registered. */
  isSameSource: boolean;
}

/** What the lane's store knows of the source from the last time. */
export type RegisteredMaterial = Pick<Material, "contentHash" | "chapters" | "quality" | "provenance" | "status">;

export type IngestMaterial = (
  lane: Lane,
  sourceRelPath: string,
  registered?: RegisteredMaterial,
) => Promise<IngestedMaterial | IngestFailure>;

interface DividedText {
  chapters: Material["chapters"];
  detection: MaterialChapterDetection;
  charCount: number;
  notes: string[];
}

const MISSING_MARKERS_PRESERVE_NOTE = "章标记缺失：已保留既有章界，待重索引收敛为真实值。";

/**
 * Makes of a source file the text that the library reads, and the record of the material. To be called in the
 * source's turn. What can go wrong with a file is answered, not thrown.
 */
export function createMaterialIngestion(needs: MaterialIngestionNeeds) {
  const { textThreads, toolEvents, log, generateText } = needs;

  const ingest: IngestMaterial = async (lane, sourceRelPath, registered) => {
    const place = locateSource(lane, sourceRelPath);
    if (!place.ok) return place;
    // Before it is read: what another program writes meanwhile is then noticed.
    const sourceHash = await hashOfSource(lane, place.relPath);
    const source = await readSource(lane, place, needs);
    if (!source.ok) return source;

    const formerDerived = await readFormerDerived(place.derivedFile);
    const compared = await textThreads.run(compareSourceJob, {
      content: shareText(source.content),
      derived: formerDerived,
    });
    const { contentHash, former } = compared;
    if (compared.isBlank) return ingestFailure("empty", `材料无可提取文本：${place.relPath}`);
    const isSameFile = registered !== undefined && mayBeSameFile(place, registered, sourceHash);
    const next = source.speech
      ? nextStepForSubtitles(compared, generateText !== undefined, registered?.contentHash, isSameFile)
      : nextStepForText(compared, registered?.contentHash, isSameFile);
    if (next.step === "refuse-emptied") {
      const error = `派生 .md 已被清空而登记内容未变：${place.relPath}——请恢复派生文件或删除后重新摄取。`;
      return ingestFailure("empty", error);
    }

    const divided =
      next.step === "keep"
        ? await keepChapters(next, registered)
        : await divideAnew(lane, place, await textToDivide(next, source), former);
    if ("ok" in divided) return divided;
    const notes = [...source.notes, ...next.notes, ...divided.notes];
    // Deconstructions and distillations that stand on the kept text go by its hash.
    const hashes = {
      contentHash: next.step === "keep" && isSameFile ? registered.contentHash : contentHash,
      sourceHash,
    };
    return {
      ok: true,
      material: assembleMaterial(lane, place, source, { ...divided, notes }, hashes),
      derivedRelPath: place.derivedRelPath,
      outcome: next.step === "keep" ? next.outcome : former ? "reingested" : "fresh",
      isSameSource: isSameFile || contentHash === registered?.contentHash,
    };
  };

  /** The chapters as the marker lines of the derived text stand now. */
  const keepChapters = async (
    { former, charCount }: Extract<NextStep, { step: "keep" }>,
    registered?: RegisteredMaterial,
  ): Promise<DividedText> => {
    const { chapters, division } = await textThreads.run(rebuildChaptersJob, former.derived);
    if (chapters.length === 0 && registered && registered.chapters.length > 0 && !former.isBlank) {
      const detection = registered.quality.chapterDetection;
      return { chapters: registered.chapters, detection, charCount, notes: [MISSING_MARKERS_PRESERVE_NOTE] };
    }
    return { chapters, detection: { ...division, matchedFormats: [] }, charCount, notes: [] };
  };

  const textToDivide = async (
    next: Extract<NextStep, { step: "divide" | "polish" }>,
    { speech = speechOf([]) }: SourceText,
  ): Promise<{ text: SharedText; notes: string[] }> => {
    if (next.step === "divide") return { text: next.text, notes: [] };
    const { text, notes } = await polishSubtitleText(speech, { generateText });
    return { text: shareText(text), notes };
  };

  const divideAnew = async (
    lane: Lane,
    place: LocatedSource,
    { text, notes }: { text: SharedText; notes: string[] },
    former?: FormerDerivedText,
  ): Promise<DividedText | IngestFailure> => {
    const { bounds, notes: chapterNotes, ...detection } = await decideChapters(text, needs);
    const toDivide = { text, bounds, division: detection, former: former?.derived };
    const { derived, chapters } = await textThreads.run(composeDerivedJob, toDivide);
    const failure = derived && (await writeDerived(lane, place, derived));
    return failure ?? { chapters, detection, charCount: lengthOfShared(text), notes: [...notes, ...chapterNotes] };
  };

  const writeDerived = async (
    lane: Lane,
    { relPath, derivedRelPath, derivedFile }: LocatedSource,
    derived: Uint8Array,
  ): Promise<IngestFailure | undefined> => {
    // A model may have taken minutes. What was deleted meanwhile, material or project, must not come back.
    const size = sizeOfSource(lane, relPath);
    if (typeof size === "object") return size;
    try {
      keepBeforeLoss(historyRootOf(lane), derivedFile);
      mkdirSync(dirname(derivedFile), { recursive: true });
      await atomicWriteParts(derivedFile, [derived]);
    } catch (error) {
      log.error({ err: error, derivedRelPath }, "materialIngest: derived .md write failed");
      const advice = isDiskFull(error) ? "磁盘已满，请腾出空间后重试摄取" : "请检查磁盘权限后重试摄取";
      return ingestFailure("parse-failed", `派生 .md 写入失败：${derivedRelPath}（${advice}）`);
    }
    const sizeAfter = sizeOfSource(lane, relPath);
    if (typeof sizeAfter === "object" && sizeAfter.reason === "missing") {
      rmSync(derivedFile, { force: true });
      return sizeAfter;
    }
    if (lane.scope === "project") {
      // Nothing watches hidden folders, and a page with the old text would save it over the new one.
      const path = materialSourcePath(lane.scope, derivedRelPath);
      toolEvents.notifyUI({ type: "file:changed", projectPath: dirname(lane.materialsRoot), path });
    }
    return undefined;
  };

  const ingestMaterial: IngestMaterial = async (lane, sourceRelPath, registered) => {
    try {
      return await ingest(lane, sourceRelPath, registered);
    } catch (error) {
      if (!(error instanceof TextLimitError)) throw error;
      log.warn({ err: error.message, sourceRelPath }, "material takes more than it may");
      return ingestFailure("parse-failed", `材料内容太大，超出可处理的范围：${sourceRelPath}`);
    }
  };
  return { ingestMaterial };
}

/** One that cannot be read is replaced, and stays in the history. */
const readFormerDerived = (file: string): Promise<Buffer | undefined> => readSharedFile(file).catch(() => undefined);

/** Older records have no hash, and of documents that are no plain text their readers made another text. */
function mayBeSameFile({ format }: LocatedSource, { provenance, status }: RegisteredMaterial, hash?: string): boolean {
  if (provenance.sourceHash !== undefined) return provenance.sourceHash === hash;
  return status !== "failed" && (format === "docx" || format === "pdf" || format === "epub");
}

function assembleMaterial(
  lane: Lane,
  { relPath, format }: LocatedSource,
  { via, scanned, nonUtf8 }: SourceText,
  { chapters, detection, charCount, notes }: DividedText,
  { contentHash, sourceHash }: { contentHash: string; sourceHash?: string },
): Material {
  const awaitsChapters = detection.method === "llm-fallback" && chapters.length === 0;
  return {
    ...sourceRecord(lane, relPath, format, { via, sourceHash }),
    materialId: materialIdFor(lane.scope, materialSourcePath(lane.scope, relPath)),
    quality: { ok: !scanned && !nonUtf8, scanned, nonUtf8, parseNotes: notes, charCount, chapterDetection: detection },
    chapters,
    contentHash,
    status: awaitsChapters ? "low-confidence" : "ready",
  };
}
