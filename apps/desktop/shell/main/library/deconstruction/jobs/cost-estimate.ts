import {
  DECON_CANON_DOMAINS,
  DECON_P4_GRANULARITY,
  type DeconTier,
  deconChaptersRead,
  type TaskModelSlot,
} from "@tessary/shared-contracts";
import { craftDimensionsOf } from "./dimension-choice";

/** Of Chinese text that a call reads. */
export const DECON_CHARS_PER_TOKEN = 1.7;
/** What a model that thinks takes, compared to one that does not. */
export const DECON_THINKING_TOKEN_FACTOR = 1.5;
const DECON_ARC_CHARS = 60_000;
const DECON_P5_SCENES_PER_CHAPTER = 0.3;
const DECON_P6_CANDIDATES_PER_ARC_DIM = 3;

/** Tokens by call, with the reply. The text that is read comes on top where a chapter is meant. */
const TOKENS = {
  dictionary: 6000,
  chapterFacts: 4000,
  chapterFactsContext: 2500,
  entities: 12_000,
  canonDomain: 9000,
  chapterLabels: 2200,
  findingsOfChapter: 2500,
  findingsOfArc: 18_000,
  styleOfArc: 2500,
  styleFixed: 6000,
  bookReading: 20_000,
  chapterReview: 1500,
  sceneAnnotation: 6000,
  craftCard: 1600,
};

export interface DeconBookSize {
  chapterCount: number;
  charCount: number;
}

/** The kinds of model that a deconstruction asks. */
export type DeconTaskSlot = Extract<TaskModelSlot, "extraction" | "review-judge" | "writer-draft">;

export interface DeconEstimateInput {
  tier: DeconTier;
  dimensions: readonly string[];
  stats: DeconBookSize;
  /** Results that the job takes over, and does not pay for. */
  p1Reusable: { p1a: boolean; p1b: boolean; p1c: boolean };
  /** By how much the model of a slot takes more tokens than one that does not think. */
  thinkingBySlot?: Partial<Record<DeconTaskSlot, number>>;
}

/** In tokens, by pass id. */
export interface DeconEstimate {
  totalTokens: number;
  byPass: Record<string, number>;
}

export const estimateDeconArcCount = ({ charCount }: Pick<DeconBookSize, "charCount">): number =>
  Math.max(1, Math.round(charCount / DECON_ARC_CHARS));

/** The kind of model that a pass asks. Undefined for one that asks none. */
export function estimateSlotForPass(pass: string): DeconTaskSlot | undefined {
  if (pass.startsWith("p4:")) return pass === "p4:style" ? "writer-draft" : "review-judge";
  return SLOT_BY_PASS.get(pass);
}

const SLOT_BY_PASS: ReadonlyMap<string, DeconTaskSlot> = new Map([
  ["p1a", "extraction"],
  ["p1b", "extraction"],
  ["p3a", "extraction"],
  ["p6", "extraction"],
  ["p1c", "review-judge"],
  ["p2", "review-judge"],
  ["p5:book_reading", "writer-draft"],
  ["p5:chapter_review", "writer-draft"],
  ["p5:scene_annotation", "writer-draft"],
]);

/** What the author may expect a job to take, in the order of its passes. */
export function estimateDeconCost(input: DeconEstimateInput): DeconEstimate {
  const byPass: Record<string, number> = {};
  for (const [pass, tokens] of tokensByPass(input)) {
    const slot = estimateSlotForPass(pass);
    const factor = slot && input.thinkingBySlot?.[slot];
    byPass[pass] = factor !== undefined && factor > 0 ? Math.round(Math.round(tokens) * factor) : Math.round(tokens);
  }
  return { totalTokens: Object.values(byPass).reduce((sum, tokens) => sum + tokens, 0), byPass };
}

function* tokensByPass({ tier, dimensions, stats, p1Reusable }: DeconEstimateInput): Generator<[string, number]> {
  const chapters = Math.max(0, stats.chapterCount);
  const charsOfChapter = chapters > 0 ? stats.charCount / chapters : stats.charCount;
  const textOfChapter = Math.max(0, charsOfChapter) / DECON_CHARS_PER_TOKEN;
  const arcs = estimateDeconArcCount(stats);

  if (!p1Reusable.p1a) yield ["p1a", TOKENS.dictionary];
  if (!p1Reusable.p1b) yield ["p1b", chapters * (TOKENS.chapterFacts + TOKENS.chapterFactsContext + textOfChapter)];
  if (!p1Reusable.p1c) yield ["p1c", TOKENS.entities];
  yield ["p2", DECON_CANON_DOMAINS.length * TOKENS.canonDomain];
  yield ["p3a", chapters * (TOKENS.chapterLabels + textOfChapter)];
  yield ["p5:book_reading", TOKENS.bookReading];
  if (dimensions.includes("style")) yield ["p4:style", arcs * TOKENS.styleOfArc + TOKENS.styleFixed];

  const craft = craftDimensionsOf(dimensions);
  if (craft.length === 0) return;
  for (const dim of craft) {
    const faces = DECON_P4_GRANULARITY[dim] ?? [];
    const chaptersRead = deconChaptersRead(dim, chapters);
    const ofChapters = faces.includes("chapter") ? chaptersRead * (TOKENS.findingsOfChapter + textOfChapter) : 0;
    const ofArcs = faces.includes("arc") ? arcs * TOKENS.findingsOfArc : 0;
    yield [`p4:${dim}`, ofChapters + ofArcs];
  }
  yield ["p5:chapter_review", chapters * TOKENS.chapterReview];
  yield ["p6", craft.length * arcs * DECON_P6_CANDIDATES_PER_ARC_DIM * TOKENS.craftCard];
  if (tier !== "deep") return;
  const scenes = Math.max(1, Math.round(chapters * DECON_P5_SCENES_PER_CHAPTER));
  yield ["p5:scene_annotation", scenes * TOKENS.sceneAnnotation];
}
