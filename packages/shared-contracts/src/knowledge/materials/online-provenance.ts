/*
 * Gives a page imported from the web its first medium and tier, looked up by source category in a
 * fixed table.
 */
import type { MaterialOnlineCategory } from "./material-limits";
import type { MaterialProvenance } from "./material-records";

type ProvenanceDefaults = Pick<MaterialProvenance, "medium" | "tier">;

const DEFAULTS: ReadonlyMap<string, ProvenanceDefaults> = new Map([
  ["community-wiki", { medium: "wiki", tier: "community" }],
  ["criticism", { medium: "criticism", tier: "criticism" }],
  ["author-interview", { medium: "interview", tier: "original" }],
  ["other", { medium: "other", tier: "unspecified" }],
] satisfies [MaterialOnlineCategory, ProvenanceDefaults][]);

/** What the record of an imported page says until the author says more. */
export function categoryToProvenanceDefaults(category: MaterialOnlineCategory): ProvenanceDefaults {
  const defaults = DEFAULTS.get(category);
  // `satisfies` checks the pairs that are listed, not that every category has one, so a category
  // without a pair ends here.
  if (!defaults) throw new Error(`未知在线类别：${category}`);
  return defaults;
}
