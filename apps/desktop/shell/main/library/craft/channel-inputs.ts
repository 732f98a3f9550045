/*
 * Checks and normalises what craft requests send, and words each fault for the page. Small
 * builders for texts, ids, choices and remarks are put together into one schema per request. What
 * comes out is ready to use: most ids are trimmed, tags are cleaned, and blank remarks are
 * undefined.
 */
import {
  CRAFT_CARD_CATEGORY_VALUES,
  CRAFT_CARD_STATUSES,
  CRAFT_MERGE_REVIEW_ACTIONS,
  CRAFT_TEACHING_RANKS,
  CRAFT_TERM_STATUSES,
  craftCardIdSchema,
  craftMergeReviewIdSchema,
  craftTeachingIdSchema,
  craftTermIdSchema,
  isRecord,
  materialIdSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";

// What pages may ask about the craft. Of several faults the first one is told, in the order of the fields here.

const isBlank = (text: string) => text.trim() === "";

/**
 * The message is given twice so that a wrong type and a blank text read the same. The text itself
 * is not trimmed: " a " passes as it is.
 */
const unblankText = (message: string) => z.string(message).refine((text) => !isBlank(text), message);
const unblankTexts = (message: string) => z.array(unblankText(message), message);

/** An id that a request cannot do without. Blanks around it do not matter. */
const givenId = (field: string, id: z.ZodType<string>, form: string) =>
  z
    .string({ error: ({ input }) => (input === undefined ? `需要 ${field}` : `${field} 须为非空字符串`) })
    .trim()
    .min(1, `${field} 须为非空字符串`)
    .refine((text) => id.safeParse(text).success, `${field} 形态非法（须 ${form}）`);

/** An id that has to be sent exactly as it is. */
const exactId = (id: z.ZodType<string>, message: string) =>
  z
    .unknown()
    .refine((text) => id.safeParse(text).success, message)
    .transform(String);

/**
 * Missing and null both come out as undefined, which means no filter. A blank text is a fault
 * instead, because it is trimmed before its length is checked.
 */
const idToFilterBy = (field: string, id: z.ZodType<string>) =>
  z
    .string(`${field} 须为字符串`)
    .trim()
    .min(1, `${field} 须为非空字符串`)
    .refine((text) => id.safeParse(text).success, {
      // At most 32 characters of the input are quoted back, which keeps the message short.
      error: ({ input }) => `${field} 形态非法（${String(input).slice(0, 32)}）`,
    })
    .nullish()
    .transform((text) => text ?? undefined);

/** `allowed` is what the page's author reads of the values. */
const oneOf = <const Values extends readonly string[]>(field: string, values: Values, allowed = values.join("|")) =>
  z.enum(values, { error: ({ input }) => `${field} 须为 ${allowed}（收到：${String(input)}）` });

/**
 * Null, missing and blank remarks all become undefined, so later code has one case for "no
 * remark".
 */
const remark = (field: string) =>
  z
    .string(`${field} 须为字符串`)
    .nullish()
    .transform((text) => text?.trim() || undefined);

const cardId = givenId("cardId", craftCardIdSchema, "card-<12hex>");
/**
 * The message describes the allowed values in a phrase instead of listing them.
 */
const category = oneOf("category", CRAFT_CARD_CATEGORY_VALUES, "13 大类 slug 之一").optional();

/**
 * No query at all, or null, becomes {} and filters nothing; a text such as "all" is refused. Tags
 * lose surrounding blanks and one leading #, then blanks and duplicates go: ["#节奏", "节奏", " "]
 * becomes ["节奏"].
 */
export const cardListInput = z
  .object(
    {
      status: oneOf("status", CRAFT_CARD_STATUSES).optional(),
      category,
      termId: idToFilterBy("termId", craftTermIdSchema),
      tags: z
        .array(z.string("tags 须为字符串数组"), "tags 须为字符串数组")
        .transform((tags) => [...new Set(tags.map((tag) => tag.trim().replace(/^#/, "")).filter(Boolean))])
        .optional(),
      materialId: idToFilterBy("materialId", materialIdSchema),
      sort: oneOf("sort", ["confidence-asc", "updated-desc", "created-desc"]).optional(),
    },
    "入参须为对象",
  )
  .nullish()
  .transform((query) => query ?? {});

export const cardGetInput = z.object({ cardId }, "需要 cardId");

/**
 * Every part may be left out, so {} is valid here. An empty array passes too; only a blank element
 * is a fault.
 */
const claimPatch = z.object(
  {
    condensed: unblankText("claim.condensed 须为非空字符串").optional(),
    points: unblankTexts("claim.points 须为非空字符串数组").optional(),
    scenarios: unblankTexts("claim.scenarios 须为非空字符串数组").optional(),
    counterexamples: unblankTexts("claim.counterexamples 须为非空字符串数组").optional(),
  },
  "claim 须为对象",
);

/**
 * A patch needs one known field with a value: {} is refused, and so is an object with unknown keys
 * alone, since those are stripped before the check. { claim: {} } passes, because claim itself is
 * present.
 */
export const cardPatchInput = z.object(
  {
    cardId,
    patch: z
      .object(
        {
          title: unblankText("title 须为非空字符串").optional(),
          termId: exactId(craftTermIdSchema, "termId 形态非法（须 term-<8hex>）").optional(),
          tags: unblankTexts("tags 须为非空字符串数组").optional(),
          dispute: z.boolean("dispute 须为 boolean").optional(),
          claim: claimPatch.optional(),
        },
        "需要 patch 对象",
      )
      .refine((patch) => Object.values(patch).some((value) => value !== undefined), "patch 须至少含一个字段"),
  },
  "需要 cardId",
);

/**
 * A request may carry an action, a teaching's rank, or both. A rejectReason alone is refused, as
 * it belongs to an action.
 */
export const cardReviewInput = z
  .object(
    {
      cardId,
      action: oneOf("action", ["verify", "reject", "recover"]).optional(),
      rejectReason: remark("rejectReason"),
      teachingRank: z
        .object(
          {
            teachingId: exactId(craftTeachingIdSchema, "teachingRank.teachingId 形态非法（须 tea-<12hex>）"),
            rank: oneOf("teachingRank.rank", CRAFT_TEACHING_RANKS),
            note: remark("teachingRank.note"),
          },
          "teachingRank 须为对象",
        )
        .optional(),
    },
    "需要 cardId",
  )
  .refine(({ action, teachingRank }) => action ?? teachingRank, "action 与 teachingRank 至少其一");

/** Anything but an object asks for everything. */
const optionalObject = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.preprocess((input) => (isRecord(input) ? input : {}), z.object(shape));

/**
 * Sent without input, this parses to {}, but includeResolved: 1 is still a fault.
 */
export const mergeReviewListInput = optionalObject({
  includeResolved: z.boolean("includeResolved 须为 boolean").optional(),
});

/**
 * Unlike the other choices, a wrong action is not quoted back in the message.
 */
export const mergeReviewInput = z.object(
  {
    reviewId: givenId("reviewId", craftMergeReviewIdSchema, "mrev-<12hex>"),
    action: z.enum(CRAFT_MERGE_REVIEW_ACTIONS, "action 须为 merge|independent|dismiss"),
    note: remark("note"),
  },
  "需要 reviewId",
);

export const termListInput = optionalObject({
  status: oneOf("status", CRAFT_TERM_STATUSES).optional(),
  category,
});

export const termApprovalInput = z.object(
  { termId: givenId("termId", craftTermIdSchema, "term-<8hex>") },
  "需要 termId",
);

const TWO_TERMS = "需要 termId 与 mergeIntoTermId（term-<8hex> 形态）";
/**
 * Both ids share one message, so the reply does not tell which of them was wrong. Blanks around an
 * id are a fault here, while the approval above trims them.
 */
const eitherTerm = exactId(craftTermIdSchema, TWO_TERMS);
export const termMergeInput = z.object({ termId: eitherTerm, mergeIntoTermId: eitherTerm }, TWO_TERMS);
