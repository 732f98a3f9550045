import {
  type AssetCardStatus,
  type AssetCardTier,
  assetCardStatusSchema,
  assetCardTypeSchema,
  isFilledText,
  isRecord,
  listOf,
  resolveTier,
  textsIn,
} from "@tessary/shared-contracts";
import type { SettingTypeFilter } from "../store/setting-view/setting-view-slice";
import type { CardRecord } from "./card-paths";
import { type CardGroupKey, cardGroupKey } from "./field-table";

/** A stored card that can be shown. */
export interface CardRow {
  id: string;
  name: string;
  /** May be none that we know; empty when the card has none. */
  type: string;
  raw: CardRecord;
}

/** Entries without an id or a name are not shown, and of several with one id only the first. All stay stored. */
export function coerceAssetCards(value: unknown): CardRow[] {
  const rows = new Map<string, CardRow>();
  for (const raw of listOf(value)) {
    if (!isRecord(raw) || !isFilledText(raw.id) || !isFilledText(raw.name) || rows.has(raw.id)) continue;
    rows.set(raw.id, { id: raw.id, name: raw.name, type: isFilledText(raw.type) ? raw.type : "", raw });
  }
  return [...rows.values()];
}

/** `isExplicit`: the card itself says so, not only its type. */
export function cardTier({ raw }: CardRow): { tier: AssetCardTier; isExplicit: boolean } {
  const tier = resolveTier(raw);
  return { tier, isExplicit: raw.tier === tier };
}

export const cardStatus = ({ raw }: CardRow): AssetCardStatus =>
  assetCardStatusSchema.options.find((status) => status === raw.status) ?? "draft";

export const cardSummary = ({ raw }: CardRow): string | undefined =>
  isFilledText(raw.summary) ? raw.summary : undefined;

export function searchMatches(row: CardRow, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  const texts = [row.name, cardSummary(row) ?? "", ...textsIn(row.raw.tags)];
  return texts.some((text) => text.toLowerCase().includes(wanted));
}

export function countByGroupKey(rows: readonly CardRow[]): Map<CardGroupKey, number> {
  const counts = new Map<CardGroupKey, number>();
  for (const { type } of rows) {
    const key = cardGroupKey(type);
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}

/** In the order of filters and groups. */
export const CARD_GROUP_KEYS: readonly CardGroupKey[] = [...assetCardTypeSchema.options, "other"];

/** A filter whose cards are all gone shows every card. */
export const effectiveTypeFilter = (filter: SettingTypeFilter, rows: readonly CardRow[]): SettingTypeFilter =>
  rows.some(({ type }) => cardGroupKey(type) === filter) ? filter : "all";

export interface CardGroup {
  key: CardGroupKey;
  rows: CardRow[];
}

export function groupCards(rows: readonly CardRow[], filter: SettingTypeFilter, query: string): CardGroup[] {
  const groups = new Map<CardGroupKey, CardRow[]>(CARD_GROUP_KEYS.map((key) => [key, []]));
  for (const row of rows) {
    const key = cardGroupKey(row.type);
    if ((filter === "all" || filter === key) && searchMatches(row, query)) groups.get(key)?.push(row);
  }
  return [...groups].map(([key, found]) => ({ key, rows: found })).filter((group) => group.rows.length > 0);
}

/** A card that is gone leaves the first one shown. */
export const shownCard = (rows: readonly CardRow[], selectedId: string | null): CardRow | undefined =>
  selectedId === null ? undefined : (rows.find(({ id }) => id === selectedId) ?? rows[0]);
