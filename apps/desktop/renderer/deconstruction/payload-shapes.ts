/*
 * Guards that narrow unknown stored payloads to the shapes the pages draw. Each returns a plain
 * yes or no without changing or repairing the value, and the larger guards are built from smaller
 * ones down to single fields. A payload fails as a whole if one of its parts does.
 */
import { type DeconDistribution, type DeconStatsPayload, isFilledText, isRecord } from "@tessary/shared-contracts";

// Products arrive as they were stored, maybe by an older version: a page shows only those of a shape it can draw.

export interface DeconFindingsLike {
  findings: {
    insight: string;
    elaboration: string;
    evidence: { paraRange: { start: number; end: number }; quote: string }[];
    craftHint?: { category?: unknown } | null;
  }[];
  synthesis: string;
}

/**
 * An empty list passes, as does an empty synthesis, while one malformed finding rejects the whole
 * payload.
 */
export const isDeconFindingsLike = (value: unknown): value is DeconFindingsLike =>
  isRecord(value) &&
  typeof value.synthesis === "string" &&
  Array.isArray(value.findings) &&
  value.findings.every(isFinding);

/**
 * At least one piece of evidence is required. A craftHint of null passes because its typeof is
 * "object"; the category inside is not looked at, which is why its type stays unknown.
 */
const isFinding = (value: unknown) =>
  isRecord(value) &&
  typeof value.insight === "string" &&
  typeof value.elaboration === "string" &&
  Array.isArray(value.evidence) &&
  value.evidence.length > 0 &&
  value.evidence.every(isEvidence) &&
  (value.craftHint === undefined || typeof value.craftHint === "object");

const isEvidence = (value: unknown) =>
  isRecord(value) &&
  typeof value.quote === "string" &&
  isRecord(value.paraRange) &&
  typeof value.paraRange.start === "number" &&
  typeof value.paraRange.end === "number";

export interface DeconStylePayloadLike {
  sections: Record<string, string>;
  bookTitle: string | null;
  materialId: string;
}

/**
 * Three sections must exist, further ones may, and all of them have to be filled texts. A
 * bookTitle of null is accepted, but undefined is not.
 */
export const isDeconStylePayloadLike = (value: unknown): value is DeconStylePayloadLike =>
  isRecord(value) &&
  isRecord(value.sections) &&
  Object.values(value.sections).every(isFilledText) &&
  ["stats", "excerpt", "appendix"].every((key) => Object.hasOwn(value.sections as object, key)) &&
  (value.bookTitle === null || typeof value.bookTitle === "string") &&
  typeof value.materialId === "string";

/**
 * Vouches for a record and nothing about its fields, so a caller has to check those before use.
 */
export const isDeconCanonPayloadLike = isRecord;

/**
 * Number.isFinite does not convert its argument, so "1", NaN and a missing measure all fail.
 */
export const isDeconDistributionLike = (value: unknown): value is DeconDistribution =>
  isRecord(value) && ["count", "min", "avg", "max", "sigma"].every((measure) => Number.isFinite(value[measure]));

/**
 * Both ends of the range are allowed, and NaN fails the comparisons. A percentage made from the
 * ratio thus stays within 0 to 100.
 */
export const isDeconStyleStatsLike = (value: unknown): value is DeconStatsPayload["styleStats"] =>
  isRecord(value) &&
  isDeconDistributionLike(value.sentenceChars) &&
  isDeconDistributionLike(value.paragraphChars) &&
  typeof value.dialogueLineRatio === "number" &&
  value.dialogueLineRatio >= 0 &&
  value.dialogueLineRatio <= 1;
