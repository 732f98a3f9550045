/*
 * Builds one key entry from the flat lines of a key file. The id is settled first, because the
 * warnings and the lookup of the credential both need it; headers, timeout and models are then
 * read and checked separately, so that one bad line does not cost the key. The smaller readers for
 * id, protocol and stored credential also serve the reading of older profiles, which keeps both
 * forms to the same defaults.
 */
import {
  type ApiKeyEntry,
  BLOCKED_CUSTOM_HEADER_NAMES,
  customHeaderNameSchema,
  customHeaderValueSchema,
  KEY_TIMEOUT_SECONDS_RANGE,
  type ModelProtocol,
  modelProtocolSchema,
} from "@tessary/shared-contracts";
import { type FlatLines, givenText, isTrue, type WarnOfLine } from "../../ground/flat-file";
import { readModelEntries } from "./read-model-entries";

/** Nothing for a file without an id. A line that makes no sense is dropped with a warning; the rest counts. */
export function readKeyEntry(
  lines: FlatLines,
  apiKeyOf: (keyId: string, stored: string) => string,
  warn: WarnOfLine,
): ApiKeyEntry | undefined {
  const id = keyIdIn(lines);
  if (!id) return undefined;
  // Adds the key's id to the place of a warning, so the readers below need not know which key they
  // work on.
  const warnOfKey: WarnOfLine = (place, message) => warn({ keyId: id, ...place }, message);
  const baseUrl = lines.get("baseUrl");
  const cliExecutable = givenText(lines, "cliExecutable")?.trim();
  const customHeaders = readCustomHeaders(lines, warnOfKey);
  const timeoutSeconds = readTimeoutSeconds(lines, warnOfKey);
  // Optional fields are spread in only when they are set, so an absent line leaves no property
  // behind, not even false.
  return {
    id,
    name: givenText(lines, "name") ?? id,
    protocol: readProtocol(lines),
    baseUrl: typeof baseUrl === "string" ? baseUrl : undefined,
    apiKey: apiKeyOf(id, storedApiKeyIn(lines)),
    models: readModelEntries(lines, warnOfKey),
    ...(cliExecutable && { cliExecutable }),
    ...(customHeaders && { customHeaders }),
    ...(timeoutSeconds && { timeoutSeconds }),
    ...(isTrue(lines, "streamingDisabled") && { streamingDisabled: true }),
    ...(isTrue(lines, "verifySsl") && { verifySsl: true }),
  };
}

export const keyIdIn = (lines: FlatLines): string | undefined => givenText(lines, "id")?.trim();

/** The credential as the file holds it. */
export function storedApiKeyIn(lines: FlatLines): string {
  // A value that was read as something other than text, such as a bare number, counts as no
  // credential.
  const stored = lines.get("apiKey");
  return typeof stored === "string" ? stored : "";
}

/**
 * An absent or unknown protocol falls back instead of throwing, so the key stays readable.
 */
const storedProtocol = modelProtocolSchema.catch("openai-compatible");

export const readProtocol = (lines: FlatLines): ModelProtocol => storedProtocol.parse(lines.get("protocol"));

function readCustomHeaders(lines: FlatLines, warn: WarnOfLine): Record<string, string> | undefined {
  const headers = [...lines].flatMap(([key, value]) => {
    if (!key.startsWith("headers.")) return [];
    const name = key.slice("headers.".length);
    const problem = headerProblem(name, value);
    if (problem) warn({ name }, `key file: ${problem}`);
    // Header values are text on the wire: a line read as the number 2 becomes "2".
    return problem ? [] : [[name, String(value)]];
  });
  return headers.length > 0 ? Object.fromEntries(headers) : undefined;
}

/** The value itself is never told: it may be a credential. */
function headerProblem(name: string, value: unknown): string | undefined {
  if (!customHeaderNameSchema.safeParse(name).success) {
    return "illegal custom header name — header dropped (save face rejects it loudly; fix the file)";
  }
  // The name is compared in lower case, so "Host" is caught as well as "host".
  if ((BLOCKED_CUSTOM_HEADER_NAMES as readonly string[]).includes(name.toLowerCase())) {
    return "custom header name is a wire-serialization header (blocked) — header dropped";
  }
  // Has to come before String(value), which would turn null into the text "null" and let it pass
  // as a header value.
  if (value === null) return "custom header value is not a usable scalar — header dropped";
  if (!customHeaderValueSchema.safeParse(String(value)).success) {
    return "illegal custom header value (control characters / over 8192 chars) — header dropped";
  }
  return undefined;
}

function readTimeoutSeconds(lines: FlatLines, warn: WarnOfLine): number | undefined {
  const value = lines.get("timeoutSeconds");
  const { min, max } = KEY_TIMEOUT_SECONDS_RANGE;
  // An absent line is no mistake and gives no warning, unlike a value such as 86401 that lies
  // above the range.
  if (value === undefined) return undefined;
  if (typeof value === "number" && Number.isInteger(value) && value >= min && value <= max) return value;
  const message = "key file: illegal timeoutSeconds — treated as absent (must be an integer within the allowed range)";
  warn({ value, max }, message);
  return undefined;
}
