/*
 * Runs the diagnosis tool against a real project.yaml in a temporary runtime, with the world state
 * and the model's answers faked. A test writes a plan, fills `patches`, fixes what
 * `agents.generate` replies and then calls `diagnose`. It checks both the returned report and,
 * through `shownScenes`, the request that the agent was sent. `context` and `patches` are shared
 * and are set afresh before each test, so a test must set its patches before it diagnoses.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseRippleImpacts, type RippleImpactReport, type WorldPatch } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { BackfillResult } from "../contracts/chapter-chain";
import type { ToolContext } from "../contracts/tool";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { logger } from "../runs/logger";
import { diagnoseImpactsTool } from "./diagnose-impacts";

useShippedPrompts();

let agents: AgentRuntimeInTest;
let context: ToolContext;
let patches: Partial<WorldPatch>[];

beforeEach(() => {
  agents = startAgentRuntime();
  const { projectPath, leader, runtime } = agents;
  // The runtime doubles as the skill executor. Without one the tool can neither backfill nor ask
  // an agent, which one test below relies on.
  context = { projectPath, sessionId: leader.id, abort: new AbortController().signal, skillExecutor: runtime };
  patches = [];
  // The answer reads `patches` when the tool is called, not now, so a test may reassign the
  // variable later, even in the middle of a diagnosis.
  answerTools({ query_world_slice: () => ({ slices: [{ patches }] }) });
});
afterEach(() => {
  vi.restoreAllMocks();
  agents.close();
});

const patch = (subjectId: string, storyTime: number, value: string): Partial<WorldPatch> => ({
  subjectId,
  storyTime,
  value,
  path: "/at",
  op: "replace",
  axis: "physical",
  source: "derived",
});
/**
 * Scenes share one presentation order unless `more` replaces it, so story time is what sets them
 * apart.
 */
const scene = (id: string, storyTime: number, more: object = {}) => ({
  id,
  storyTime,
  presentationOrder: { chapter: 0, pos: 0 },
  ...more,
});

/** `stale`: the fields that an earlier change has overtaken. */
function plan(stale: readonly string[], nodes: object[] = [], more: object = {}) {
  // The version and source are filler for the tool, which looks for `stale: true` alone.
  const field_metadata = Object.fromEntries(stale.map((field) => [field, { version: 1, source: "user", stale: true }]));
  // The line ties the tag "thread" to card-sword, so a scene can depend on that card without
  // naming it in assetRefs.
  const lines = [{ id: "thread", name: "剑", thread_ref: "card-sword" }];
  // There is always a chapter unless `more` replaces the novel. With an empty world state this is
  // what calls for a backfill.
  const project = { field_metadata, scene_graph: { nodes, lines }, novel: { chapters: [{ id: "c" }] }, ...more };
  // JSON is also valid YAML, so no YAML writer is needed.
  writeFileSync(join(agents.projectPath, "project.yaml"), JSON.stringify(project));
}

