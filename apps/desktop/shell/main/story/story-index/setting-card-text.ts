import { type AssetCard, isRecord, trimmedUnlessBlank } from "@tessary/shared-contracts";

/** Fields that say how the card is kept and linked, and those that have a place of their own in the text. */
const STRUCTURAL_SKIP: ReadonlySet<string> = new Set([
  "id",
  "type",
  "name",
  "summary",
  "tags",
  "details",
  "status",
  "firstAppearance",
  "sourceRefs",
  "relationships",
] satisfies (keyof AssetCard)[]);

/** Everything that a card says, one value a line. */
export function materializeAssetCardBody(card: AssetCard): string {
  const fields = Object.entries(card).filter(([field]) => !STRUCTURAL_SKIP.has(field));
  const tags = card.tags.flatMap((tag) => trimmedUnlessBlank(tag) ?? []);
  return [
    ...flattenNonEmptyScalars([card.name, card.summary]),
    ...fields.flatMap(([, value]) => flattenNonEmptyScalars(value)),
    ...flattenNonEmptyScalars(card.details),
    ...(tags.length > 0 ? [`标签：${tags.join(" / ")}`] : []),
  ].join("\n");
}

function flattenNonEmptyScalars(value: unknown): string[] {
  if (typeof value === "number" || typeof value === "boolean") return [String(value)];
  if (Array.isArray(value)) return value.flatMap(flattenNonEmptyScalars);
  if (isRecord(value)) return Object.values(value).flatMap(flattenNonEmptyScalars);
  const text = trimmedUnlessBlank(value);
  return text === undefined ? [] : [text];
}
