import { z } from "zod";
import { bracketSpan, parseJson } from "../../model-replies/json-candidates";
import { findInReply } from "../../model-replies/reply-json";
import { nonEmptyText, trimmedText } from "../../record-rules/field-rules";
import { givenFields } from "../../record-rules/given-fields";
import { validItems } from "../../record-rules/valid-items";
import type { VocabularyEntry } from "../../record-rules/vocabulary";

/** How a change can reach a scene that nobody touched. */
export const IMPACT_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "conflict", gloss: "冲突：改动与既有正文/状态直接矛盾（如角色已死但后文活着）" },
  { value: "contradiction", gloss: "矛盾：改动与设定/结构字段不自洽（如能力上限被改但已有超越场景）" },
  { value: "stale-derivative", gloss: "过时派生：改动让下游派生数据失效（如规则改了但依赖它的场景未更新）" },
  { value: "opportunity", gloss: "机会：改动创造了新的创作可能（如新设定可丰富后续场景）" },
  { value: "no-impact", gloss: "无影响：改动经诊断不影响该候选场（L2 判实际无冲突）" },
  { value: "no-events", gloss: "无实际轨数据：该场无 world state events，无法诊断实际影响（degraded）" },
];

export function formatImpactTypeVocab(): string {
  return IMPACT_TYPE_VOCAB.map(({ value, gloss }) => `- ${value}：${gloss}`).join("\n");
}

/** A scene or line by its id, or a creative field by its key. */
export const rippleImpactTargetSchema = z.object({
  kind: z.enum(["scene", "line", "field"]),
  id: nonEmptyText,
});
export type RippleImpactTarget = z.infer<typeof rippleImpactTargetSchema>;

export const rippleImpactFindingSchema = z.object({
  /** For routing and statistics; `message` is what the author reads. */
  code: nonEmptyText,
  severity: z.enum(["error", "warning", "info"]),
  impactType: nonEmptyText,
  message: nonEmptyText,
  targets: z.array(rippleImpactTargetSchema).min(1),
  suggestion: z.string().optional(),
  /** Data was missing; no model judged this. */
  degraded: z.boolean().optional(),
});
export type RippleImpactFinding = z.infer<typeof rippleImpactFindingSchema>;

/** What a change does to the rest of the story. Without findings it does nothing. */
export const rippleImpactReportSchema = z.object({
  findings: z.array(rippleImpactFindingSchema),
  summary: z.string(),
  degraded: z.boolean(),
  degradationNote: z.string().optional(),
});
export type RippleImpactReport = z.infer<typeof rippleImpactReportSchema>;

// The same records as a model writes them: blanks around texts are cut off, and a bad detail is left out.
const repliedTarget = z.object({
  kind: z.string().trim().pipe(rippleImpactTargetSchema.shape.kind),
  id: trimmedText,
});
const repliedFinding = z
  .object({
    code: trimmedText,
    severity: z.string().trim().pipe(rippleImpactFindingSchema.shape.severity),
    impactType: trimmedText,
    message: trimmedText,
    targets: z
      .unknown()
      .transform((targets) => validItems(repliedTarget, targets))
      .refine((targets) => targets.length > 0),
    suggestion: trimmedText.optional().catch(undefined),
    degraded: z.boolean().optional().catch(undefined),
  })
  .transform(givenFields);
const repliedReport = z
  .object({
    findings: z
      .unknown()
      .optional()
      .transform((findings) => validItems(repliedFinding, findings)),
    summary: trimmedText,
    degraded: z.boolean().catch(false),
    degradationNote: trimmedText.optional().catch(undefined),
  })
  .transform(givenFields);

export function parseRippleImpacts(content: string): RippleImpactReport | undefined {
  return findInReply(content, bracketSpan, tryParseRippleImpacts);
}

export function tryParseRippleImpacts(candidate: string): RippleImpactReport | undefined {
  return repliedReport.safeParse(parseJson(candidate)).data;
}
