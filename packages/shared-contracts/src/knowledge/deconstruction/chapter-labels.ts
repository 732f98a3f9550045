import { z } from "zod";
import { nonEmptyText, unitInterval } from "../../record-rules/field-rules";
import { deconSpanSchema } from "./book-facts";

/** What makes a reader turn the page. */
export const DECON_HOOK_TYPES = [
  "被迫压力钩",
  "排行贪欲钩",
  "人物情感钩",
  "人前显圣钩",
  "全村希望钩",
  "解决能力钩",
  "外挂神器钩",
  "未知悬疑钩",
  "方法掌控钩",
  "信息前置钩",
  "信息预期钩",
] as const;
export const DECON_HOOK_LABEL_TYPES = [...DECON_HOOK_TYPES, "other"] as const;
export const deconHookLabelTypeSchema = z.enum(DECON_HOOK_LABEL_TYPES);
export type DeconHookLabelType = z.infer<typeof deconHookLabelTypeSchema>;

/** Three of each family: obstacles on the way, goals overturned, characters in contrast. */
export const DECON_TRANSITION_TYPES = [
  "阻碍转折",
  "方法转折",
  "误导转折",
  "偏差转折",
  "反差转折",
  "规则转折",
  "目的转折",
  "人物转折",
  "动态转折",
] as const;
export const DECON_TRANSITION_LABEL_TYPES = [...DECON_TRANSITION_TYPES, "other"] as const;
export const deconTransitionLabelTypeSchema = z.enum(DECON_TRANSITION_LABEL_TYPES);
export type DeconTransitionLabelType = z.infer<typeof deconTransitionLabelTypeSchema>;

export const DECON_EMOTIONAL_BEATS = ["拉扯", "推动", "上行", "下行", "起伏", "持续动态", "层层递进"] as const;
export const deconEmotionalBeatSchema = z.enum(DECON_EMOTIONAL_BEATS);
export type DeconEmotionalBeat = z.infer<typeof deconEmotionalBeatSchema>;

export const DECON_PLOT_PHASES = ["拉仇恨", "积蓄", "释放", "落袋为安"] as const;
export const deconPlotPhaseSchema = z.enum(DECON_PLOT_PHASES);
export type DeconPlotPhase = z.infer<typeof deconPlotPhaseSchema>;

export const deconChapterLabelsSchema = z.object({
  hooks: z.array(z.object({ type: deconHookLabelTypeSchema, span: deconSpanSchema })),
  transitions: z.array(z.object({ type: deconTransitionLabelTypeSchema, span: deconSpanSchema })),
  emotionalBeats: z.array(z.object({ beat: deconEmotionalBeatSchema, span: deconSpanSchema })),
  /** Null when none dominates the chapter. */
  plotPhase: deconPlotPhaseSchema.nullable(),
  /** The moments that satisfy the reader. */
  highlightSpans: z.array(deconSpanSchema),
  /** Passages that explain the setting. */
  expositionSpans: z.array(deconSpanSchema),
  /** Whether a new arc may begin here. */
  arcBoundary: z
    .object({ isCandidate: z.boolean(), confidence: unitInterval, signal: nonEmptyText.optional() })
    .nullable(),
});
export type DeconChapterLabels = z.infer<typeof deconChapterLabelsSchema>;
