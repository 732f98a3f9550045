import { isFilledText, recordsIn } from "../text/record";

/** A finding as the author reads it, whatever was reviewed. */
export interface PlanFindingRow {
  severity: "block" | "warn";
  quote: string;
  location: string;
  explanation: string;
}

/** What the review of a chapter's plan found, in the form of findings on its text. A finding that says nothing is left out. */
export function planFindingRows(findings: unknown): PlanFindingRow[] {
  return recordsIn(findings).flatMap(({ severity, dimension, grounding, note }) => {
    const standIn = [note, dimension].find(isFilledText);
    if (!standIn) return [];
    const orStandIn = (value: unknown) => (isFilledText(value) ? value : standIn);
    return {
      severity: severity === "hard" ? "block" : "warn",
      quote: orStandIn(grounding),
      location: orStandIn(dimension),
      explanation: orStandIn(note),
    };
  });
}
