/*
 * Reads a material's source file into plain text, or returns the reason why that failed. Subtitles
 * are read here and parsed by a job on a text thread, which also yields the speech that a model
 * can polish later; other formats go to the document parser. Both roads end in the same SourceText
 * or IngestFailure, so a caller need not know which one was taken.
 */
import { errorMessage, isSubtitleFormat, type SubtitleFormat } from "@tessary/shared-contracts";
import { readSharedFile } from "../../../ground/text-thread/shared-text";
import type { TextThreads } from "../../../ground/text-thread/text-threads";
import { GARBLED_NOTE, isGarbled } from "../../document-reading/garbled-text";
import type { ParseDocument } from "../../document-reading/parse-document";
import type { ParseFailure } from "../../document-reading/parse-result";
import type { Lane } from "../lane";
import { type IngestFailure, type IngestFailureReason, ingestFailure } from "./ingest-failure";
import { type LocatedSource, sizeOfSource } from "./locate-source";
import { readSubtitleJob } from "./material-text-jobs";
import type { Speech } from "./polish-subtitles";

export interface SourceText {
  ok: true;
  content: string;
  /** Of subtitles alone. */
  speech?: Speech;
  /** The road by which the text was read. */
  via: string;
  scanned: boolean;
  /**
   * For subtitles this is judged from the parsed text, not from the bytes.
   */
  nonUtf8: boolean;
  notes: string[];
}

export interface SourceReadingNeeds {
  parseDocumentToMarkdown: ParseDocument;
  textThreads: Pick<TextThreads, "run">;
}

export function readSource(
  lane: Lane,
  source: LocatedSource,
  { parseDocumentToMarkdown, textThreads }: SourceReadingNeeds,
): Promise<SourceText | IngestFailure> {
  const { format } = source;
  return isSubtitleFormat(format)
    ? readSubtitles(source, format, textThreads)
    : readDocument(lane, source.relPath, parseDocumentToMarkdown);
}

async function readSubtitles(
  { file, relPath }: LocatedSource,
  format: SubtitleFormat,
  textThreads: Pick<TextThreads, "run">,
): Promise<SourceText | IngestFailure> {
  let bytes: Buffer;
  try {
    bytes = await readSharedFile(file);
  } catch (error) {
    return ingestFailure("read-failed", `读取文件失败：${errorMessage(error)}`);
  }
  // Checked before the job runs, so that a file without bytes is reported as empty, and one with
  // bytes but no speech as parse-failed.
  if (bytes.length === 0) return ingestFailure("empty", `材料无可提取文本：${relPath}`);
  const { speech, parserNotes } = await textThreads.run(readSubtitleJob, { bytes, format });
  if (speech.text.trim() === "") {
    const why = parserNotes.join("；") || "未解析出字幕内容";
    const error = `字幕无可提取文本：${relPath}（${why}）——可能不是字幕文件或结构已损坏。`;
    return ingestFailure("parse-failed", error);
  }
  // Garbled speech is not refused: it is returned as content, with the note ahead of the parser's
  // own. polishSubtitleText makes the same test and then leaves the text as it is.
  const nonUtf8 = isGarbled(speech.text);
  return {
    ok: true,
    content: speech.text,
    speech,
    via: "builtin-subtitle",
    scanned: false,
    nonUtf8,
    notes: nonUtf8 ? [GARBLED_NOTE, ...parserNotes] : parserNotes,
  };
}

async function readDocument(lane: Lane, relPath: string, parse: ParseDocument): Promise<SourceText | IngestFailure> {
  const reading = await parse(lane.materialsRoot, relPath);
  if (!reading.ok) return documentFailure(lane, relPath, reading);
  // The parser may leave out both flags, and an absent one counts as false.
  const { content, via, notes, scanned = false, nonUtf8 = false } = reading;
  return { ok: true, content, via, scanned, nonUtf8, notes };
}

/**
 * The Record type demands an entry for each reason of the parser, so a new reason does not compile
 * until it is mapped.
 */
const REASONS: Readonly<Record<ParseFailure["reason"], IngestFailureReason>> = {
  missing: "missing",
  empty: "empty",
  "read-failed": "read-failed",
  "parse-failed": "parse-failed",
  scanned: "scanned",
  unsupported: "unsupported-format",
  "too-large-pdf": "too-large",
};

function documentFailure(lane: Lane, relPath: string, { reason, error }: ParseFailure): IngestFailure {
  if (reason === "scanned") {
    const advice = "材料摄取需要可检索文本——请配置文档解析端点（设置「研究与视觉」）后重试。";
    return ingestFailure(reason, `${error}${advice}`);
  }
  if (reason !== "missing") return ingestFailure(REASONS[reason], error);
  // To the reader a file out of reach is missing too.
  const size = sizeOfSource(lane, relPath);
  // An object is the failure that sizeOfSource found, and it is passed on as it stands. Otherwise
  // the file can be found after all, so the parser's error is reported as a failed read.
  return typeof size === "object" ? size : ingestFailure("read-failed", error);
}
