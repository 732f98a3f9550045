/*
 * Turns stored providers into editable drafts and back, and tells whether a draft differs from
 * what is stored. `keyToDraft` makes texts of numbers and extra bodies, and `draftToKey` parses
 * them again and drops what is empty or belongs to the other protocol. The dirty checks use the
 * same text conversions on the stored side, so opening a provider changes nothing by itself.
 * `numToStr` and `draftNum` therefore have to stay a matching pair.
 */
import {
  type DiscoveredModel,
  MODEL_DEFAULT_FIELDS,
  MODEL_PRICING_FIELDS,
  type ModelCapability,
  type ModelDefaultField,
  type ModelDefaultRange,
  type ModelPricingField,
  type ModelProtocol,
  parseJson,
  type RedactedModelConfig,
  recordOf,
} from "@tessary/shared-contracts";

/** A provider as the window holds it. */
export type ProviderKey = RedactedModelConfig["keys"][number];

/** A provider while it is edited. Numbers are what the author typed, and the fields of both forms lie side by side. */
export interface KeyDraft {
  /** Missing until it is applied for the first time. */
  id?: string;
  name: string;
  protocol: ModelProtocol;
  /** Empty keeps the stored credential, which never comes to the window. */
  apiKey: string;
  baseUrl: string;
  cliExecutable: string;
  customHeaders: HeaderRow[];
  timeoutSeconds: string;
  streamingDisabled: boolean;
  /** Despite its name, true turns the check of the server's certificate off. */
  verifySsl: boolean;
  models: ModelEntryDraft[];
}

export interface HeaderRow {
  /** Stays while name and value are typed. */
  row: number;
  name: string;
  value: string;
}

export interface ModelEntryDraft {
  id: string;
  alias: string;
  capability: ModelCapability;
  enabled: boolean;
  defaults: Record<ModelDefaultField, string>;
  extraBody: string;
  pricing: Record<ModelPricingField, string>;
}

/**
 * One shared object: spread it and replace its lists, since pushing into them would change every
 * later empty draft.
 */
export const emptyKeyDraft: KeyDraft = {
  name: "",
  protocol: "openai-compatible",
  apiKey: "",
  baseUrl: "",
  cliExecutable: "",
  customHeaders: [],
  timeoutSeconds: "",
  streamingDisabled: false,
  verifySsl: false,
  models: [],
};

/**
 * Absent optional fields become "", false or an empty list. Header rows are sorted by name first
 * and then numbered from 0, which gives each a distinct `row`.
 */
export function keyToDraft(key: ProviderKey): KeyDraft {
  return {
    id: key.id,
    name: key.name,
    protocol: key.protocol,
    apiKey: key.apiKey,
    baseUrl: key.baseUrl ?? "",
    cliExecutable: key.cliExecutable ?? "",
    customHeaders: headerRows(key.customHeaders).map((header, row) => ({ row, ...header })),
    timeoutSeconds: numToStr(key.timeoutSeconds),
    streamingDisabled: key.streamingDisabled === true,
    verifySsl: key.verifySsl === true,
    models: key.models.map((model) => ({
      id: model.id,
      alias: model.alias,
      capability: model.capability,
      enabled: model.enabled,
      defaults: defaultsToDraft(model.defaults),
      extraBody: extraBodyToDraft(model.extraBody),
      pricing: pricingToDraft(model.pricing),
    })),
  };
}

/** Takes only the fields of the chosen form. What does not read as a number or an object is left out. */
export function draftToKey(draft: KeyDraft, fallbackId: string): ProviderKey {
  const isCli = draft.protocol === "antigravity-cli";
  const timeoutSeconds = draftNum(draft.timeoutSeconds);
  const customHeaders = draftCustomHeadersRecord(draft);
  // Optional fields are left out instead of being set to false or undefined, so an untouched
  // provider comes back in its stored form. Models with a blank id are dropped. `verifySsl` stands
  // outside the choice of protocol and holds for both.
  return {
    id: draft.id ?? fallbackId,
    name: draft.name.trim() || fallbackId,
    protocol: draft.protocol,
    ...(isCli
      ? { apiKey: "", cliExecutable: draft.cliExecutable.trim() }
      : {
          apiKey: draft.apiKey,
          baseUrl: draft.baseUrl.replace(/\/+$/, ""),
          ...(customHeaders && { customHeaders }),
          ...(timeoutSeconds !== undefined && { timeoutSeconds }),
          ...(draft.streamingDisabled && { streamingDisabled: true }),
        }),
    ...(draft.verifySsl && { verifySsl: true }),
    models: draft.models.filter(({ id }) => id.trim()).map((model) => draftToModel(model, isCli)),
  };
}

