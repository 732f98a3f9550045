/*
 * Opens a craft library on a real database for tests, with a scripted embedding provider in place
 * of a model service. The result spreads the craft module's own members and adds helpers that
 * insert cards and read the search tables directly by SQL. Tests steer embedding by changing the
 * shared `provider` object, which the craft module consults at each call. Vectors are computed
 * from the text alone, so equal texts give equal vectors in any run. Call `close` at the end to
 * release the database.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CraftCard, CraftTeaching, ResolvedModel } from "@tessary/shared-contracts";
import { createDatabase } from "../../apps/desktop/shell/main/ground/database/connection";
import type { TextThreads } from "../../apps/desktop/shell/main/ground/text-thread/text-threads";
import { NO_CLAIM_EMBEDDING } from "../../apps/desktop/shell/main/library/craft/cards/claim-vectors";
import { newCraftCard, newCraftTeaching } from "../../apps/desktop/shell/main/library/craft/cards/new-card";
import { type CraftNeeds, createCraft } from "../../apps/desktop/shell/main/library/craft/craft";
import type { Embed } from "../../apps/desktop/shell/main/story/story-index/embedding-calls";
import { createRecordedLog } from "./recorded-log";

/**
 * `vectorFor` repeats the text's character codes until this length is filled: "ab" gives 1, 2, 1,
 * 2 and so on.
 */
const DIMENSIONS = 1024;

export type CraftLibrary = ReturnType<typeof openCraftLibrary>;

/** Craft cards in a real database, which may be that of a running application. */
export function openCraftLibrary(
  dataHome?: string,
  renewMaterials?: CraftNeeds["renewMaterials"],
  textThreads?: TextThreads,
) {
  // A temporary folder is made only if the caller names no data home. `close` relies on the same
  // distinction.
  const home = dataHome ?? mkdtempSync(join(tmpdir(), "craft-library-"));
  const { log, entries: logged } = createRecordedLog();
  const database = createDatabase({ dataHome: home, resourcesDir: home, log, textThreads });
  // Mutable on purpose: while `model` is undefined no embedding model resolves, and a test turns
  // embedding on by setting it.
  const provider: { model: string | undefined; embed: Embed } = {
    model: undefined,
    embed: async (_, texts) => texts.map((text) => vectorFor(text)),
  };
  const craft = createCraft({
    database,
    resolveEmbeddingModel: () => (provider.model ? ({ modelId: provider.model } as ResolvedModel) : undefined),
    resolveSummaryModel: async () => undefined,
    // Looks `embed` up at the time of the call, so a function that a test puts there later is used
    // too.
    embed: (...call) => provider.embed(...call),
    home,
    resourcesDir: join(home, "resources"),
    renewMaterials,
    log,
  });
  const { tessaryCraftCardRepository: cards, tessaryCraftTermRepository: terms } = craft;
  const one = <Row>(sql: string, ...values: string[]) =>
    database
      .getDb()
      .prepare<string[], Row>(sql)
      .get(...values);

  return {
    ...craft,
    home,
    cards,
    terms,
    database,
    /** The embedding model that the author has chosen, none at first, and what it answers. */
    provider,
    logged,

    /** A card that waits for its review, under the first term of its category. */
    addCard(condensed = "先压后扬", changes: Partial<CraftCard> = {}): CraftCard {
      // The first listed term gives both category and term id, which keeps the two consistent.
      const [term] = terms.listCraftTerms();
      if (!term) throw new Error("There are no terms");
      const { category, termId } = term;
      const claim = { condensed, points: ["压到读者着急"], scenarios: [], counterexamples: [] };
      const content = { category, termId, claim, tags: ["节奏"], confidence: 0.5 };
      // `changes` is laid over the finished card one level deep, so a changed `claim` replaces the
      // whole claim.
      const card = { ...newCraftCard(content, teachingOf(condensed), "2031-01-01T00:00:00.000Z"), ...changes };
      cards.insertCraftCardRowSync(card, NO_CLAIM_EMBEDDING);
      return card;
    },

    /** What the craft search knows of a card. */
    entryOf: (cardId: string) =>
      one<{
        type: string;
        source: string;
        body: string;
        hash: string | null;
        model: string | null;
        dim: number | null;
      }>(
        `SELECT craft_type AS type, source, body_text AS body, content_hash AS hash, model, dim FROM tessary_craft_entry
         WHERE craft_id = ?`,
        `card:${cardId}`,
      ),
    // The claim's vector has the card's entry id plus `#claim`. The result is undefined while no
    // such row exists.
    vectorOf: (cardId: string) =>
      one<{ type: string; embedding: Buffer }>(
        "SELECT craft_type AS type, embedding FROM tessary_craft_vec WHERE vector_id = ?",
        `card:${cardId}#claim`,
      ),

    close(): void {
      // The database is closed first, because open files can keep a folder from being removed on
      // some systems. A data home that the caller passed in is left alone.
      database.closeDb();
      if (!dataHome) rmSync(home, { recursive: true, maxRetries: 5 });
    },
  };
}

export function teachingOf(quote: string, materialId = "mat-000000000001"): CraftTeaching {
  // The place is fixed whatever the quote: characters 0 to 4 fit a quote of four, such as the
  // default card's.
  const anchor = { chapterIndex: 0, charStart: 0, charEnd: 4, paraStart: 0, paraEnd: 1 };
  return newCraftTeaching(
    { materialId, materialContentHash: `sha256:${"0".repeat(64)}`, author: "讲者", quote, anchor },
    null,
  );
}

/** Texts that differ have vectors that differ. */
export const vectorFor = (text: string): number[] =>
  Array.from({ length: DIMENSIONS }, (_, at) => (text.charCodeAt(at % text.length) % 97) + 1);
