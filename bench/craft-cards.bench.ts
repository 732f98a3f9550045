/*
 * Times the listing of 10,000 craft cards, as a whole and by material, and the search for one
 * material's teachings. The cards are written beforehand in one transaction.
 */
import { openCraftLibrary, teachingOf } from "../tests/support/craft-library";
import { longestStep, measure, record } from "./measure";

const CARDS = 10_000;
const library = openCraftLibrary();
const { cards, database, addCard } = library;
const quote = "雨夜里的守灯人提着一盏灯走过长长的堤岸。".repeat(10);
database.transaction(() => {
  for (let at = 0; at < CARDS; at++) {
    // A card's four teachings share a material, and fifty materials take turns: mat-000000000007
    // belongs to cards 7, 57, 107 and so on, 200 cards with 800 teachings.
    const teachings = [0, 1, 2, 3].map((place) =>
      teachingOf(`${at} ${place} ${quote}`, `mat-${String(at % 50).padStart(12, "0")}`),
    );
    addCard(`${at} ${quote.slice(0, 120)}`, { teachings, confidence: (at % 100) / 100 });
  }
});

const all = "SELECT length(teachings_json) FROM tessary_craft_card";
await measure("list 10,000 craft cards of four teachings", () => cards.listCraftCards(), {
  baseline: () => database.getDb().prepare(all).all(),
});
record({ name: "… its longest step", took: await longestStep(() => cards.listCraftCards()), limitMs: 50 });
await measure("list the craft cards of one material", () => cards.listCraftCards({ materialId: "mat-000000000007" }));
await measure("find the teachings of one material", () => cards.listCraftTeachingIdsByMaterial("mat-000000000007"));

library.close();
