import {
  type EscalateFinding,
  isFilledText,
  isRecord,
  REVIEW_ATTRIBUTION_VALUES,
  recordOf,
  recordsIn,
} from "@tessary/shared-contracts";

/** What the author makes of a finding: the story's truth, something to revise, or nothing. */
export type Disposition = "accept" | "revise" | "ignore";

export interface EscalateFindingsEntry {
  /** Missing when the run did not say which review it was. */
  source?: "reader-audit" | "plan-review";
  route: string;
  chapterId?: string;
  items: EscalateFinding[];
  /** By the places of `items`, as far as the author has come. */
  picks?: readonly (Disposition | undefined)[];
  /** The text that they were found in. */
  draft?: string;
  at: number;
}

/** The complete findings of a list; the others are left out. */
export function projectEscalateFindingItems(items: unknown): EscalateFinding[] {
  return recordsIn(items).flatMap(({ severity, quote, location, explanation, subClass, attribution }) => {
    if (severity !== "block" && severity !== "warn") return [];
    if (!isFilledText(quote) || !isFilledText(location) || !isFilledText(explanation)) return [];
    const known = REVIEW_ATTRIBUTION_VALUES.find((value) => value === attribution);
    return {
      severity,
      quote,
      location,
      explanation,
      ...(typeof subClass === "string" && { subClass }),
      ...(known && { attribution: known }),
    };
  });
}

export function extractEscalateFindingsFromMetadata(metadata: unknown): EscalateFindingsEntry | undefined {
  if (!isRecord(metadata) || !isRecord(metadata.findings)) return undefined;
  const { source, route, chapterId, items } = metadata.findings;
  const draftText = recordOf(metadata.summary)?.draftText;
  if ((source !== "reader-audit" && source !== "plan-review") || !Array.isArray(items)) return undefined;
  return {
    source,
    route: typeof route === "string" ? route : "",
    ...(typeof chapterId === "string" && { chapterId }),
    items: projectEscalateFindingItems(items),
    ...(source === "reader-audit" && isFilledText(draftText) && { draft: draftText }),
    at: Date.now(),
  };
}
