import { compareFileNames, type DeconProductRow } from "@tessary/shared-contracts";
import { type DeconFindingsLike, isDeconFindingsLike } from "../payload-shapes";

export type FindingLike = DeconFindingsLike["findings"][number];

export interface DimensionFindings {
  dimension: string;
  findings: FindingLike[];
}

/** Those of arcs, then those of chapters, in the order of the book. The style has a card of its own. */
export function findingsByDimension(
  rows: readonly Pick<DeconProductRow, "pass" | "unit" | "payload">[],
): DimensionFindings[] {
  const dimensions = new Map<string, FindingLike[]>();
  for (const { pass, payload } of rows.toSorted((one, other) => compareFileNames(one.unit, other.unit))) {
    if (!pass.startsWith("p4:") || pass === "p4:style" || !isDeconFindingsLike(payload)) continue;
    const dimension = pass.slice("p4:".length);
    const found = dimensions.get(dimension);
    if (found) found.push(...payload.findings);
    else dimensions.set(dimension, [...payload.findings]);
  }
  return [...dimensions]
    .filter(([, findings]) => findings.length > 0)
    .map(([dimension, findings]) => ({ dimension, findings }));
}
