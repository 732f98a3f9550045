/*
 * Runs the promise emergence node with tools answered in memory and a mocked model, and checks the
 * artifact, the first ledger update and the prompt. All tests but the last go through `emerge`,
 * which turns a few overrides into tool answers, a model reply and a run. The node asks the model
 * after it has found gaps and writes after it has valid actions, so an undefined prompt or
 * `written` shows how far it came.
 */
import { estimateTextTokens, type PromiseAction, type WorldPatch } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { createPromiseEmergenceNode, parsePromiseEmergenceOutput } from "./promise-emergence-node";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

const scene = (id: string, episodeId: string) => ({ id, episodeId, storyTime: 42, lineTags: [] });
const artifacts = {
  "draft.initial": { text: "“临州？没去过。”" },
  chapter_brief_input: { episodeId: "ep7" },
  scene_graph: { nodes: [scene("ep7-s2", "ep7"), scene("ep8-s1", "ep8")] },
};
const fact = (subjectId: string, storyTime: number, reader = "没去过") => ({
  subjectId,
  storyTime,
  path: "/knows/临州",
  op: "replace",
  axis: "cognitive",
  source: "derived",
  value: { objective: "去过", reader_perceived: reader },
});

interface World {
  patches?: object[];
  registry?: object;
  reply?: string | Error;
  landing?: Record<string, unknown>;
  changes?: object;
  contextWindowTokens?: number;
}

async function emerge({
  patches = [fact("柳三娘", 42)],
  registry,
  reply = "[]",
  landing,
  changes,
  contextWindowTokens,
}: World) {
  const generate = vi.fn<GenerateFunction>(async () => {
    if (reply instanceof Error) throw reply;
    return { content: reply, finishReason: "stop" };
  });
  const calls = answerTools({
    // A query with `axes` gets just the patches that have a value, one without gets them all. A
    // patch stripped of its value thus stands for a world that is known but has nothing on the
    // layered axes.
    query_world_slice: ({ axes }) => ({
      slices: [{ patches: patches.filter((patch) => !axes || "value" in patch) }],
    }),
    ...(registry && { query_promise: () => ({ ok: true, ...registry }) }),
    promise_ledger_update: () => landing,
  });
  const run = { projectPath: "/长夜", artifacts: { ...artifacts, ...changes } } as unknown as RunSnapshot;
  const { stateKey, artifact } = await createPromiseEmergenceNode({ generate, contextWindowTokens }).run({
    requirement: "",
    run,
  });
  expect(stateKey).toBe("promise_emergence");
  // This is the first ledger update of the run. Outdated beats are removed before the model's
  // actions are written, so where both happen the removal shows up here.
  const written = calls.find(({ id }) => id === "promise_ledger_update")?.parameters;
  return { artifact, written, prompt: generate.mock.calls[0]?.[0].messages[0]?.content };
}

const beat = (promiseId: string, sceneRef?: string) => ({ promiseId, sceneRef, kind: "plant", id: "b1" });
const addBeat = (promiseId: string, sceneRef?: string) => ({ type: "add_beat", beat: beat(promiseId, sceneRef) });

it("asks no model where the reader knows what is", async () => {
  const skipped = (reason: string) => ({ gapsDetected: 0, actionsProduced: 0, skipped: reason });
  const unknownWorld = skipped("no world-state patches (query_world_slice unavailable or empty)");
  const noGaps = skipped("no perspective gaps detected (no within-axis objective/reader divergence)");
  const { value, ...physical } = fact("柳三娘", 42);
  // An empty first answer makes the node ask again without axes. `[]` stays empty and counts as an
  // unknown world; `[physical]` turns up in the second query, so the node goes on and finds no
  // gaps.
  for (const [patches, artifact] of [
    [[], unknownWorld],
    [[physical], noGaps],
    [[fact("柳三娘", 42, "去过")], noGaps],
  ] as const) {
    expect(await emerge({ patches: [...patches] })).toEqual({ artifact, written: undefined, prompt: undefined });
  }
});

