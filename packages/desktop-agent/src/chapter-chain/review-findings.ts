import {
  type EscalateFinding,
  givenFields,
  isFilledText,
  REVIEW_ATTRIBUTION_VALUES,
  recordOf,
  recordsIn,
} from "@tessary/shared-contracts";

export const MAX_AUDIT_FINDINGS = 8;

export interface ReviewDimension {
  name: unknown;
  findings: Record<string, unknown>[];
}

/** The review's dimensions that have a list of findings. A stored review is not checked again. */
export function reviewDimensions(review: unknown): ReviewDimension[] {
  return recordsIn(recordOf(review)?.dimensions)
    .filter(({ findings }) => Array.isArray(findings))
    .map(({ name, findings }) => ({ name, findings: recordsIn(findings) }));
}

/** The first findings that ask for a change and quote what is to be changed, in the order of the review. */
export function projectAuditFindings(review: unknown): EscalateFinding[] {
  return reviewDimensions(review)
    .flatMap(({ findings }) => findings)
    .flatMap(asAuditFinding)
    .slice(0, MAX_AUDIT_FINDINGS);
}

function asAuditFinding(finding: Record<string, unknown>): EscalateFinding[] {
  const { severity, quote, location, explanation, subClass, attribution } = finding;
  if (severity !== "block" && severity !== "warn") return [];
  if (!isFilledText(quote) || !isFilledText(explanation)) return [];
  return [
    givenFields({
      severity,
      quote,
      location: typeof location === "string" ? location : "",
      explanation,
      subClass: typeof subClass === "string" ? subClass : undefined,
      attribution: REVIEW_ATTRIBUTION_VALUES.find((value) => value === attribution),
    }),
  ];
}
