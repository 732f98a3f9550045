import { z } from "zod";
import { countFromZero, nonEmptyText, unitInterval } from "../record-rules/field-rules";

const amount = z.number().min(0);

/** How many lengths fall into one stretch of the scale. */
export const styleStatsBucketSchema = z.object({
  label: nonEmptyText,
  count: countFromZero,
  ratio: amount,
});
export type StyleStatsBucket = z.infer<typeof styleStatsBucketSchema>;

/** Two characters that stand side by side again and again: a rough stand-in for a word. */
export const styleStatsBigramSchema = z.object({
  text: z.string().min(2),
  count: z.number().int().min(1),
});
export type StyleStatsBigram = z.infer<typeof styleStatsBigramSchema>;

/** What can be counted of an author's style. */
export const styleStatsSchema = z.object({
  /** Without white space, with punctuation. */
  totalChars: countFromZero,
  /** Lengths in characters without punctuation. */
  clause: z.object({
    count: countFromZero,
    medianLength: amount,
    meanLength: amount,
    minLength: amount,
    maxLength: amount,
    histogram: z.array(styleStatsBucketSchema),
  }),
  /** Lengths in characters with punctuation. */
  paragraph: z.object({
    count: countFromZero,
    meanLength: amount,
    histogram: z.array(styleStatsBucketSchema),
    singleSentenceRatio: unitInterval,
  }),
  /** The share of paragraphs that open with a quotation mark. */
  dialogueLineRatio: unitInterval,
  punctuationPerKilo: z.object({
    exclamation: amount,
    question: amount,
    ellipsis: amount,
    dash: amount,
  }),
  /** The most frequent first. */
  topBigrams: z.array(styleStatsBigramSchema),
});
export type StyleStats = z.infer<typeof styleStatsSchema>;
