import {
  CRAFT_TERM_SEEDS,
  type CraftCardCategory,
  type CraftTerm,
  type CraftTermQuery,
  craftTermSchema,
} from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import type { StoryDatabase } from "../../ground/database/connection";
import type { CraftCardStore } from "./cards/card-store";

/** A term can be merged into one that is merged later. */
const TERM_TOMBSTONE_MAX_DEPTH = 16;

const CRAFT_TERM_COLS = "term_id AS termId, category, name, status, merged_into AS mergedInto, note";

export interface CraftTermsNeeds {
  database: StoryDatabase;
  cards: Pick<CraftCardStore, "rewriteCraftCardEntryRow">;
}

type TermRefusal = { ok: false; error: "not-found" | "invalid-state" | "invalid-input" };

export type CraftTerms = ReturnType<typeof createCraftTerms>;

/** The names under which cards are filed. The author approves those that a model proposes, or merges them into others. */
export function createCraftTerms({ database, cards }: CraftTermsNeeds) {
  const read = (condition: string, values: object): CraftTerm[] =>
    database
      .getDb()
      .prepare<object, unknown>(`SELECT ${CRAFT_TERM_COLS} FROM tessary_craft_term WHERE ${condition}`)
      .all(values)
      .flatMap((row) => craftTermSchema.safeParse(row).data ?? []);

  const seedCraftTerms = (): void =>
    database.transaction((db) => {
      const insert = db.prepare(
        "INSERT OR IGNORE INTO tessary_craft_term (term_id, category, name, status) VALUES (?, ?, ?, 'active')",
      );
      for (const { category, name } of CRAFT_TERM_SEEDS)
        insert.run(proposedCraftTermId(category, name), category, name);
    });

  const ensureCraftTermSeeds = () => {
    const [first] = CRAFT_TERM_SEEDS;
    if (!first) return;
    const isSeeded = database
      .getDb()
      .prepare("SELECT 1 FROM tessary_craft_term WHERE name = ? LIMIT 1")
      .get(first.name);
    if (!isSeeded) seedCraftTerms();
  };

  const getCraftTerm = (termId: string): CraftTerm | null => {
    ensureCraftTermSeeds();
    return read("term_id = @termId", { termId })[0] ?? null;
  };

  const findCraftTermByName = (category: string, name: string): CraftTerm | null =>
    read("category = @category AND name = @name", { category, name })[0] ?? null;

  const insertCraftTerm = ({ termId, category, name, status, mergedInto, note }: CraftTerm): void => {
    database
      .getDb()
      .prepare(
        "INSERT INTO tessary_craft_term (term_id, category, name, status, merged_into, note) VALUES (?, ?, ?, ?, ?, ?)",
      )
      .run(termId, category, name, status, mergedInto, note);
  };

  /**
   * The term that has taken the place of a merged one. Null when the way there leads to nothing; a merged term when it is
   * too long or leads round in a ring.
   */
  const resolveTermTombstone = (termId: string): CraftTerm | null => {
    const visited = new Set<string>();
    let term = getCraftTerm(termId);
    while (term?.status === "merged" && term.mergedInto && visited.size < TERM_TOMBSTONE_MAX_DEPTH) {
      if (visited.has(term.termId)) break;
      visited.add(term.termId);
      term = getCraftTerm(term.mergedInto);
    }
    return term;
  };

  return {
    seedCraftTerms,
    getCraftTerm,
    findCraftTermByName,
    /** Throws when the id, or the name within its category, is taken. */
    insertCraftTerm,
    resolveTermTombstone,
    proposedCraftTermId,

    /**
     * Stores what a model has proposed, and answers the term to use: a run that ended meanwhile may have proposed the
     * same one, which the author may even have merged since.
     */
    landProposedTerm(proposed: CraftTerm): CraftTerm {
      const present = findCraftTermByName(proposed.category, proposed.name);
      if (present) return resolveTermTombstone(present.termId) ?? present;
      insertCraftTerm(proposed);
      return proposed;
    },

    listCraftTerms({ status, category }: CraftTermQuery = {}): CraftTerm[] {
      ensureCraftTermSeeds();
      const isWanted = "(@status IS NULL OR status = @status) AND (@category IS NULL OR category = @category)";
      return read(`${isWanted} ORDER BY category, name`, { status: status ?? null, category: category ?? null });
    },

    approveCraftTerm(termId: string): { ok: true; term: CraftTerm } | TermRefusal {
      const pending = getCraftTerm(termId);
      if (!pending) return refuse("not-found");
      if (pending.status !== "pending") return refuse("invalid-state");
      database.getDb().prepare("UPDATE tessary_craft_term SET status = 'active' WHERE term_id = ?").run(termId);
      return { ok: true, term: { ...pending, status: "active" } };
    },

    /** Files the cards of the first term under the second one, in whose category they are from then on. */
    mergeCraftTerm(
      termId: string,
      mergeIntoTermId: string,
    ): { ok: true; term: CraftTerm; movedCardCount: number } | TermRefusal {
      if (termId === mergeIntoTermId) return refuse("invalid-input");
      const merged = getCraftTerm(termId);
      const target = getCraftTerm(mergeIntoTermId);
      if (!merged || !target) return refuse("not-found");
      if (merged.status === "merged" || target.status === "merged") return refuse("invalid-state");
      return database.transaction((db) => {
        const cardIds = db
          .prepare<[string], string>("SELECT card_id FROM tessary_craft_card WHERE term_id = ?")
          .pluck()
          .all(termId);
        db.prepare("UPDATE tessary_craft_term SET status = 'merged', merged_into = ? WHERE term_id = ?").run(
          mergeIntoTermId,
          termId,
        );
        db.prepare("UPDATE tessary_craft_card SET term_id = ?, category = ? WHERE term_id = ?").run(
          mergeIntoTermId,
          target.category,
          termId,
        );
        for (const cardId of cardIds) cards.rewriteCraftCardEntryRow(cardId);
        const term: CraftTerm = { ...merged, status: "merged", mergedInto: mergeIntoTermId };
        return { ok: true as const, term, movedCardCount: cardIds.length };
      });
    },
  };
}

/** Follows from category and name, so that two proposals of the same term are one. */
export function proposedCraftTermId(category: CraftCardCategory, name: string): string {
  return `term-${hashOf(`${category}\0${name}`).slice(0, 8)}`;
}

const refuse = (error: TermRefusal["error"]): TermRefusal => ({ ok: false, error });
