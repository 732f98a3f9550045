import { parseJson } from "@tessary/shared-contracts";

/**
 * The parameters in what a model wrote as a call's arguments. Some models wrap them into a text, others write stray
 * characters before them.
 */
export function parseToolCallArguments(raw: string): unknown {
  const value = parseJson(raw) ?? parseJson(lastRecordIn(raw)) ?? {};
  return typeof value === "string" ? (parseJson(value) ?? value) : value;
}

function lastRecordIn(raw: string): string {
  const start = raw.lastIndexOf("{");
  return start > 0 ? raw.slice(start) : "";
}