it("writes every valid action, and lists the first of them", async () => {
  const registry = { promises: [{ id: "临州", status: "open" }], beats: [] };
  // 61 actions go in and 60 are written: the first names no scene and is dropped. The artifact
  // lists 50 of them, while `actionsProduced` still counts 60.
  const actions = [addBeat("临州"), ...Array.from({ length: 60 }, (_, at) => addBeat("临州", `s${at}`))];
  const landing = { ok: true, applied: true, promiseCount: 1, beatCount: 60 };
  const { artifact, written, prompt } = await emerge({
    registry,
    reply: `可以登记：\n\`\`\`json\n${JSON.stringify(actions)}\n\`\`\``,
    landing,
  });
  expect(written).toMatchObject({ autoApply: true, actions: { length: 60 } });
  expect(artifact).toMatchObject({
    gapsDetected: 1,
    actionsProduced: 60,
    actions: { length: 50 },
    applied: true,
    fieldPatch: landing,
  });
  // A model numbers its beats anew in every chapter.
  expect(JSON.stringify(written)).not.toContain("b1");
  expect(prompt).toContain(JSON.stringify(registry));
  expect(prompt).toContain('[{"id":"ep7-s2"');
  expect(prompt).not.toContain("ep8-s1");
  expect(prompt).not.toContain("{{");
});

it("shows the ledger as it stands after the chapter, and writes over none of it", async () => {
  const promises = ["临州", "渡口", "旧契"].map((id) => ({
    id,
    title: id,
    summary: id,
    status: "fulfilled",
    autoFulfill: true,
  }));
  const told = (promiseId: string, episodeId: string, kind: string) => ({
    promiseId,
    episodeId,
    kind,
    sceneRef: episodeId,
  });
  const beats = [
    told("临州", "ep7", "plant"),
    told("临州", "ep8", "payoff"),
    told("渡口", "ep8", "plant"),
    told("旧契", "ep90", "plant"),
  ];
  // The indexes are 0, 1 and 64. Seen from ep7, ep8 lies within the ten episodes that count as
  // soon and ep90 does not, so 旧契, planted there, is missing from the prompt.
  const changes = { episode_outlines: ["ep7", "ep8", "ep90"].map((id, at) => ({ id, title: id, index: at ** 6 })) };
  const again = { id: "渡口", title: "换了名字", summary: "换了说法" };
  const firstBeat = { sceneRef: "ep7-s2", kind: "plant" };
  const actions = [{ type: "add_promise", promise: again, firstBeat }];
  const reply = JSON.stringify({ actions });
  const { prompt, written } = await emerge({ registry: { promises, beats }, changes, reply });
  // The id is registered already, so the new title and summary are dropped and the first beat
  // alone is written.
  expect(written?.actions).toEqual([{ type: "add_beat", beat: { ...firstBeat, promiseId: "渡口" } }]);
  // Stored as fulfilled, 临州 is paid off in ep8 and therefore still open after ep7. 渡口 leads
  // because no beat of it has been told by then.
  const shown = (id: string) => `{"id":"${id}","title":"${id}","summary":"${id}","status":"open"}`;
  expect(prompt).toContain(`"promises":[${shown("渡口")},${shown("临州")}]`);
  expect(prompt).toContain('"beats":[{"promiseId":"临州","sceneRef":"ep7","episodeId":"ep7","kind":"plant"}]');
});

it("leaves what is planned for the scene, and takes back what a former text has paid off", async () => {
  const told = { promiseId: "临州", sceneRef: "ep7-s2", episodeId: "ep7" };
  const planned = { ...told, id: "plan", kind: "advance", note: "让她说漏嘴" };
  const paidOff = { ...told, id: "paid", sceneRef: "ep7-s1", kind: "payoff", grounding: "她去过。" };
  const registry = { promises: [{ id: "临州", status: "open" }], beats: [planned, paidOff] };
  const removal = [{ type: "remove_beat", beatId: "paid" }];
  // The draft does not hold "她去过。", so the payoff goes; the plan has no grounding to look for and
  // stays. This comes before the search for gaps, hence a removal even where there are none.
  expect((await emerge({ registry, patches: [fact("柳三娘", 42, "去过")] })).written?.actions).toEqual(removal);

  const reply = JSON.stringify([{ type: "add_beat", beat: { ...told, kind: "plant", grounding: "没去过" } }]);
  const { written } = await emerge({ registry: { ...registry, beats: [planned] }, reply });
  // Promise and scene match the plan, so its kind alone changes, from advance to plant, and the
  // note survives.
  expect(written?.actions).toEqual([{ type: "update_beat", beatId: "plan", patch: { kind: "plant" } }]);
});

