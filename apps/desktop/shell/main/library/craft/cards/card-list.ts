import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type CraftCardQuery,
  type CraftCardSummary,
  compareCodeUnits,
  craftCardCategorySchema,
  craftCardStatusSchema,
  parseJson,
  textsIn,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";

/** As a card carries all its quotes, these take some ten milliseconds. */
const ROWS_TOGETHER = 150;

interface ListedCard
  extends Omit<
    CraftCardSummary,
    "condensed" | "tags" | "dispute" | "teachingCount" | "staleTeachingCount" | "materialIds"
  > {
  condensed: unknown;
  tags: string;
  dispute: number;
  /** Pairs of a material and whether its teaching is stale; null when the teachings are no list. */
  sources: string | null;
}

/** The database picks out the few values that a list shows: to parse whole cards takes twice as long. */
const SELECT = `
  SELECT card_id AS cardId, card.category, card.term_id AS termId, term.name AS termName, title,
    -- One damaged value would end the whole query.
    iif(json_valid(claim_json), claim_json ->> '$.condensed', NULL) AS condensed, tags_json AS tags, card.status, dispute,
    confidence,
    iif(json_valid(teachings_json) AND substr(teachings_json, 1, 1) = '[', (
      SELECT json_group_array(json_array(value ->> '$.materialId', value ->> '$.stale'))
      FROM json_each(teachings_json) WHERE type = 'object'
    ), NULL) AS sources,
    reject_reason AS rejectReason, created_at AS createdAt, updated_at AS updatedAt
  FROM tessary_craft_card AS card LEFT JOIN tessary_craft_term AS term ON term.term_id = card.term_id
  WHERE card.rowid > @after AND card.rowid <= @after + ${ROWS_TOGETHER}
    AND (@status IS NULL OR card.status = @status) AND (@category IS NULL OR card.category = @category)
    AND (@termId IS NULL OR card.term_id = @termId)
    AND (@materialId IS NULL OR instr(teachings_json, @materialId) > 0)`;

/** Reads the cards in portions, so that the author's next click does not wait for all of them. */
export function createCardList({ getDb }: Pick<StoryDatabase, "getDb">) {
  return async function listCraftCards(query: CraftCardQuery = {}): Promise<CraftCardSummary[]> {
    const { status = null, category = null, termId = null, materialId = null, tags = [] } = query;
    const lastRow = getDb().prepare<[], number | null>("SELECT max(rowid) FROM tessary_craft_card").pluck().get() ?? 0;
    const cards: CraftCardSummary[] = [];
    for (let after = 0; after < lastRow; after += ROWS_TOGETHER) {
      if (after > 0) await nextTurn();
      const portion = getDb()
        .prepare<object, ListedCard>(SELECT)
        .all({ after, status, category, termId, materialId })
        .flatMap((card) => summaryOf(card) ?? []);
      cards.push(...portion.filter((card) => tags.length === 0 || card.tags.some((tag) => tags.includes(tag))));
    }
    return cards.sort(ORDERS[query.sort ?? "confidence-asc"]);
  };
}

type Order = (one: CraftCardSummary, other: CraftCardSummary) => number;

const newestUpdate: Order = (one, other) => compareCodeUnits(other.updatedAt, one.updatedAt);

const ORDERS: Record<NonNullable<CraftCardQuery["sort"]>, Order> = {
  // What the model was least sure of needs the author most.
  "confidence-asc": (one, other) => one.confidence - other.confidence || newestUpdate(one, other),
  "updated-desc": newestUpdate,
  "created-desc": (one, other) => compareCodeUnits(other.createdAt, one.createdAt),
};

/** Undefined for a card that cannot be read. */
function summaryOf({ sources, condensed, ...card }: ListedCard): CraftCardSummary | undefined {
  const tags = parseJson(card.tags);
  const isKnown =
    craftCardCategorySchema.safeParse(card.category).success && craftCardStatusSchema.safeParse(card.status).success;
  if (!isKnown || typeof condensed !== "string" || !Array.isArray(tags) || sources === null) return undefined;
  const teachings = parseJson(sources) as [materialId: string, isStale: 0 | 1][];
  return {
    ...card,
    condensed,
    tags: textsIn(tags),
    dispute: card.dispute === 1,
    teachingCount: teachings.length,
    staleTeachingCount: teachings.filter(([, isStale]) => isStale).length,
    materialIds: [...new Set(teachings.map(([materialId]) => materialId))],
  };
}
