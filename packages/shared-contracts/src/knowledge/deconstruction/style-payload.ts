import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { materialIdSchema } from "../identifiers";
import { deconSpanSchema } from "./book-facts";

/** The sections of a style card in their order. */
export const DECON_STYLE_SECTION_KEYS = [
  "voice",
  "stats",
  "syntax",
  "narrative",
  "dialogue",
  "description",
  "imagery",
  "emotion",
  "info",
  "character",
  "expectation",
  "prohibitions",
  "excerpt",
  "appendix",
] as const;
export const deconStyleSectionKeySchema = z.enum(DECON_STYLE_SECTION_KEYS);
export type DeconStyleSectionKey = z.infer<typeof deconStyleSectionKeySchema>;

/** By these the style card knows its sections again. */
export const DECON_STYLE_SECTION_HEADINGS: Record<DeconStyleSectionKey, string> = {
  voice: "## ① 声音画像",
  stats: "## ② 机械统计",
  syntax: "## ③ 句法与文字节奏",
  narrative: "## ④ 叙事节奏",
  dialogue: "## ⑤ 对话",
  description: "## ⑥ 描写的取舍",
  imagery: "## ⑦ 意象与比喻思维",
  emotion: "## ⑧ 情绪手法",
  info: "## ⑨ 信息处理",
  character: "## ⑩ 人物呈现法",
  expectation: "## ⑪ 期待管理",
  prohibitions: "## ⑫ 禁则",
  excerpt: "## ⑬ 节选（few-shot）",
  appendix: "## ⑭ 原文附录",
};

export const deconStylePayloadSchema = z
  .object({
    sections: z.partialRecord(deconStyleSectionKeySchema, nonEmptyText),
    /** Where the excerpt stands in the novel. */
    excerptAnchors: z.array(deconSpanSchema).min(1),
    bookTitle: nonEmptyText.nullable(),
    materialId: materialIdSchema,
  })
  // Code writes these three; a model that fails can only cost the others.
  .refine(({ sections }) => sections.stats && sections.excerpt && sections.appendix, {
    error: "纯代码三节（stats/excerpt/appendix）必出——确定性产物不缺省",
  });
export type DeconStylePayload = z.infer<typeof deconStylePayloadSchema>;