it("tells why nothing was registered", async () => {
  const reply = JSON.stringify({ actions: [addBeat("临州", "ep7-s2")] });
  expect((await emerge({ reply: new Error("overloaded") })).artifact).toEqual({
    gapsDetected: 1,
    actionsProduced: 0,
    skipped: "LLM emergence failed after retries",
    unread: true,
  });
  // This reply is readable JSON, but its `actions` is no list, so the reason differs from that of
  // a failed call.
  expect((await emerge({ reply: '{"actions":"无"}', changes: { chapter_brief_input: {} } })).artifact).toMatchObject({
    skipped: "LLM produced no valid Promise actions (gaps not judged as Promise)",
  });

  const { artifact } = await emerge({ reply });
  expect(artifact).toMatchObject({ actionsProduced: 1, writeError: "" });
  expect(artifact).not.toHaveProperty("applied");
});

it("keeps the prompt of a long novel within bounds: open promises and fresh gaps stay", async () => {
  const filler = "灯".repeat(400);
  const promises = Array.from({ length: 900 }, (_, at) => ({
    id: `p${at}`,
    title: filler,
    status: at % 9 === 0 ? "open" : "fulfilled",
  }));
  const beats = promises.map(({ id }) => beat(id, "s1"));
  // 7 and 900 share no factor, so each story time from 0 to 899 occurs once, out of order. The
  // closing 号 keeps subject 1 from being found inside subject 11.
  const patches = Array.from({ length: 900 }, (_, at) => fact(`${filler}${at}号`, (at * 7) % 900));
  const { prompt = "", artifact } = await emerge({ patches, registry: { promises, beats } });
  expect(estimateTextTokens(prompt)).toBeLessThan(50_000);
  expect(estimateTextTokens(prompt)).toBeGreaterThan(40_000);
  expect(artifact).toMatchObject({ gapsDetected: 900 });
  expect(prompt.match(/"status":"\w+"/g)).toEqual(Array(100).fill('"status":"open"'));
  const shown = (patches as unknown as WorldPatch[]).filter(({ subjectId }) => prompt.includes(subjectId));
  const times = shown.map(({ storyTime }) => storyTime).sort((a, b) => a - b);
  // The times are distinct, so when n gaps are shown and the earliest is 900 − n, they are the n
  // latest.
  expect(times[0]).toBe(900 - times.length);

  // The reply takes at most half of the window, which leaves the prompt at least (80,000 − 40,000)
  // / 2.5 = 16,000 estimated tokens. For 32,768 it is at least 6,553, and the one gap must still
  // fit.
  const small = await emerge({ patches, registry: { promises, beats }, contextWindowTokens: 80_000 });
  expect(estimateTextTokens(small.prompt)).toBeLessThan(19_000);
  expect(small.prompt).toContain('"status":"open"');
  const smallest = await emerge({ contextWindowTokens: 32_768 });
  expect(smallest.prompt).toContain('"subjectId":"柳三娘"');
});

it("takes the prompt's own example whole", async () => {
  const { system } = await loadAgentPrompt("promise-emergence-agent");
  const [, materials = "", text = "", example = ""] =
    /账上有一笔(.+?)正文是：\n(.+)\n应交：\n([^\n]+)\n/s.exec(system) ?? [];
  const actions: PromiseAction[] = parsePromiseEmergenceOutput(example);
  expect(actions).toHaveLength(JSON.parse(example).actions.length);
  for (const action of actions) {
    const given =
      action.type === "add_promise" ? action.firstBeat : action.type === "add_beat" ? action.beat : undefined;
    expect(text).toContain(given?.grounding);
    expect(materials).toContain(`"id":"${given?.sceneRef}"`);
    // Without its closing brace, the gap in the answer also matches one in the materials that goes
    // on with further fields.
    expect(materials).toContain(JSON.stringify(given?.emergedFromGap).slice(0, -1));
  }
});
