/**
 * Where the reader audit sees the cause of a finding: the text does not carry out the plan, the plan overlooked
 * something, or the plan itself is at fault.
 */
export const REVIEW_ATTRIBUTION_VALUES = ["execution_gap", "planning_blind", "plan_level"] as const;
export type ReviewAttribution = (typeof REVIEW_ATTRIBUTION_VALUES)[number];

/** What a review found so grave that the chapter run asks the author. */
export interface EscalateFinding {
  severity: "block" | "warn";
  quote: string;
  location: string;
  explanation: string;
  subClass?: string;
  attribution?: ReviewAttribution;
}
