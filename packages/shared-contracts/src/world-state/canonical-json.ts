import type { JsonValue } from "../record-rules/json-value";

/** One text for equal values: the order of members does not matter, the order of elements does. */
export function stableJsonStringify(value: JsonValue): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(stableJsonStringify).join(",")}]`;
  const members = Object.entries(value)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${stableJsonStringify(member)}`);
  return `{${members.join(",")}}`;
}
