/*
 * Takes the usable sections out of a model reply, and lays out the sections of a finished card as
 * Markdown. The reply is filtered entry by entry, so one bad section does not cost the others.
 */
import {
  bracketSpan,
  DECON_STYLE_SECTION_HEADINGS,
  DECON_STYLE_SECTION_KEYS,
  type DeconStylePayload,
  isRecord,
  parseJson,
  recordOf,
} from "@tessary/shared-contracts";
import { writtenText } from "../pass-frame/cited-items";
import { DECON_STYLE_LLM_KEY_SET } from "./style-prompt";

/** The sections that the model has written. Undefined when none of them can be used. */
export function parseDeconStyleSectionsResponse(
  raw: string,
): { sections: Record<string, string>; dropped: number } | undefined {
  const answer = recordOf(parseJson(bracketSpan(raw) ?? ""))?.sections;
  if (!isRecord(answer)) return undefined;
  const given = Object.entries(answer);
  const kept = given.flatMap(([key, value]) => {
    // Unknown keys and values that `writtenText` refuses end alike, as undefined, and are left
    // out.
    const text = DECON_STYLE_LLM_KEY_SET.has(key) ? writtenText.safeParse(value).data : undefined;
    return text === undefined ? [] : [[key, text] as const];
  });
  // Five entries with one unknown key and one refused value give three sections and `dropped` 2.
  return kept.length > 0 ? { sections: Object.fromEntries(kept), dropped: given.length - kept.length } : undefined;
}

export function renderDeconStyleReportMd(bookTitle: string, { sections }: Pick<DeconStylePayload, "sections">): string {
  // The shared key list sets the order, not the reply. A missing section leaves no heading behind.
  const written = DECON_STYLE_SECTION_KEYS.flatMap((key) => {
    const text = sections[key];
    return text === undefined ? [] : [DECON_STYLE_SECTION_HEADINGS[key], "", text, ""];
  });
  return `${[`# 《${bookTitle}》风格拆解报告`, ...written].join("\n").trim()}\n`;
}
