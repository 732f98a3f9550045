/*
 * Checks how incoming subjects are matched to stored ones, and how patches follow the ids that
 * come out. The resolver is a pure function, so the tests feed it plain arrays and need no
 * database. A table of small cases fixes the id chosen for each kind of match; a longer case then
 * follows names, patches, references and counts through one call.
 */
import type { WorldPatchInput, WorldSubject } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { resolveSubjectIdentity, type SubjectRegistration } from "./subject-identity";

/**
 * Builds stored and incoming subjects alike: a stored one gets its full id, an incoming one mostly
 * the bare spelling of a name.
 */
const subject = (id: string, type = "character", rest: Partial<WorldSubject> = {}): WorldSubject => ({
  id,
  type,
  firstSeenStoryTime: 1,
  ...rest,
});
/**
 * Concrete subjects are registered before placeholders, so the ids can come in another order than
 * the input.
 */
const idsOf = (stored: WorldSubject[], incoming: SubjectRegistration[]) =>
  resolveSubjectIdentity(stored, incoming, []).subjects.map(({ id }) => id);

// Stored rows stand in the order of their ids, as the resolver expects. In the last case "Zhang
// San" and "zhang_san" share a slug key, so the placeholder "zhangsan" could be either and keeps
// an id of its own.
it.each<[string, stored: WorldSubject[], incoming: SubjectRegistration[], ids: string[]]>([
  ["a new subject", [], [subject("Lin  Feng")], ["character:lin-feng"]],
  ["another spelling", [subject("character:lin_feng")], [subject("Lin Feng")], ["character:lin_feng"]],
  ["another type", [subject("character:lin")], [subject("lin", "place")], ["place:lin"]],
  ["a new card", [subject("character:lin")], [subject("lin", "character", { sourceCardId: "card-7" })], ["card-7"]],
  [
    "a known card",
    [subject("character:lin", "character", { sourceCardId: "card-7" })],
    [subject("阿林", "character", { sourceCardId: "card-7" })],
    ["character:lin"],
  ],
  [
    "the spelling that has a card",
    [subject("character:li-n"), subject("character:li_n", "character", { sourceCardId: "card-7" })],
    [subject("lin")],
    ["character:li_n"],
  ],
  ["a placeholder of a known subject", [subject("character:lin")], [subject("lin", "entity")], ["character:lin"]],
  [
    "a placeholder that two subjects could be",
    [subject("character:lin"), subject("place:lin")],
    [subject("lin", "entity")],
    ["entity:lin"],
  ],
  ["the subject behind a placeholder", [subject("entity:lin", "entity")], [subject("lin")], ["entity:lin"]],
  [
    "two subjects of a placeholder's name",
    [subject("entity:lin", "entity")],
    [subject("lin"), subject("lin", "place")],
    ["entity:lin", "place:lin"],
  ],
  [
    "two new spellings at once",
    [],
    [subject("zhang", "entity"), subject("Zhang San"), subject("zhang_san"), subject("zhangsan", "entity")],
    ["character:zhang-san", "character:zhang_san", "entity:zhang", "entity:zhangsan"],
  ],
])("recognises %s", (_, stored, incoming, ids) => {
  expect(idsOf(stored, incoming)).toEqual(ids);
});

it("points patches and the references in them to the subjects that were found", () => {
  const patch = (subjectId: string, value?: WorldPatchInput["value"]): WorldPatchInput => ({
    subjectId,
    path: "/ally",
    op: "replace",
    axis: "relational",
    ...(value === undefined ? {} : { value }),
  });
  // The reference is just a part of this text, so it must not be rewritten.
  const untouched = patch("character:lin-feng", ["见 subject://Su", 1]);
  const { subjects, patches, remaps, reusedCount } = resolveSubjectIdentity(
    [subject("character:lin-feng")],
    [subject("Lin Feng", "character", { name: "林风" }), subject("LinFeng", "entity", { name: "小林" }), subject("Su")],
    [
      patch("Lin Feng", { of: ["subject://Su", "subject://nobody"], "subject://Su": null }),
      patch("lin_feng"),
      patch("nobody"),
      untouched,
    ],
  );
  // "LinFeng" ends at the same subject as "Lin Feng", whose name was registered first and wins
  // over "小林".
  expect(subjects.map(({ id, name }) => [id, name])).toEqual([
    ["character:lin-feng", "林风"],
    ["character:su", undefined],
  ]);
  expect(patches).toEqual([
    patch("character:lin-feng", { of: ["subject://character:su", "subject://nobody"], "subject://Su": null }),
    patch("character:lin-feng"),
    patch("nobody"),
    untouched,
  ]);
  // Checks identity, not equality: a patch in which nothing changes is handed back as the same
  // object.
  expect(patches[3]).toBe(untouched);
  // "LinFeng" comes last although it was second in the input, because placeholders wait for the
  // concrete subjects.
  expect(remaps).toEqual([
    { from: "Lin Feng", to: "character:lin-feng" },
    { from: "Su", to: "character:su" },
    { from: "LinFeng", to: "character:lin-feng" },
  ]);
  // Counts incoming subjects, not stored ones: "Lin Feng" and "LinFeng" both meet the one stored
  // id.
  expect(reusedCount).toBe(2);
});
