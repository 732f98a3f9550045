/*
 * Runs the arc emergence node on one small chapter, with a scripted model reply and tools answered
 * in memory. A shared helper lays changes over the chapter and hands back the artifact, the ledger
 * write and the prompt, so that a test can see what was not done as well. The cases cover exits
 * before the model is asked, a full declaration, replies that yield nothing, and the removal of
 * outdated beats. The last one holds the prompt's own example against the parser.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { createArcEmergenceNode, parseArcEmergenceOutput } from "./arc-emergence-node";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

/**
 * The lists mix usable entries with ones that must fall out: line `x` has no name, `phase-2` has
 * no title and `card-2` is no character. Index 0 of `ep7` is valid and must not pass for a missing
 * one, while the -1 of `ep1` does count as missing.
 */
const chapter = {
  chapter_brief_input: { episodeId: "ep7", brief: { goal: "下井" } },
  episode_outlines: [
    { id: "ep1", index: -1 },
    { id: "ep7", index: 0 },
  ],
  "draft.initial": { text: "贺四下了井。" },
  scene_graph: {
    lines: [{ id: "line-1", name: "密信", visibility: { status: "open" }, is_main_thread: true }, { id: "x" }],
  },
  outline_phases: [{ id: "phase-1", title: "枯井", goal: "", hook: "账册" }, { id: "phase-2" }],
  asset_cards: [
    { id: "card-1", type: "character", name: "贺四" },
    { id: "card-2", type: "location", name: "枯井" },
  ],
};

/**
 * `landing` is the ledger tool's answer, and without it the tool answers undefined. The stored
 * beat has nothing but an id, and the prompt is later expected to show an empty list of beats in
 * its place.
 */
async function declare(changes: object, reply = "[]", landing?: Record<string, unknown>) {
  const generate = vi.fn<GenerateFunction>(async () => ({ content: reply, finishReason: "stop" }));
  const calls = answerTools({ query_arc: () => ({ beats: [{ id: "damaged" }] }), arc_ledger_update: () => landing });
  const run = { projectPath: "/长夜", artifacts: { ...chapter, ...changes } } as unknown as RunSnapshot;
  const { artifact } = await createArcEmergenceNode({ generate }).run({ requirement: "", run });
  // `written` and `prompt` stay undefined when the tool or the model was never called, which is
  // how the skip cases prove that nothing happened.
  return {
    artifact,
    written: calls.find(({ id }) => id === "arc_ledger_update")?.parameters,
    prompt: generate.mock.calls[0]?.[0].messages[0]?.content,
  };
}

// Each case's title is also the exact `skipped` text that the node must return.
it.each([
  ["no episodeId (chapter_brief_input lacks episode association)", { chapter_brief_input: {} }],
  [
    "no episodeIndex (episode not found in episode_outlines or index missing)",
    { chapter_brief_input: { episodeId: "ep1" } },
  ],
  ["no draft text (grounding authority missing)", { "draft.initial": { text: " \n" } }],
  [
    "no arc candidates (no lines/phases/character cards in scope)",
    { scene_graph: { lines: [{ id: "x" }] }, outline_phases: undefined, asset_cards: [] },
  ],
])("asks no model: %s", async (skipped, changes) => {
  expect(await declare(changes)).toEqual({
    artifact: { beats: [], lineCandidates: 0, volumeCandidates: 0, growthCandidates: 0, beatsProduced: 0, skipped },
    written: undefined,
    prompt: undefined,
  });
});

