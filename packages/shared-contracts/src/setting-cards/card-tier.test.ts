/*
 * Shows that only an exact "core" or "micro" overrides the type: "Micro" is ignored, so the
 * character stays core.
 */
import { expect, test } from "vitest";
import { resolveTier } from "./card-tier";

test.each([
  [{ type: "rule" }, "core"],
  [{ type: "lore" }, "micro"],
  [{ type: "image" }, "micro"],
  [{ type: "lore", tier: "core" }, "core"],
  [{ type: "character", tier: "micro" }, "micro"],
  [{ type: "character", tier: "Micro" }, "core"],
])("%o counts as %s", (card, tier) => {
  expect(resolveTier(card)).toBe(tier);
});
