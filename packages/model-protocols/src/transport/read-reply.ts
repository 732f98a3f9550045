import { parseJson, recordOf } from "@tessary/shared-contracts";

// Providers differ in what they leave out. A field that is missing or of another type reads as not given.

export function listField(reply: unknown, field: string): unknown[] | undefined {
  const value = recordOf(reply)?.[field];
  return Array.isArray(value) ? value : undefined;
}

export function textField(reply: unknown, field: string): string | undefined {
  const value = recordOf(reply)?.[field];
  return typeof value === "string" && value ? value : undefined;
}

export function numberField(reply: unknown, field: string): number | undefined {
  const value = recordOf(reply)?.[field];
  return typeof value === "number" ? value : undefined;
}

/** The usage of embedding and rerank replies. */
export function readUsage(reply: unknown): { promptTokens?: number; totalTokens?: number } | undefined {
  const usage = recordOf(recordOf(reply)?.usage);
  return (
    usage && { promptTokens: numberField(usage, "prompt_tokens"), totalTokens: numberField(usage, "total_tokens") }
  );
}

/** The JSON object that an event of a stream carries; nothing for "[DONE]" and whatever else is no object. */
export function parseSseJson(data: string): Record<string, unknown> | undefined {
  return recordOf(parseJson(data));
}