it("declares the beats as the chapter's own", async () => {
  // The episode, index 99 and id `b1` are the model's inventions. The node must put the chapter's
  // own values in their place.
  const beat = { arcRef: "line-1", arcKind: "line", action: "advance", episodeId: "x", episodeIndex: 99, id: "b1" };
  // The second action differs from the first only in `close` and is missing from the expected
  // beats. Losing it must not cost the other two.
  const actions = [beat, { ...beat, action: "close" }, { ...beat, arcRef: "phase-1", arcKind: "volume" }];
  const reply = JSON.stringify({ actions: actions.map((beat) => ({ type: "add_beat", beat })) });
  const landing = { ok: true, applied: true, beatCount: 2 };
  const { artifact, written, prompt } = await declare({}, reply, landing);
  const own = { action: "advance", episodeId: "ep7", episodeIndex: 0 };
  // The ids are built from arc, episode and action, as in `line-1::ep7::advance`.
  const beats = [
    { ...own, id: "line-1::ep7::advance", arcRef: "line-1", arcKind: "line" },
    { ...own, id: "phase-1::ep7::advance", arcRef: "phase-1", arcKind: "volume" },
  ];
  const counts = { lineCandidates: 1, volumeCandidates: 1, growthCandidates: 1 };
  expect(artifact).toEqual({ beats, ...counts, beatsProduced: 2, applied: true, fieldPatch: landing });
  expect(written).toEqual({ autoApply: true, actions: beats.map((beat) => ({ type: "add_beat", beat })) });
  for (const material of [
    '[{"id":"line-1","name":"密信","visibilityStatus":"open","is_main_thread":true}]',
    '[{"id":"phase-1","title":"枯井","hook":"账册"}]',
    '[{"characterId":"card-1","name":"贺四"}]',
    "【近来的节拍】\n[]",
    '{"goal":"下井"}',
  ]) {
    expect(prompt).toContain(material);
  }
  // A placeholder left in the prompt would mean that the template names a variable which the node
  // does not pass.
  expect(prompt).not.toContain("{{");

  // When the ledger gives no answer, the beats stay in the artifact beside a write error.
  expect((await declare({}, reply)).artifact).toMatchObject({ beats, writeError: "" });
  // Prose cannot be read as a reply, whereas `[]` can and merely declares nothing. The reasons
  // differ, but both keep the candidate counts, which are known before the model is asked.
  expect((await declare({}, "本章没有")).artifact).toMatchObject({
    ...counts,
    skipped: "LLM arc emergence failed after retries",
  });
  expect((await declare({})).artifact).toMatchObject({
    ...counts,
    skipped: "LLM produced no valid arc actions (no arc advanced/closed this chapter)",
  });
});

it("takes back what a former text of the chapter has done to the arcs", async () => {
  const told = (id: string, grounding: string, episodeId = "ep7") => ({ id, episodeId, grounding });
  // The draft is `贺四下了井。`. The first passage is not in it, so that beat goes. The second differs
  // only in punctuation and stays. The third belongs to another episode, and the last has no
  // passage to check.
  const beats = [
    told("closed", "灯灭了。"),
    told("stays", "贺四，下了井"),
    told("other", "灯灭了。", "ep1"),
    told("?", ""),
  ];
  const calls = answerTools({ query_arc: () => ({ beats }), arc_ledger_update: () => ({ ok: true }) });
  // The model declares nothing, so the removal must be the one write to the ledger.
  const generate: GenerateFunction = async () => ({ content: "[]", finishReason: "stop" });
  const run = { projectPath: "/长夜", artifacts: chapter } as unknown as RunSnapshot;
  await createArcEmergenceNode({ generate }).run({ requirement: "", run });
  const written = calls.filter(({ id }) => id === "arc_ledger_update").map(({ parameters }) => parameters.actions);
  expect(written).toEqual([[{ type: "remove_beat", beatId: "closed" }]]);
});

it("takes the prompt's own example whole", async () => {
  const { system } = await loadAgentPrompt("arc-emergence-agent");
  // The text may span several lines, but the example must stand on a single one. If the prompt
  // loses this layout, the example is empty and JSON.parse throws.
  const [, text = "", example = ""] = /正文是：\n(.+)\n应交：\n([^\n]+)\n/s.exec(system) ?? [];
  const actions = parseArcEmergenceOutput(example);
  expect(actions).toHaveLength(JSON.parse(example).actions.length);
  // For an action other than `add_beat` the expected value is false, which no text contains. So
  // every example action must add a beat and quote the text word for word.
  for (const action of actions) expect(text).toContain(action.type === "add_beat" && action.beat.grounding);
});
