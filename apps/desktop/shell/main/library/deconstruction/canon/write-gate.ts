/*
 * Turns the drafts of one domain into storable entries, checking each against the shared schema
 * and leaving out what fails or repeats a name. Losses are counted in the audit by cause and
 * logged once as a sum.
 */
import { type DeconCanonEntry, type DeconCanonProvenance, deconCanonEntrySchema } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import { type CanonDraft, type CanonUnit, capAnchors, countIn } from "./canon-domain";

/** The entries of a domain as they read back from the store: one broken entry must not cost the others. */
export async function sanitizeDeconCanonEntries(
  { domain, unit, audit }: CanonUnit,
  drafts: readonly CanonDraft[],
  provenance: DeconCanonProvenance,
): Promise<DeconCanonEntry[]> {
  const { jobId, deps } = unit.pass;
  const names = new Set<string>();
  const checked = await mapInTurns(drafts, ({ name, payload, anchors }) => {
    // Depends on earlier drafts having been handled already, so the drafts have to go through one
    // after another.
    if (names.has(name)) {
      countIn(audit, "canonDroppedDuplicateNames");
      return [];
    }
    const entry = { jobId, domain, name, payload, anchors: capAnchors(anchors), provenance };
    const valid = deconCanonEntrySchema.safeParse(entry).data;
    if (!valid) {
      countIn(audit, "canonDroppedInvalid");
      return [];
    }
    // The name is taken only once its entry is valid: after a broken draft, a sound one of the
    // same name still gets in.
    names.add(name);
    return [valid];
  });
  const entries = checked.flat();
  // A draft gives one entry or none, so the difference covers both causes.
  const dropped = drafts.length - entries.length;
  if (dropped > 0) {
    const warning = "decon p2: canon entries dropped at write gate (invalid shape or duplicate name within domain)";
    deps.log.warn({ jobId, domain, dropped }, warning);
  }
  return entries;
}
