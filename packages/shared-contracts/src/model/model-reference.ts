import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

/** Names a configured model. Key and model "default" together mean: the first enabled model of the first key with one. */
export const modelRefSchema = z.object({ keyId: nonEmptyText, modelId: nonEmptyText });
export type ModelRef = z.infer<typeof modelRefSchema>;

export const thinkingLevelSchema = z.enum(["auto", "off", "low", "medium", "high", "max", "custom"]);
export type ThinkingLevel = z.infer<typeof thinkingLevelSchema>;

/** How much a model thinks before it answers. Without one the vendor's default applies, as with "auto". */
export const thinkingControlSchema = z
  .object({
    level: thinkingLevelSchema,
    /** A vendor's tier name, or a budget in tokens written as digits. */
    custom: nonEmptyText.optional(),
  })
  .refine((control) => control.level !== "custom" || control.custom !== undefined, {
    path: ["custom"],
    error: "thinking.custom is required when thinking.level is 'custom'",
  });
export type ThinkingControl = z.infer<typeof thinkingControlSchema>;

export const modelCapabilitySchema = z.enum(["text", "image", "video", "embedding", "rerank"]);
export type ModelCapability = z.infer<typeof modelCapabilitySchema>;

export const modelProtocolSchema = z.enum(["openai-compatible", "anthropic-compatible", "antigravity-cli"]);
export type ModelProtocol = z.infer<typeof modelProtocolSchema>;
