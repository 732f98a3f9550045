/*
 * Checks that equal themes are merged after trimming, that blank layers, other card types and
 * malformed mappings are passed over, that a card's id replaces a missing name, and that nothing
 * usable gives undefined.
 */
import { expect, it } from "vitest";
import { buildProjectTheme } from "./project-theme";

it("gathers the themes that the author has named and the motifs that carry them", () => {
  const motif = { id: "m1", type: "visual_motif", themeMapping: { surface: " ", deep: " 守信的代价 " } };
  const cards = [motif, { ...motif, id: "m2", type: "prop" }, { ...motif, id: "m3", themeMapping: ["深"] }, null];
  expect(buildProjectTheme({ project_theme: "成长", creative_brief: { theme: " 成长 " }, asset_cards: cards })).toEqual(
    { declaredThemes: ["成长"], themeMappings: [{ cardId: "m1", cardName: "m1", deep: "守信的代价" }] },
  );
  expect(buildProjectTheme({ project_theme: " ", asset_cards: cards.slice(1) })).toBeUndefined();
});
