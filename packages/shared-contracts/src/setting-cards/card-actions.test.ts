/*
 * Runs card actions against small lists and compares the whole resulting list, so order and
 * untouched cards count as much as the change itself. The first three tests call
 * applyAssetCardActions directly. The last one sends a raw patch through the full path: the action
 * schema, the apply step, then the list schema, which is where a bad patch is caught.
 */
import { expect, test } from "vitest";
import { applyAssetCardActions, assetCardActionSchema } from "./card-actions";
import { type AssetCard, assetCardSchema, assetCardsSchema } from "./card-records";

/**
 * Parsing fills in the default lists and status, so expected cards can be written just as briefly
 * as the inputs.
 */
const card = (id: string, fields: object = {}): AssetCard =>
  assetCardSchema.parse({ id, name: id, type: "character", ...fields });

test("a card is added only under an id that is free", () => {
  const cards = [card("a")];
  const result = applyAssetCardActions(cards, [
    { op: "add_card", card: card("a", { summary: "后来者" }) },
    { op: "add_card", card: card("b", { summary: "先到" }) },
    { op: "add_card", card: card("b", { summary: "后到" }) },
  ]);
  // Each action sees the result of those before it: the first "b" takes the id, so the second is
  // ignored.
  expect(result).toEqual([card("a"), card("b", { summary: "先到" })]);
  expect(cards).toEqual([card("a")]);
});

test("an update changes only what it names, and never the identity or the type", () => {
  const writingCheatSheet = { firstImpression: "冷", vocabulary: { verbs: ["拎"], forbidden: ["微笑"] } };
  const before = card("a", {
    basics: { aliases: ["阿砚"], age: "十七" },
    secrets: { truth: "细作" },
    writingCheatSheet,
  });
  // One patch covers each case: id and type are put back, null deletes secrets, undefined is
  // skipped, aliases are replaced as a list, and gender joins the age that the patch leaves out.
  // Inside vocabulary, null removes forbidden while firstImpression stays.
  const patch = {
    id: "z",
    type: "rule",
    secrets: null,
    summary: undefined,
    basics: { aliases: ["沈郎"], gender: "女" },
    writingCheatSheet: { vocabulary: { verbs: ["提"], forbidden: null } },
  };
  const [after] = applyAssetCardActions([before], [{ op: "update_card", cardId: "a", patch }]);
  expect(after).toEqual(
    card("a", {
      basics: { aliases: ["沈郎"], age: "十七", gender: "女" },
      writingCheatSheet: { firstImpression: "冷", vocabulary: { verbs: ["提"] } },
    }),
  );
});

test("of cards that share an id the first is changed and all are removed", () => {
  const cards = [card("d"), card("e"), card("d", { summary: "二" })];
  const update = { op: "update_card", cardId: "d", patch: { summary: "一" } } as const;
  expect(applyAssetCardActions(cards, [update]).map((each) => each.summary)).toEqual(["一", undefined, "二"]);
  const readded = card("d", { summary: "新" });
  // Removal takes both "d" cards and frees the id, so the new "d" is appended after "e".
  expect(
    applyAssetCardActions(cards, [
      { op: "remove_card", cardId: "d" },
      { op: "add_card", card: readded },
      { op: "remove_card", cardId: "nobody" },
      { op: "update_card", cardId: "nobody", patch: { summary: "无" } },
    ]),
  ).toEqual([card("e"), readded]);
});

test("a patch is taken as it comes and judged with the whole list", () => {
  const patched = (patch: object) =>
    assetCardsSchema.safeParse(
      applyAssetCardActions([card("a")], [assetCardActionSchema.parse({ op: "update_card", cardId: "a", patch })]),
    );
  // The patch does put landmarks on the character, but the character schema knows no such field
  // and drops it.
  expect(patched({ landmarks: ["灯塔"] }).data).toEqual([card("a")]);
  // Null deletes the name, which the list schema then misses.
  expect(patched({ name: null }).success).toBe(false);
  expect(assetCardActionSchema.safeParse({ op: "update_card", cardId: "a", patch: [] }).success).toBe(false);
});
