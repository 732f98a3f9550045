import { parseAdjudication } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";

const BEGINS_AS_JSON = /^\s*(```(json)?\s*)?\{/;

/** What a child agent says, for the author to read. Some answer in JSON, which says nothing until it is whole. */
export function childWords(said: string, isStreaming: boolean, t: Lookup): string {
  if (!BEGINS_AS_JSON.test(said)) return said;
  const advice = isStreaming ? undefined : parseAdjudication(said);
  if (!advice) return isStreaming ? "" : said;
  const { analysis, recommendationReason, options } = advice;
  const choices = options.map(
    ({ label, reason }) => `- ${t("chain.line.named", { name: `**${label}**`, what: reason })}`,
  );
  return [analysis, recommendationReason, choices.join("\n")].filter(Boolean).join("\n\n");
}
