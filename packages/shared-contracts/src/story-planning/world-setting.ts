import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

const texts = z.array(z.string()).default([]);

/**
 * The frame of the story's world. Places, rules, powers, taboos and visual language are setting cards today; their
 * lists stay here so that older documents read unchanged.
 */
export const worldSettingSchema = z.object({
  premise: z.string().optional(),
  era: z.string().optional(),
  /** What never happens in this story. How something works is told by a rule card instead. */
  world_constitution: z.array(z.string()).optional(),
  locations: z
    .array(z.object({ id: nonEmptyText, name: nonEmptyText, description: z.string().optional() }))
    .default([]),
  rules: texts,
  power_structures: texts,
  taboos: texts,
  visual_language: texts,
  tone_rules: texts,
  open_questions: texts,
});
export type WorldSetting = z.infer<typeof worldSettingSchema>;
