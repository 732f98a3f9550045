/*
 * Checks how beats are written to the arc registry and what is then read from them: spans, stalled
 * arcs and closed volumes.
 */
import { expect, test } from "vitest";
import { deriveArcSpan, detectArcStagnation, detectVolumeClosure } from "./arc-progress";
import { type ArcBeat, applyArcLedgerActions, arcLedgerActionSchema, arcRegistrySchema } from "./arc-registry";

/**
 * `fields` comes last and can override the defaults. The id made here differs in form from the one
 * the ledger derives.
 */
function beat(arcRef: string, episodeIndex: number, fields: Partial<ArcBeat> = {}): ArcBeat {
  const episodeId = `e${episodeIndex}`;
  return {
    id: `${arcRef}-${episodeIndex}`,
    arcRef,
    episodeId,
    episodeIndex,
    arcKind: "line",
    action: "advance",
    ...fields,
  };
}

test("declaring the same beat again replaces it under its first id", () => {
  // Without an id the ledger derives one from arc, episode and action. The third write matches the
  // first on these, so it replaces that beat and its own id is lost, while the `close` beat stands
  // beside it.
  const { id: _, ...advance } = beat("line-a", 3);
  const registry = applyArcLedgerActions(
    arcRegistrySchema.parse({ version: 2 }),
    [
      { ...advance, note: "初稿" },
      { ...advance, action: "close", grounding: "她把信烧了。" },
      { ...advance, id: "own", note: "改稿" },
    ].map((written) => arcLedgerActionSchema.parse({ type: "add_beat", beat: written })),
  );
  expect(registry).toMatchObject({
    beats: [
      { id: "line-a::e3::advance", note: "改稿" },
      { id: "line-a::e3::close", action: "close" },
    ],
    version: 2,
  });
});

test("an arc closes only with a sentence from the text, but an older registry still loads", () => {
  // Whitespace does not count as a quoted sentence. The rule sits on the action and not on the
  // registry, which accepts the same beat below.
  const close = beat("line-a", 3, { action: "close", grounding: " \n" });
  const refusal = arcLedgerActionSchema.safeParse({ type: "add_beat", beat: close });
  expect(refusal.error?.issues).toMatchObject([
    { path: ["beat", "grounding"], message: "close beat 必须带正文原句 grounding（弧闭合声明的锚定，design §2）" },
  ]);
  expect(arcRegistrySchema.parse({ beats: [close] }).beats).toEqual([close]);
});

test("open lines and growth arcs stall once their last beat lies too far back", () => {
  const beats = [
    beat("line-a", 5),
    beat("growth:c1", 6, { arcKind: "growth" }),
    beat("line-a", 2),
    beat("line-closed", 3, { action: "close" }),
    beat("line-closed", 4),
    beat("volume-1", 1, { arcKind: "volume" }),
  ];
  // At episode 15 `line-a` is exactly 10 behind, which is not yet over the limit; at 16 it is 11
  // behind, and the growth arc 10. `line-closed` stays out although a beat follows its close.
  expect(detectArcStagnation(beats, 15)).toEqual([]);
  expect(detectArcStagnation(beats, 16)).toEqual([
    {
      arcRef: "line-a",
      arcKind: "line",
      lastBeatEpisodeIndex: 5,
      chaptersSinceLastBeat: 11,
      span: { fromEpisodeIndex: 2, toEpisodeIndex: 5 },
    },
  ]);
  // With a limit of 3 the distances 5 and 4 both count. The arcs come in the order of their first
  // beats in the list.
  expect(detectArcStagnation(beats, 10, 3).map((arc) => arc.arcRef)).toEqual(["line-a", "growth:c1"]);
  expect(deriveArcSpan(beats, "unknown")).toBeUndefined();
});

test("an episode closes a volume, not a line", () => {
  const volume = beat("volume-1", 9, { arcKind: "volume", action: "close" });
  const beats = [
    beat("line-a", 9, { action: "close" }),
    beat("volume-0", 8, { arcKind: "volume", action: "close" }),
    volume,
  ];
  // `toBe` asks for the very beat from the list, not a copy. The other two fail on kind or on
  // episode.
  expect(detectVolumeClosure(beats, "e9")).toBe(volume);
  expect(detectVolumeClosure(beats, "e1")).toBeUndefined();
});
