import { z } from "zod";
import { countFromZero, unitInterval } from "../../record-rules/field-rules";
import { deconArcSchema } from "./arcs";

const notNegative = z.number().min(0);

/** All zero when there was nothing to measure. */
export const deconDistributionSchema = z.object({
  count: countFromZero,
  min: notNegative,
  avg: notNegative,
  max: notNegative,
  /** The deviation of the whole population. */
  sigma: notNegative,
});
export type DeconDistribution = z.infer<typeof deconDistributionSchema>;

/** Lists every label of its vocabulary, those that never occur with 0. */
const countsByLabel = z.record(z.string(), countFromZero);

/** Measured by code alone, so that no model invents figures. */
export const deconStatsPayloadSchema = z.object({
  book: z.object({
    chapterCount: countFromZero,
    charCount: countFromZero,
    chapterChars: deconDistributionSchema,
    highlightCount: countFromZero,
    highlightChars: deconDistributionSchema,
    /** Chapters from one highlight to the next. */
    highlightIntervalChapters: deconDistributionSchema,
    hooksByType: countsByLabel,
    transitionsByType: countsByLabel,
    emotionalBeatsByType: countsByLabel,
    infoGapByType: countsByLabel,
    foreshadowPlantedCount: countFromZero,
    foreshadowDensityPer10k: notNegative,
    expositionChars: deconDistributionSchema,
    /** Chapters from a hook to the next event that carries the plot. Hooks without one are left out. */
    hookToKernelChapterSpan: deconDistributionSchema,
  }),
  /** In the order of the arcs. */
  arcs: z.array(
    deconArcSchema.omit({ title: true, origin: true }).extend({
      chapterChars: deconDistributionSchema,
      hookCount: countFromZero,
      transitionCount: countFromZero,
      highlightCount: countFromZero,
      emotionalBeatCount: countFromZero,
      infoGapCount: countFromZero,
      foreshadowPlantedCount: countFromZero,
      /** Chapters by the phase that dominates them. */
      plotPhaseCounts: countsByLabel,
    }),
  ),
  styleStats: z.object({
    sentenceChars: deconDistributionSchema,
    paragraphChars: deconDistributionSchema,
    /** The share of lines that hold a Chinese quotation mark. */
    dialogueLineRatio: unitInterval,
  }),
});
export type DeconStatsPayload = z.infer<typeof deconStatsPayloadSchema>;
