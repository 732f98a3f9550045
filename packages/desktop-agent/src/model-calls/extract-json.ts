import { parseJson, withoutTrailingCommas } from "@tessary/shared-contracts";
import { logger } from "../runs/logger";

/**
 * Cuts the JSON object out of a model's reply: out of the first closed fence, or else out of the whole reply. What it
 * returns need not be JSON. The caller parses it, and its error tells the model what was wrong.
 */
export function extractJson(content: string): string {
  const text = content.trim();
  const [, fenced, ...afterFence] = text.split("```");
  const hasFence = fenced !== undefined && afterFence.length > 0;
  const base = hasFence ? fenced.replace(/^json/, "").trim() : text;

  const firstBrace = base.indexOf("{");
  const lastBrace = base.lastIndexOf("}");
  if (firstBrace === -1 || lastBrace < firstBrace) return base;

  const widest = base.slice(firstBrace, lastBrace + 1);
  // Remarks with braces of their own may stand before the object.
  const last = base.slice(base.lastIndexOf("{"), lastBrace + 1);
  for (const candidate of [widest, last, firstObject(widest)]) {
    const json = [candidate, withoutTrailingCommas(candidate)].find((text) => parseJson(text) !== undefined);
    if (json !== undefined) return json;
  }

  logger.warn(
    { hasFence, firstBrace, lastBrace },
    "extractJson: no candidate parsed cleanly → returning first candidate (caller JSON.parse will error)",
  );
  return widest;
}

/** Without the remarks that follow it, which may have braces too. Of a list, the first object alone is no answer. */
function firstObject(text: string): string {
  let depth = 0;
  for (const { 0: sign, index } of text.matchAll(/"[^"\\]*(?:\\.[^"\\]*)*"|[{}]/gs)) {
    if (sign === "{") depth++;
    if (sign !== "}" || --depth > 0) continue;
    return /^\s*,/.test(text.slice(index + 1)) ? text : text.slice(0, index + 1);
  }
  return text;
}
