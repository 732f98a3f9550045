import { parseJson } from "@tessary/shared-contracts";

/**
 * The parameters in what a model wrote as a call's arguments. Some models wrap them into a text, others write stray
 * characters before them.
 */
export function parseToolCallArguments(raw: string): unknown {
  const written = parseJson(raw) ?? parseJson(lastRecordIn(raw)) ?? {};
  const unwrapped = typeof written === "string" ? parseJson(written) : written;
  return unwrapped === undefined ? written : (unwrapped ?? {});
}

function lastRecordIn(raw: string): string {
  const start = raw.lastIndexOf("{");
  return start > 0 ? raw.slice(start) : "";
}
