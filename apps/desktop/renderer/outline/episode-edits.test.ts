/*
 * Checks the pure functions that project changes to the stored episode list and that split it by
 * phase. They take whatever is stored, so values that are no list are tried as well.
 */
import type { EpisodeOutline } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { episodesForPhase, projectEpisodeAdd, projectEpisodeRemove, projectEpisodeUpdate } from "./episode-edits";

/**
 * Index and phase may be left out, as they may be in stored data.
 */
const episode = (id: string, index: number | undefined, phase_ref?: string) =>
  ({ id, index, title: id, phase_ref }) as EpisodeOutline;

// The highest index of the whole work counts, not that of the phase: 0 and 3 give 4. A lacking
// index counts as 0 and gives 1.
it.each([
  [undefined, 0],
  [[episode("a", 0, "p1"), episode("b", 3, "p2")], 4],
  [[episode("a", undefined)], 1],
])("a new episode follows all episodes of the work", (stored, index) => {
  expect(projectEpisodeAdd(stored, "p1", "新集")?.at(-1)).toMatchObject({ index, phase_ref: "p1", title: "新集" });
});

it("writes nothing over what is no list, nor for an episode that is not there", () => {
  expect(projectEpisodeAdd({}, "p1", "新集")).toBeNull();
  for (const stored of [undefined, {}, [episode("b", 0)]]) {
    expect(projectEpisodeUpdate(stored, "a", { title: "改" })).toBeNull();
    expect(projectEpisodeRemove(stored, "a")).toBeNull();
  }
});

it("lists the episodes of a phase in story order, and none out of sight", () => {
  const outlineOf = (...ids: string[]) => ({ phases: ids.map((id) => ({ id, title: id })) });
  const outline = outlineOf("p1", "p2");
  const idsIn = (stored: unknown, phaseId: string, phases = outline) =>
    episodesForPhase(stored, phases, phaseId).map(({ id }) => id);
  const stored = [episode("c", 2, "p1"), episode("x", 0, "p2"), episode("a", undefined, "p1"), episode("b", 2, "p1")];
  // "a" has no index and sorts as 0; "c" and "b" share 2 and keep their stored order.
  expect(idsIn(stored, "p1")).toEqual(["a", "c", "b"]);
  // `toBe` asks for the very same list, though the outline is another object with equal phases.
  expect(episodesForPhase(stored, outlineOf("p1", "p2"), "p1")).toBe(episodesForPhase(stored, outline, "p1"));
  const inserted = [episode("first", 0), episode("a", 1, "p1"), episode("new", 2), episode("b", 3, "p2")];
  // "first" has no episode before it, so it joins the first phase that is named, p1. "new" follows
  // "a".
  expect(idsIn(inserted, "p1")).toEqual(["first", "a", "new"]);
  expect(idsIn(inserted, "p1", outlineOf("p1"))).toEqual(["first", "a", "new", "b"]);
  // None of the named phases is in this outline, so its first phase takes them all.
  expect(idsIn(inserted, "p3", outlineOf("p3"))).toEqual(["first", "a", "new", "b"]);
  expect(idsIn({}, "p1")).toEqual([]);
});
