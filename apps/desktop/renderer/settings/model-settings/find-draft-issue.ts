/*
 * Finds the first problem in a provider draft and returns it as a text key with the values for
 * that text. Headers are checked first, then each model in order, then the timeout. Each group
 * hands its checks to `firstOf` or returns at its first hit, and all number fields end in
 * `findNumberIssue`. Parsing is shared with `key-draft`, so a text is judged by the same reading
 * that is used when the draft is applied.
 */
import {
  customHeaderNameSchema,
  KEY_TIMEOUT_SECONDS_RANGE,
  MODEL_DEFAULT_FIELDS,
  MODEL_DEFAULT_RANGES,
  MODEL_PRICING_FIELDS,
  MODEL_PRICING_RANGE,
  type ModelDefaultRange,
} from "@tessary/shared-contracts";
import type { TextValues } from "../../locales/translate";
import { draftNum, type HeaderRow, type KeyDraft, type ModelEntryDraft, readExtraBody } from "./key-draft";

/** Why a draft cannot be applied, as the key of a text. */
export interface KeyDraftIssue {
  key: string;
  values: TextValues;
}

/** The first thing that would be refused or lost, also in fields that the chosen protocol hides. */
export function findKeyDraftIssue(draft: KeyDraft): KeyDraftIssue | undefined {
  // The checks are wrapped in functions so that `firstOf` can stop early. Their order decides
  // which issue the author sees first.
  const issues = [
    () => findHeaderIssue(draft.customHeaders),
    ...draft.models.map((model) => () => findModelIssue(model)),
    () => findTimeoutIssue(draft),
  ];
  return firstOf(issues);
}

/** They are looked for one after another, until there is one. */
function firstOf(checks: readonly (() => KeyDraftIssue | undefined)[]): KeyDraftIssue | undefined {
  for (const check of checks) {
    const issue = check();
    if (issue) return issue;
  }
  return undefined;
}

function findHeaderIssue(rows: readonly HeaderRow[]): KeyDraftIssue | undefined {
  const seen = new Set<string>();
  for (const row of rows) {
    const name = row.name.trim();
    // A row without a name is skipped, as `draftCustomHeadersRecord` leaves it out too.
    if (!name) continue;
    if (!customHeaderNameSchema.safeParse(name).success) {
      return { key: "settings.customHeaderNameInvalid", values: { name } };
    }
    // Names are compared in lower case because HTTP header names ignore case: "X-Tag" followed by
    // "x-tag" is a duplicate.
    if (seen.has(name.toLowerCase())) return { key: "settings.customHeaderNameDuplicate", values: { name } };
    seen.add(name.toLowerCase());
  }
  return undefined;
}

function findModelIssue({ id: model, defaults, pricing, extraBody }: ModelEntryDraft): KeyDraftIssue | undefined {
  return firstOf([
    ...MODEL_DEFAULT_FIELDS.map((field) => () => {
      const range = MODEL_DEFAULT_RANGES[field];
      // Whole-number fields use one text for both faults, so "0.5" and "0" tokens give the same
      // key.
      const outside = range.integer ? "settings.modelParamIntegerInvalid" : "settings.modelParamRangeInvalid";
      return findNumberIssue(defaults[field], range, { model, field }, outside);
    }),
    ...MODEL_PRICING_FIELDS.map((field) => () => {
      const range = { ...MODEL_PRICING_RANGE, integer: false };
      return findNumberIssue(pricing[field], range, { model, field }, "settings.pricingRangeInvalid");
    }),
    () =>
      extraBody.trim() && !readExtraBody(extraBody)
        ? { key: "settings.extraBodyInvalid", values: { model } }
        : undefined,
  ]);
}

function findTimeoutIssue({ timeoutSeconds, name, id = "" }: KeyDraft): KeyDraftIssue | undefined {
  // Whole seconds are required, and that is tested before the limits: ".5" reports the integer
  // text, while "86401" reports the range text.
  const range = { ...KEY_TIMEOUT_SECONDS_RANGE, integer: true };
  const place = { model: name || id, field: "timeoutSeconds" };
  return findNumberIssue(timeoutSeconds, range, place, "settings.modelParamRangeInvalid");
}

/** An empty field is never wrong. */
function findNumberIssue(
  text: string,
  { min, max, integer }: ModelDefaultRange,
  place: { model: string; field: string },
  outsideRangeKey: string,
): KeyDraftIssue | undefined {
  if (!text.trim()) return undefined;
  const number = draftNum(text);
  if (number === undefined) return { key: "settings.modelParamNumberInvalid", values: place };
  if (integer && !Number.isInteger(number)) return { key: "settings.modelParamIntegerInvalid", values: place };
  if (number < min || number > max) return { key: outsideRangeKey, values: { ...place, min, max } };
  return undefined;
}
