import { type CraftCard, craftCardSchema, parseJson } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";

/** A card with what is known of the vector of its claim. Both are null while it has none. */
export interface CraftCardRow {
  card: CraftCard;
  claimModel: string | null;
  claimDim: number | null;
}

/** By the record's names, with lists and claim as JSON. */
interface StoredCard extends Record<Exclude<keyof CraftCard, "confidence" | "dispute" | "rejectReason">, string> {
  rejectReason: string | null;
  confidence: number;
  dispute: number;
  claimModel: string | null;
  claimDim: number | null;
}

const COLUMNS: Record<keyof StoredCard, string> = {
  cardId: "card_id",
  category: "category",
  termId: "term_id",
  title: "title",
  claim: "claim_json",
  tags: "tags_json",
  teachings: "teachings_json",
  dispute: "dispute",
  status: "status",
  rejectReason: "reject_reason",
  confidence: "confidence",
  claimModel: "claim_model",
  claimDim: "claim_dim",
  createdAt: "created_at",
  updatedAt: "updated_at",
};

const columns = Object.entries(COLUMNS);
const SELECT = `SELECT ${columns.map(([name, column]) => `${column} AS ${name}`).join(", ")} FROM tessary_craft_card`;
const INSERT = `INSERT INTO tessary_craft_card (${Object.values(COLUMNS).join(", ")})
  VALUES (${Object.keys(COLUMNS).map((name) => `@${name}`)})`;
const UPDATE = `UPDATE tessary_craft_card SET ${columns.map(([name, column]) => `${column} = @${name}`).join(", ")}
  WHERE card_id = @cardId`;

/** Null also for a card that cannot be read, such as one of a category that is no more. */
export function readCardRow(db: Database, cardId: string): CraftCardRow | null {
  const stored = db.prepare<[string], StoredCard>(`${SELECT} WHERE card_id = ?`).get(cardId);
  return stored ? cardRowOf(stored) : null;
}

/** The readable cards whose teachings hold the text, in the order of the table. */
export function readCardRowsTaughtBy(db: Database, materialId: string): CraftCardRow[] {
  const stored = db
    .prepare<[string], StoredCard>(`${SELECT} WHERE instr(teachings_json, ?) > 0 ORDER BY rowid`)
    .all(materialId);
  return stored.map(cardRowOf).filter((row) => row !== null);
}

export function insertCardRow(db: Database, row: CraftCardRow): void {
  db.prepare(INSERT).run(storedCard(row));
}

export function updateCardRow(db: Database, row: CraftCardRow): void {
  db.prepare(UPDATE).run(storedCard(row));
}

function cardRowOf({ claimModel, claimDim, ...stored }: StoredCard): CraftCardRow | null {
  const { data: card } = craftCardSchema.safeParse({
    ...stored,
    claim: parseJson(stored.claim),
    tags: parseJson(stored.tags),
    teachings: parseJson(stored.teachings),
    dispute: stored.dispute === 1,
  });
  return card ? { card, claimModel, claimDim } : null;
}

function storedCard({ card, claimModel, claimDim }: CraftCardRow): StoredCard {
  return {
    ...card,
    claim: JSON.stringify(card.claim),
    tags: JSON.stringify(card.tags),
    teachings: JSON.stringify(card.teachings),
    dispute: card.dispute ? 1 : 0,
    claimModel,
    claimDim,
  };
}
