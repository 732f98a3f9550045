import { z } from "zod";
import { countFromZero, nonEmptyText } from "../../record-rules/field-rules";
import { limitedText } from "../../text/limited-text";
import { type ChapterChunk, chunkChapter } from "../../text-segments/chapter-chunks";
import { materialChapterConfidenceSchema, materialChapterMethodSchema } from "../../text-segments/chapter-split";
import { contentHashSchema, materialIdSchema } from "../identifiers";
import { textRange } from "../text-range";

export const MATERIAL_FORMATS = ["txt", "md", "docx", "pdf", "epub", "srt", "ass", "vtt"] as const;
export const materialFormatSchema = z.enum(MATERIAL_FORMATS);
export type MaterialFormat = z.infer<typeof materialFormatSchema>;

/** In small letters. What the author may pick, what is taken in and how it is read all follow from here. */
export const MATERIAL_EXTENSIONS: Readonly<Record<MaterialFormat, readonly string[]>> = {
  txt: [".txt"],
  md: [".md", ".markdown"],
  docx: [".docx"],
  pdf: [".pdf"],
  epub: [".epub"],
  srt: [".srt"],
  ass: [".ass"],
  vtt: [".vtt"],
};

/** As the author reads them in a text. */
export const formatNames = (formats: readonly string[]): string => formats.join(" / ").toUpperCase();

export const MATERIAL_STATUSES = ["pending", "ready", "low-confidence", "failed"] as const;
export const materialStatusSchema = z.enum(MATERIAL_STATUSES);
export type MaterialStatus = z.infer<typeof materialStatusSchema>;

/** How close a text stands to the work that it tells about. */
export const materialTierSchema = z.enum(["original", "community", "criticism", "unspecified"]);
export type MaterialTier = z.infer<typeof materialTierSchema>;

/** In UTF-16 code units, as an input field counts them. */
export const MATERIAL_DESCRIPTION_MAX_CHARS = 2000;

export const materialProvenanceSchema = z.object({
  /** The kind of medium that the text comes from, such as "video" for subtitles. */
  medium: nonEmptyText,
  tier: materialTierSchema,
  sourcePath: nonEmptyText,
  /** Of the file itself: what text it gives also depends on how it is read. Missing in older records. */
  sourceHash: z.string().optional(),
  /** The road by which the text was extracted. */
  via: nonEmptyText,
  extractor: nonEmptyText,
  ingestedAt: nonEmptyText,
  author: z.string().nullable(),
  lang: z.string().nullable(),
  originDate: z.string().nullable(),
  description: limitedText(MATERIAL_DESCRIPTION_MAX_CHARS).nullable().default(null),
  url: z.string().nullable().default(null),
});
export type MaterialProvenance = z.infer<typeof materialProvenanceSchema>;

export const materialChapterDetectionSchema = z.object({
  method: materialChapterMethodSchema,
  confidence: materialChapterConfidenceSchema,
  /** The labels of the heading formats that were met. */
  matchedFormats: z.array(z.string()),
  /** There were too many candidates to let a model choose the chapter starts. */
  llmCapped: z.boolean().optional(),
});
export type MaterialChapterDetection = z.infer<typeof materialChapterDetectionSchema>;

export const materialQualitySchema = z.object({
  /** The text can be used: it was neither scanned nor, as far as can be told, in another encoding. */
  ok: z.boolean(),
  /** The document holds pictures of pages and no text. */
  scanned: z.boolean(),
  nonUtf8: z.boolean(),
  parseNotes: z.array(z.string()),
  charCount: countFromZero,
  chapterDetection: materialChapterDetectionSchema,
});
export type MaterialQuality = z.infer<typeof materialQualitySchema>;

export const materialChapterSpanSchema = z.object({
  index: countFromZero,
  title: z.string().nullable(),
  ...textRange,
  confidence: materialChapterConfidenceSchema,
  method: materialChapterMethodSchema,
});
export type MaterialChapterSpan = z.infer<typeof materialChapterSpanSchema>;

export const materialChunkSpanSchema = z.object({
  chapterIndex: countFromZero,
  chunkIndex: countFromZero,
  ...textRange,
});
export type MaterialChunkSpan = z.infer<typeof materialChunkSpanSchema>;

/** An imported reference file with what is known of its extracted text. */
export const materialSchema = z.object({
  materialId: materialIdSchema,
  scope: z.enum(["project", "global"]),
  projectId: z.string().nullable(),
  /** Chooses the way in which the text is cut for the search index. */
  kind: nonEmptyText,
  name: nonEmptyText,
  format: materialFormatSchema,
  provenance: materialProvenanceSchema,
  quality: materialQualitySchema,
  chapters: z.array(materialChapterSpanSchema),
  chunkSpans: z.array(materialChunkSpanSchema),
  contentHash: contentHashSchema,
  status: materialStatusSchema,
});
export type Material = z.infer<typeof materialSchema>;

/** By the kind of a material. One whose kind is missing here stays out of the search index. */
export const MATERIAL_CHUNK_STRATEGIES: Readonly<Record<string, (chapter: string) => ChapterChunk[]>> = {
  prose: chunkChapter,
};
