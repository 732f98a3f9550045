/*
 * Checks how a list of episode actions turns one list of outlines into the next. The helpers build
 * episodes and patches through the real schemas, so defaults and dropped keys take part in each
 * case.
 */
import { expect, test } from "vitest";
import {
  applyEpisodeActions,
  type EpisodeAction,
  episodeActionSchema,
  episodeOutlineSchema,
  episodeOutlinesSchema,
} from "./episode-outlines";

/**
 * Every episode gets index 3 unless a case says otherwise, so order in the results comes from the
 * list and not from `index`.
 */
const episode = (id: string, fields: object = {}) =>
  episodeOutlineSchema.parse({ id, index: 3, title: `第${id}回`, ...fields });

const update = (episodeId: string, patch: object): EpisodeAction =>
  episodeActionSchema.parse({ op: "update_episode", episodeId, patch });

test("renaming an episode leaves its status, its lists and its phase alone", () => {
  const drafted = episode("a", { status: "drafted", payoffs: ["玉佩"], phase_ref: "p1" });
  // The patch's `id` has no effect: the patch schema omits it, and the episode's own id is written
  // last when the patch is applied.
  expect(applyEpisodeActions([drafted], [update("a", { id: "z", title: "夜渡" })])).toEqual([
    { ...drafted, title: "夜渡" },
  ]);
  // The input episode must stay as it was, since the change is made on a copy.
  expect(drafted.title).toBe("第a回");
});

test("an episode moves between phases and out of them", () => {
  const attached = episode("a", { phase_ref: "p1" });
  expect(applyEpisodeActions([attached], [update("a", { phase_ref: "p2" })])).toEqual([
    episode("a", { phase_ref: "p2" }),
  ]);
  const [detached] = applyEpisodeActions([attached], [update("a", { phase_ref: null })]);
  // `toEqual` would treat an undefined `phase_ref` as absent, so this checks that the key itself
  // is gone.
  expect(detached).not.toHaveProperty("phase_ref");
  expect(() => update("a", { phase_ref: "" })).toThrow();
  // Null is an instruction that only a patch may carry; a stored episode leaves the key out.
  expect(episodeOutlinesSchema.safeParse([{ ...attached, phase_ref: null }]).success).toBe(false);
});

test("a new episode goes to the end, and only under an id that is free", () => {
  const list = [episode("a"), episode("b")];
  // Index 0 does not move the episode to the front, because adding only appends.
  const first = episode("c", { index: 0 });
  expect(
    applyEpisodeActions(list, [
      { op: "add_episode", episode: episode("a", { title: "另一回" }) },
      { op: "add_episode", episode: first },
    ]),
  ).toEqual([...list, first]);
  // Actions run in order on one draft, so the removal frees "a" before it is added again, now at
  // the end.
  const rewritten = episode("a", { title: "重写" });
  expect(
    applyEpisodeActions(list, [
      { op: "remove_episode", episodeId: "a" },
      { op: "add_episode", episode: rewritten },
    ]),
  ).toEqual([episode("b"), rewritten]);
});

test("of episodes that share an id the first is changed and all are removed", () => {
  const twins = [episode("a"), episode("b"), episode("a")];
  const changed = applyEpisodeActions(twins, [update("a", { hook: "敲门声" }), update("nobody", { hook: "无" })]);
  expect(changed.map(({ hook }) => hook)).toEqual(["敲门声", undefined, undefined]);
  expect(applyEpisodeActions(twins, [{ op: "remove_episode", episodeId: "a" }])).toEqual([episode("b")]);
});
