/*
 * Turns the free text of a model's reply into a checked piece of advice, or undefined.
 * `parseAdjudication` searches a whole reply and hands `tryParseAdjudication` to the search as the
 * test for a candidate; the latter also serves alone for text that is already cut out.
 */
import { z } from "zod";
import { bracketSpan, parseJson } from "../model-replies/json-candidates";
import { findInReply } from "../model-replies/reply-json";
import { trimmedText } from "../record-rules/field-rules";
import { validItems } from "../record-rules/valid-items";

/**
 * Used twice: to sift the options, then in a pair that fails when fewer than two are left.
 */
const adjudicationOptionSchema = z.object({ label: trimmedText, reason: trimmedText });

/** What the adjudicator advises on a chapter that was put before the author. */
const adjudicationSchema = z.object({
  analysis: trimmedText,
  recommendation: z
    .string()
    .trim()
    .toLowerCase()
    .pipe(z.enum(["accept", "revise"])),
  recommendationReason: z.string().trim().catch(""),
  /** The first two that say something. */
  options: z
    .array(z.unknown())
    .transform((options) => validItems(adjudicationOptionSchema, options).slice(0, 2))
    .pipe(z.tuple([adjudicationOptionSchema, adjudicationOptionSchema])),
});
export type Adjudication = z.infer<typeof adjudicationSchema>;

export function parseAdjudication(content: string): Adjudication | undefined {
  return findInReply(content, bracketSpan, tryParseAdjudication);
}

/**
 * A mismatch with the schema throws nothing, since `safeParse` then leaves `data` undefined. A
 * missing reason for the recommendation becomes empty instead of failing the whole.
 */
export function tryParseAdjudication(candidate: string): Adjudication | undefined {
  return adjudicationSchema.safeParse(parseJson(candidate)).data;
}