async function diagnose(given = context) {
  const { output, metadata } = await diagnoseImpactsTool.execute({}, given);
  // Spreading metadata that is undefined adds nothing, so this also serves the result for an
  // unreadable project.
  return { output, ...(metadata as RippleImpactReport & { staleFields: string[] }) };
}
const shownScenes = (): Record<string, unknown>[] => {
  // Takes the latest request only, so after two diagnoses the scenes of the second are seen.
  const request = String(agents.generate.mock.lastCall?.[0].messages.at(-1)?.content);
  // The tool serialises `scenes` before `lines` on a single line, and the pattern depends on that
  // key order and on the absence of indentation.
  return JSON.parse(request.match(/^\{"scenes".*$/m)?.[0] ?? "{}").scenes;
};

it("lets an agent hold each scene against what has happened by then", async () => {
  // The reply is the example out of the shipped prompt itself, so the test fails if the prompt
  // teaches a format that the parser does not accept.
  const example = (await loadAgentPrompt("ripple-diagnosis-agent")).system.match(/^ *(\{".*\})$/m)?.[1] ?? "";
  const warn = vi.spyOn(logger, "warn");
  const others = Array.from({ length: 9 }, (_, at) => patch(`other-${at}`, 3, "城里"));
  // The patches are out of story order on purpose. He-si has a state at 5 and another at 9, and
  // the nine others all begin at 3.
  patches = [patch("he-si", 9, "渡口"), ...others, patch("he-si", 5, "井边")];
  plan(["outline"], [scene("late", 9, { assetRefs: ["he-si"] }), scene("first", 0), scene("middle", 5)]);
  agents.generate.mockResolvedValue(says(example));

  const { output, findings, summary, degraded } = await diagnose();
  expect(findings.slice(0, 2)).toEqual(parseRippleImpacts(example)?.findings);
  // The scene at time 0 lies before the earliest patch, at 3, so the tool adds this finding after
  // the two from the agent.
  expect(findings.slice(2)).toMatchObject([
    { code: "no-events", targets: [{ id: "first" }], message: expect.stringContaining("该 storyTime 前无 events") },
  ]);
  expect(degraded).toBe(true);
  // The added finding counts twice, as a warning and as degraded, so 1 + 2 + 1 describes three
  // findings and not four.
  const heading = `涟漪诊断完成：1 个 stale 字段 → 3 候选场 → 3 findings\n（1 error / 2 warning / 1 degraded）。\n${summary}`;
  expect(output.startsWith(`${heading}\n- [error] 贺四在渡口把船卖给了老秦`)).toBe(true);
  expect(output).toMatch(/（scene-night-crossing） 建议：让他去.*\n- \[warning\] .*\n- \[warning\] 场 first/);
  const [late, first, middle] = shownScenes();
  // Eight subjects are told at most. The scene's own he-si comes first although others were known
  // earlier, and seven of the nine others fill the rest.
  expect(JSON.parse(String(late?.worldStateSummary))).toMatchObject([
    { subjectId: "he-si", state: { at: "渡口" } },
    ...Array.from({ length: 7 }, () => ({})),
  ]);
  expect(first).toMatchObject({ worldStateSummary: "无", degraded: true });
  // The scene at 5 must not learn what happens at 9, even though a later scene stands before it in
  // the plan.
  expect(middle?.worldStateSummary).not.toContain("渡口");
  expect(warn).not.toHaveBeenCalled();
});

it("looks only at the scenes that refer to cards when nothing but cards has changed", async () => {
  agents.generate.mockResolvedValue(says('{"findings":[],"summary":"没有问题","degraded":false}'));
  const nodes = [scene("a", 1, { assetRefs: ["card-he"] }), scene("b", 1, { lineTags: ["thread"] }), scene("c", 1)];
  patches = [patch("x", 0, "家")];
  // Scene a names card-he, b reaches card-sword through its line, and c refers to no card. A card
  // without an id must not disturb the match.
  plan(["asset_cards"], nodes, { asset_cards: [{ id: "card-he" }, { id: "card-sword" }, { name: "无名" }] });
  expect(await diagnose()).toMatchObject({ findings: [], degraded: false });
  expect(shownScenes().map(({ id }) => id)).toEqual(["a", "b"]);
  // One stale field that is not about cards is enough to bring all three scenes back.
  plan(["asset_cards", "outline"], nodes);
  await diagnose();
  expect(shownScenes()).toHaveLength(3);

  plan(["asset_cards"], nodes, { asset_cards: [{ id: "card-nobody" }] });
  expect((await diagnose()).output).toContain("（仅设定类 stale 但 scene.assetRefs 未填");
  plan(["outline"]);
  expect((await diagnose()).output).toBe("stale 字段（outline）无可缩小的候选场（scene_graph 为空）。");
  plan([], nodes);
  expect((await diagnose()).output).toContain("无需涟漪诊断");
  writeFileSync(join(agents.projectPath, "project.yaml"), "a: [");
  expect((await diagnose()).output).toContain("无法读取 project.yaml");
  // The four early exits above cost no model call; the two calls are those that showed scenes.
  expect(agents.generate).toHaveBeenCalledTimes(2);
});

it.each<[string, Partial<BackfillResult> | Error, string]>([
  ["whole", { ok: true }, "✓ 已自动补提取"],
  ["in parts", { ok: true, degraded: true }, "⚠️ 项目有旧章"],
  ["not at all", new Error("model gone"), "⚠️ 项目有旧章"],
])("first reads older chapters into the world state: %s", async (_, result, lastLine) => {
  plan(["outline"], [scene("a", 1)]);
  agents.generate.mockResolvedValue(says('{"findings":[],"summary":"没有问题","degraded":false}'));
  const runBackfill = vi.spyOn(agents.runtime, "runBackfill").mockImplementation(async () => {
    if (result instanceof Error) throw result;
    // Only a whole backfill leaves a patch behind. Scene a, at time 1, then has a known world from
    // time 0 on when candidates are looked up again.
    if (!result.degraded) patches = [patch("x", 0, "家")];
    return { ok: true, ...result };
  });
  const { output, findings } = await diagnose();
  expect(runBackfill).toHaveBeenCalledTimes(1);
  expect(output.split("\n").at(-1)).toContain(lastLine);
  // A world that stays empty leaves one no-events finding for the only scene.
  expect(findings).toHaveLength(patches.length === 0 ? 1 : 0);
});

it("says what it could not judge when no agent answers", async () => {
  plan(["outline"], [scene("a", 1), scene("b", 2)]);
  // With no executor the backfill is given up at once and no agent can be asked, so each scene
  // gets its own finding.
  const { output, findings, degradationNote } = await diagnose({ ...context, skillExecutor: undefined });
  expect(findings.map(({ message }) => message)).toEqual([
    expect.stringMatching(/^场 a .*（旧章未补提取）/),
    expect.stringMatching(/^场 b /),
  ]);
  expect(degradationNote).toBe(
    "L2 ripple-diagnosis-agent dispatch/parse failed → L1 degraded fallback (AC6) 项目有旧章但无 world state 数据（backfill needed）。",
  );
  expect(output).toContain("所有候选场标 degraded");

  // Now both scenes have a known world, so an unreadable answer degrades the report without adding
  // findings.
  patches = [patch("x", 0, "家")];
  agents.generate.mockResolvedValue(says("看不出来。"));
  expect(await diagnose()).toMatchObject({
    findings: [],
    degraded: true,
    summary: expect.stringContaining("未能完成"),
  });
});

it("begins with the scenes that are still to be written, and tells a state that lasts once", async () => {
  agents.generate.mockResolvedValue(says('{"findings":[],"summary":"没有问题","degraded":false}'));
  // Five hundred lasting values would swamp a summary if all were told. The later sale must still
  // show in under 1000 characters.
  const scars = Array.from({ length: 500 }, (_, at) => ({ ...patch("he-si", 0, "旧伤"), path: `/scars/${at}` }));
  patches = [...scars, { ...patch("he-si", 1, "卖给老秦"), path: "/scars/船" }];
  const episodes = ["one", "two", "three", "four"];
  const inEpisode = (id: string, at: number) =>
    scene(id, at, { episodeId: id, assetRefs: ["he-si"], title: "夜渡", summary: "他撑船过江" });
  // The index doubles as story time, so the episodes stand at 0, 1, 2 and 3.
  plan(["outline"], episodes.map(inEpisode), {
    episode_outlines: episodes.map((id, index) => ({ id, index, title: id })),
    novel: {
      chapters: ["a", "b"].map((id, sort_order) => ({ id, title: id, sort_order })),
      episode_chapters: { one: "a", two: "b" },
    },
  });
  await diagnose();
  const shown = shownScenes();
  // Unwritten scenes come in story order, then the written ones from the latest back.
  expect(shown.map(({ id }) => id)).toEqual(["three", "four", "two", "one"]);
  expect(shown[0]?.worldStateSummary).toContain("卖给老秦");
  expect(String(shown[0]?.worldStateSummary).length).toBeLessThan(1000);
  // Nothing changes between times 2 and 3, so the second scene only points to the first.
  expect(shown[1]?.worldStateSummary).toBe('[{"subjectId":"he-si","state":"同 three"}]');
  // The sale happens at 1, after scene one at 0.
  expect(shown[3]?.worldStateSummary).not.toContain("老秦");
});

it("shows an agent no more scenes than a prompt can hold, and says how many were left out", async () => {
  agents.generate.mockResolvedValue(says('{"findings":[],"summary":"没有问题","degraded":false}'));
  // Each patch has a different first digit, so no two states are equal and none can be told by
  // reference to another.
  patches = Array.from({ length: 9 }, (_, at) => patch("x", at, `${at}${"长".repeat(30_000)}`));
  plan(
    ["outline"],
    Array.from({ length: 9000 }, (_, at) => scene(`s${at}`, at)),
  );
  const { output, findings, degraded, degradationNote } = await diagnose();
  expect(shownScenes().map(({ id }) => id)).toEqual(["s0", "s1", "s2"]);
  expect(findings).toEqual([]);
  // Every scene has a known world from time 0, so the report is degraded only because 9000 - 3 =
  // 8997 scenes went unseen.
  expect(degraded).toBe(true);
  for (const told of [output, degradationNote]) expect(told).toContain("另有 8997 场没有判断");
});
