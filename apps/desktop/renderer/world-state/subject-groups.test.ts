/*
 * Pins the pure helpers behind the subject list and the value texts: grouping and search, who
 * counts as active, the newest fresh moment, subject references and feelings. One shared list of
 * subjects serves the first test, with the key itself as translation so that labels can be
 * compared. The last two tests build their own input.
 */
import type { WorldSubjectRow } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { freshMoment } from "./fresh-moment";
import { groupSubjects, pickActiveSubjects } from "./subject-groups";
import { formatVad, splitSubjectRefs } from "./value-texts";

const subject = (id: string, lastStoryTime: number | null, name?: string): WorldSubjectRow => ({
  id,
  name,
  lastStoryTime,
  type: id.slice(0, id.indexOf(":")),
  firstSeenStoryTime: 0,
  patchCount: 0,
  axes: [],
});
/**
 * The never changed bell stands first, and lamp and rope tie at 9, so both the sorting of nulls
 * and the kept order of ties show.
 */
const subjects = [
  subject("item:bell", null),
  subject("character:lin", 3, "林晚"),
  subject("item:lamp", 9),
  subject("ship:gull", 8),
  subject("item:rope", 9),
];

it("groups subjects by type, the latest change first, and finds them by name or id", () => {
  const found = (search: string) =>
    groupSubjects(subjects, search, (key) => key).map(({ label, rows }) => [label, ...rows.map(({ id }) => id)]);
  expect(found("  ")).toEqual([
    ["worldState.typeLabels.item", "item:lamp", "item:rope", "item:bell"],
    ["worldState.typeLabels.character", "character:lin"],
    ["ship", "ship:gull"],
  ]);
  expect(found("LIN")).toEqual(found("林"));
  // At 9 the times 8 and 9 count; 3 is too old, and null never counts.
  expect(pickActiveSubjects(subjects, 9).map(({ id }) => id)).toEqual(["item:lamp", "item:rope", "ship:gull"]);
  expect(pickActiveSubjects(subjects, null)).toEqual([]);
});

it("marks the newest moment that a refresh has brought", () => {
  const at = (...times: number[]) => times.map((t) => ({ t }));
  expect(freshMoment(at(), at(3))).toBeNull();
  expect(freshMoment(at(3), at(3, 12, 14))).toBe(14);
  expect(freshMoment(at(3, 14), at(3, 14))).toBeNull();
});

it("finds the subjects that a value names, and reads a feeling", () => {
  expect(splitSubjectRefs("见 subject://item:old-sword，然后")).toEqual([
    { kind: "text", text: "见 " },
    { kind: "ref", ref: "subject://item:old-sword", subjectId: "item:old-sword" },
    { kind: "text", text: "，然后" },
  ]);
  // With nothing around it, a reference may hold letters beyond ASCII.
  expect(splitSubjectRefs("subject://organization:漕帮")).toMatchObject([{ subjectId: "organization:漕帮" }]);
  expect(splitSubjectRefs("subject://")).toEqual([{ kind: "text", text: "subject://" }]);
  expect(splitSubjectRefs("")).toEqual([]);
  expect(formatVad({ v: 0.5, a: -0.2, d: 1, note: "x" })).toBe("v 0.5 · a -0.2 · d 1");
  expect(formatVad({ v: 0.5, a: "0", d: 1 })).toBeNull();
});