function draftToModel(model: ModelEntryDraft, isCli: boolean): DiscoveredModel {
  const id = model.id.trim();
  const defaults = draftDefaultsToSchema(model.defaults, isCli);
  const extraBody = isCli ? undefined : readExtraBody(model.extraBody);
  const pricing = draftPricingToSchema(model.pricing);
  // An alias left blank becomes the id. An extra body of "{}" is valid but is not written, just
  // like an empty text.
  return {
    id,
    alias: model.alias.trim() || id,
    capability: model.capability,
    enabled: model.enabled,
    ...(defaults && { defaults }),
    ...(extraBody && Object.keys(extraBody).length > 0 && { extraBody }),
    ...(pricing && { pricing }),
  };
}

/** Undefined for anything but a JSON object. */
export const readExtraBody = (text: string): DiscoveredModel["extraBody"] =>
  recordOf(parseJson(text)) as DiscoveredModel["extraBody"];

/**
 * Names are trimmed, values are kept as typed. If two rows have exactly the same name, the later
 * value wins, which is why `findKeyDraftIssue` reports duplicates.
 */
export function draftCustomHeadersRecord(draft: Pick<KeyDraft, "customHeaders">): Record<string, string> | undefined {
  const headers = draft.customHeaders.flatMap(({ name, value }) => (name.trim() ? [[name.trim(), value]] : []));
  return headers.length > 0 ? Object.fromEntries(headers) : undefined;
}

/** The texts that the form shows for what is stored. */
export const defaultsToDraft = (defaults: DiscoveredModel["defaults"]) => textsOf(MODEL_DEFAULT_FIELDS, defaults);
export const pricingToDraft = (pricing: DiscoveredModel["pricing"]) => textsOf(MODEL_PRICING_FIELDS, pricing);
/**
 * Computed while the module loads. That works because `textsOf` and `numToStr` are hoisted
 * functions; on this path they must not use a `const` declared further down, such as
 * `DECIMAL_FORM`.
 */
export const emptyModelDefaults = defaultsToDraft(undefined);
export const emptyModelPricing = pricingToDraft(undefined);

export const extraBodyToDraft = (body: DiscoveredModel["extraBody"]): string =>
  body && Object.keys(body).length > 0 ? JSON.stringify(body, null, 2) : "";

/**
 * For the command-line protocol just `contextWindow` is read. The draft itself keeps the other
 * texts, so switching the protocol back brings them into use again.
 */
export const draftDefaultsToSchema = (
  defaults: ModelEntryDraft["defaults"],
  isCli: boolean,
): DiscoveredModel["defaults"] => numbersOf(isCli ? ["contextWindow"] : MODEL_DEFAULT_FIELDS, defaults);
export const draftPricingToSchema = (pricing: ModelEntryDraft["pricing"]): DiscoveredModel["pricing"] =>
  numbersOf(MODEL_PRICING_FIELDS, pricing);

function textsOf<Field extends string>(
  fields: readonly Field[],
  numbers: Partial<Record<Field, number>> = {},
): Record<Field, string> {
  return Object.fromEntries(fields.map((field) => [field, numToStr(numbers[field])])) as Record<Field, string>;
}

/**
 * Fields that do not read as numbers are left out, and undefined is returned if none is left, so
 * callers can omit the whole object. "0" counts as a number and stays.
 */
function numbersOf<Field extends string>(
  fields: readonly Field[],
  texts: Readonly<Record<Field, string>>,
): Partial<Record<Field, number>> | undefined {
  const numbers = fields.flatMap((field) => {
    const number = draftNum(texts[field]);
    return number === undefined ? [] : [[field, number]];
  });
  return numbers.length > 0 ? (Object.fromEntries(numbers) as Partial<Record<Field, number>>) : undefined;
}

/** Without an exponent, which `draftNum` would not take back. */
export function numToStr(value: number | undefined): string {
  if (value === undefined) return "";
  // Small numbers print with an exponent: 1.5e-7 splits into "1.5" and "7".
  const [digits = "", exponent] = String(value).split("e-");
  if (!exponent) return digits;
  // The decimals needed are the exponent plus the digits after the point: for 1.5e-7 that is 7 + 1
  // = 8, giving "0.00000015". `toFixed` throws above 100, hence the cap.
  return value.toFixed(Math.min(Number(exponent) + (digits.split(".")[1]?.length ?? 0), 100));
}

/**
 * Takes a sign and a bare fraction such as ".5", but no exponent, separators or closing point.
 * `Number` alone would also accept "1e3", "0x10" and an empty text, which it reads as 0.
 */
