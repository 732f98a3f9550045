/*
 * Flattens a key and its models into the named lines of one file, where nesting becomes a dotted
 * path such as `models.0.alias`. Most optional values get no line when they are unset, so a reader
 * has to take a missing line as the default.
 */
import {
  type ApiKeyEntry,
  type DiscoveredModel,
  flatQuoted,
  flatText,
  MODEL_DEFAULT_FIELDS,
  MODEL_PRICING_FIELDS,
} from "@tessary/shared-contracts";
import type { NewFlatLines } from "../../ground/flat-file";

/** The file of a key. `storedApiKey` is its credential in the form in which it may lie on a disk. */
export function keyFileLines(key: ApiKeyEntry, storedApiKey: string): NewFlatLines {
  const lines: NewFlatLines = new Map();
  lines.set("id", flatText(key.id));
  lines.set("name", flatText(key.name));
  lines.set("protocol", key.protocol);
  // For this protocol no endpoint line is written, so a `storedApiKey` passed along with it is
  // dropped.
  if (key.protocol !== "antigravity-cli") addEndpoint(lines, key, storedApiKey);
  else if (key.cliExecutable) lines.set("cliExecutable", flatText(key.cliExecutable));
  if (key.verifySsl) lines.set("verifySsl", true);
  // The number is the model's place in the list: removing the first model turns `models.1` into
  // `models.0`, so the lines have to be built anew as a whole.
  for (const [index, model] of key.models.entries()) addModel(lines, `models.${index}`, model);
  return lines;
}

function addEndpoint(lines: NewFlatLines, key: ApiKeyEntry, storedApiKey: string): void {
  lines.set("baseUrl", flatText(key.baseUrl ?? ""));
  // Takes the separate argument, since `key.apiKey` may hold the credential in the clear.
  lines.set("apiKey", flatText(storedApiKey));
  for (const [name, value] of Object.entries(key.customHeaders ?? {})) {
    lines.set(`headers.${name}`, flatQuoted(value));
  }
  if (key.timeoutSeconds !== undefined) lines.set("timeoutSeconds", key.timeoutSeconds);
  if (key.streamingDisabled) lines.set("streamingDisabled", true);
}

function addModel(lines: NewFlatLines, prefix: string, model: DiscoveredModel): void {
  lines.set(`${prefix}.id`, flatText(model.id));
  lines.set(`${prefix}.capability`, model.capability);
  lines.set(`${prefix}.alias`, flatText(model.alias));
  lines.set(`${prefix}.enabled`, model.enabled);
  addNumbers(lines, `${prefix}.defaults`, MODEL_DEFAULT_FIELDS, model.defaults);
  // An empty object leaves no line; any other goes into a single line as JSON, whatever its depth.
  if (model.extraBody && Object.keys(model.extraBody).length > 0) {
    lines.set(`${prefix}.extraBody`, flatQuoted(JSON.stringify(model.extraBody)));
  }
  addNumbers(lines, `${prefix}.pricing`, MODEL_PRICING_FIELDS, model.pricing);
}

function addNumbers<Field extends string>(
  lines: NewFlatLines,
  prefix: string,
  fields: readonly Field[],
  numbers: Partial<Record<Field, number>> = {},
): void {
  for (const field of fields) {
    const value = numbers[field];
    // Compared with undefined so that a 0 is still written.
    if (value !== undefined) lines.set(`${prefix}.${field}`, value);
  }
}
