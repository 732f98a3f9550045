import type { ModelRef } from "../model/model-reference";
import type { CreativeFieldKey } from "../project-document/creative-fields";
import type { FieldPatchEntry } from "../project-document/field-patches";

export type FieldVersions = Partial<Record<CreativeFieldKey, number>>;

/** What the model is told of the story beside the chapter itself: values of the project document, as they are stored. */
export interface StorySyncContext {
  chapterId?: string;
  chapterNumber?: number;
  novelTitle?: string;
  creativeBrief?: unknown;
  worldSetting?: unknown;
  assetCards?: unknown;
  /** The names of the cards that are not shown, by their type. */
  otherCards?: unknown;
  relationshipGraph?: unknown;
  episodeOutlines?: unknown;
  growthCurve?: unknown;
  pacingCurve?: unknown;
  emotionCurve?: unknown;
  fieldVersions?: FieldVersions;
}

/** Asks one model what a freshly written chapter changes in the story's plan. */
export interface StorySyncRequest {
  ref: ModelRef;
  runId: string;
  chapterId: string;
  /** The chapter as it was drafted. */
  candidate: unknown;
  context?: StorySyncContext;
  /** Proposals for a field that has moved past its version here are dropped. */
  fieldVersions?: FieldVersions;
}

export interface StorySyncAnswer {
  /** Proposals only: whoever asked applies them. */
  patches: FieldPatchEntry[];
  summary: string;
  /** The model was of no use, for the reason in the summary, and the page goes by its own rules. */
  fallbackToRules: boolean;
}