const DECIMAL_FORM = /^[+-]?(\d+(\.\d+)?|\.\d+)$/;

export function draftNum(text: string): number | undefined {
  const typed = text.trim();
  const number = DECIMAL_FORM.test(typed) ? Number(typed) : Number.NaN;
  // Covers both the NaN of a refused text and the Infinity of a number with too many digits.
  return Number.isFinite(number) ? number : undefined;
}

/** Whether the draft holds anything that its stored provider, or an empty form, does not. */
export function isKeyDirty(draft: KeyDraft, stored: ProviderKey | undefined): boolean {
  if (!stored) {
    // Protocol and address are not looked at here, so a form in which just these were chosen can
    // be left without counting as changed.
    return Boolean(
      draft.name ||
        draft.apiKey ||
        draft.cliExecutable ||
        draft.customHeaders.length > 0 ||
        draft.models.length > 0 ||
        draft.timeoutSeconds.trim() ||
        draft.streamingDisabled ||
        draft.verifySsl,
    );
  }
  // Most texts are compared as typed, so an added blank counts. Models are compared by position,
  // which makes a new order a change too.
  return (
    draft.name !== stored.name ||
    draft.protocol !== stored.protocol ||
    draft.apiKey !== stored.apiKey ||
    draft.baseUrl !== (stored.baseUrl ?? "") ||
    draft.cliExecutable !== (stored.cliExecutable ?? "") ||
    draft.timeoutSeconds !== numToStr(stored.timeoutSeconds) ||
    draft.streamingDisabled !== (stored.streamingDisabled === true) ||
    draft.verifySsl !== (stored.verifySsl === true) ||
    headersDirty(draft.customHeaders, stored.customHeaders) ||
    draft.models.length !== stored.models.length ||
    draft.models.some((model, index) => isModelDirty(model, stored.models[index]))
  );
}

const isModelDirty = (draft: ModelEntryDraft, stored: DiscoveredModel | undefined): boolean =>
  !stored ||
  draft.id !== stored.id ||
  draft.alias !== stored.alias ||
  draft.capability !== stored.capability ||
  draft.enabled !== stored.enabled ||
  modelParamsDirty(draft, stored);

/**
 * Number fields are trimmed and then compared as text: "1 " equals a stored 1, but "1.0" does not.
 * The extra body is compared with its indented JSON, so new spacing alone counts as a change.
 */
export function modelParamsDirty(draft: ModelEntryDraft, stored: DiscoveredModel): boolean {
  const defaults = defaultsToDraft(stored.defaults);
  const pricing = pricingToDraft(stored.pricing);
  return (
    MODEL_DEFAULT_FIELDS.some((field) => draft.defaults[field].trim() !== defaults[field]) ||
    MODEL_PRICING_FIELDS.some((field) => draft.pricing[field].trim() !== pricing[field]) ||
    draft.extraBody !== extraBodyToDraft(stored.extraBody)
  );
}

/**
 * Both sides are sorted by name before they are compared in pairs, so the order of the rows does
 * not matter and rows without a name are ignored.
 */
export function headersDirty(rows: readonly HeaderRow[], stored: ProviderKey["customHeaders"]): boolean {
  const [typed, kept] = [normalizeDraftHeaders(rows), headerRows(stored)];
  return (
    typed.length !== kept.length ||
    typed.some(({ name, value }, index) => name !== kept[index]?.name || value !== kept[index]?.value)
  );
}

/** The rows that count, in the order in which stored headers are shown. */
export const normalizeDraftHeaders = (rows: readonly HeaderRow[]) =>
  rows
    .map(({ name, value }) => ({ name: name.trim(), value }))
    .filter(({ name }) => name)
    .sort(byName);

const headerRows = (headers: ProviderKey["customHeaders"] = {}) =>
  Object.entries(headers)
    .map(([name, value]) => ({ name, value }))
    .sort(byName);

const byName = (one: { name: string }, other: { name: string }) => one.name.localeCompare(other.name);

/** The first of key_001, key_002, … that is free. */
export function nextKeyId(keys: readonly { id: string }[]): string {
  const taken = new Set(keys.map(({ id }) => id));
  // The loop needs no upper limit, because a finite list of ids leaves a number free. With key_001
  // and key_003 taken it returns key_002.
  for (let number = 1; ; number++) {
    const id = `key_${String(number).padStart(3, "0")}`;
    if (!taken.has(id)) return id;
  }
}

export function formatParamRangeLabel({ min, max }: Pick<ModelDefaultRange, "min" | "max">): string {
  // The blanks around the dash keep it apart from a minus sign: "-1 – 1", but "0–1".
  return min < 0 ? `${min} – ${max}` : `${min}–${max}`;
}
