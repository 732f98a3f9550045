import type { EpisodeOutline } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { episodesForPhase, projectEpisodeAdd, projectEpisodeRemove, projectEpisodeUpdate } from "./episode-edits";

const episode = (id: string, index: number | undefined, phase_ref?: string) =>
  ({ id, index, title: id, phase_ref }) as EpisodeOutline;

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

it("lists the episodes of a phase in story order", () => {
  const stored = [episode("c", 2, "p1"), episode("x", 0, "p2"), episode("a", undefined, "p1"), episode("b", 2, "p1")];
  expect(episodesForPhase(stored, "p1").map(({ id }) => id)).toEqual(["a", "c", "b"]);
  const inserted = [episode("first", 0), episode("a", 1, "p1"), episode("new", 2), episode("b", 3, "p2")];
  expect(episodesForPhase(inserted, "p1").map(({ id }) => id)).toEqual(["first", "a", "new"]);
  expect(episodesForPhase({}, "p1")).toEqual([]);
});
