/*
 * Runs the audits that follow a settled chapter against real story tools and a stubbed model, and
 * checks the reply lines, the requests sent and what the ledger then holds. `settle` plans the
 * beats, runs one chapter's audits and returns the lines with the requests so far. The model's
 * answers are queued before it is called, in the order in which auditor and adjudicator will ask.
 * The story stays open for the whole file, while the agent runtime is new for each test.
 */
import { type ArcBeat, arcRegistrySchema } from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { openStoryTools } from "../../../../tests/support/story-tools";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { toolRegistry } from "../tools/tool-registry";
import { fetchLatestArcAuditFindings, fetchLatestArcSnapshotProjection } from "./read-ledger";
import { runArcAuditPostSettle } from "./run-audits";

useShippedPrompts();
const story = openStoryTools();
afterAll(story.close);

let agents: AgentRuntimeInTest;
/** Of the auditor's own prompt, which so proves to be a good answer. */
let example: { arcSummary: { synopsis: string }; findings: object[] };
let opinion: string;
// Takes the example answers out of the shipped prompts: the first line that starts with `{"` and
// ends with `}`. A prompt without such a line gives an empty string, and for the auditor
// JSON.parse then fails the setup.
beforeEach(async () => {
  agents = startAgentRuntime();
  const exampleOf = async (role: string) => (await loadAgentPrompt(role)).system.match(/^\{".*\}$/m)?.[0] ?? "";
  example = JSON.parse(await exampleOf("arc-audit-agent"));
  opinion = await exampleOf("adjudicator-agent");
});
afterEach(() => {
  vi.restoreAllMocks();
  agents.close();
});

const beat = (arcRef: string, episodeIndex: number, more: Partial<ArcBeat> = {}): ArcBeat => ({
  id: `${arcRef}-${episodeIndex}`,
  arcRef,
  arcKind: "volume",
  action: "advance",
  episodeIndex,
  episodeId: `ep${episodeIndex}`,
  ...more,
});
const closes = { action: "close", grounding: "船靠了岸" } as const;
const line = { arcKind: "line" } as const;

/** The reply after the chapter of one episode; the volume's beats among `beats` that lie in it are the chapter's own. */
async function settle(episodeIndex: number, beats: ArcBeat[], { isAuto = false, outlined = 60 } = {}) {
  // The same beats go into the registry and, for this episode, into the chapter's summary, since a
  // closure is detected from the summary but its span is derived from the ledger.
  story.plan({ arc_registry: arcRegistrySchema.parse({ beats }) });
  const lines = await runArcAuditPostSettle({
    summary: { arcEmergenceBeats: beats.filter((own) => own.episodeIndex === episodeIndex), draftText: "船靠了岸。" },
    ctx: {
      sessionId: agents.leader.id,
      projectPath: story.projectDir,
      abort: new AbortController().signal,
      skillExecutor: agents.runtime,
    },
    episodeId: `ep${episodeIndex}`,
    episodeOutlines: Array.from({ length: outlined }, (_, index) => ({ id: `ep${index}`, index, title: `题${index}` })),
    sceneGraph: { nodes: [], lines: [{ id: "line-1", name: "密信" }] },
    outlinePhases: [{ id: "v1", title: "入江" }],
    autoApplyFlag: isAuto,
    chapterBrief: {},
    initialArtifacts: {},
  });
  // The mock keeps its calls for the whole test, so after a second `settle` this holds the earlier
  // requests too. `tools` below is likewise taken from the first call of the test.
  const requests = agents.generate.mock.calls.map(([{ messages }]) => String(messages.at(-1)?.content));
  return { lines, requests, tools: agents.generate.mock.calls.at(0)?.[0].tools?.map(({ id }) => id) };
}

it("audits a volume that the chapter closes, keeps the audit, and tells what it found", async () => {
  const [finding] = example.findings;
  // One finding for each route, so that every branch of the routing gives lines.
  const findings = [finding, { ...finding, route: "deviation" }, { ...finding, route: "gray" }];
  // The answer names another arc and another span on purpose. The lines below must still say v1
  // and #3-#9, the values the audit was asked about.
  const answer = { ...example, findings, arcRef: "v9", span: { fromEpisodeIndex: 0, toEpisodeIndex: 0 } };
  agents.generate.mockResolvedValueOnce(says(JSON.stringify(answer))).mockResolvedValueOnce(says(opinion));
  // Two volumes close in chapter 9, yet only v1 is audited: the two requests counted below are one
  // audit and one adjudication.
  const beats = [beat("v1", 3), beat("v1", 9, closes), beat("v2", 2), beat("v2", 9, closes)];
  const { lines, requests, tools } = await settle(9, beats);
  expect(lines.slice(0, 2)).toEqual([
    "",
    "弧审核：卷弧「v1」闭合关口大审完成——span #3-#9，findings 3（defect 1/deviation 1/gray 1），卷摘要已物化（含支线段 + 遗留钩子，供后续章导航）。",
  ]);
  const starts = [
    "  · [defect/foreshadow-payoff/missing] 账册撕掉的一页 — ",
    '    "最后一页是新撕的，毛边还白着"（第 4 章，枯井）；修复参考：',
    "  · 建议登记的决策（deviation 1 条——",
    "    [deviation/foreshadow-payoff] ",
    "  · 灰区 1 条——弧语境裁决器初审：",
    "    倾向：改稿 —— ",
    "    [gray/foreshadow-payoff] ",
  ];
  // Cuts each line to the length of the start expected at its place. A surplus line has no such
  // start and stays whole, so it fails the comparison.
  expect(lines.slice(2).map((told, at) => told.slice(0, starts[at]?.length))).toEqual(starts);
  expect(requests).toHaveLength(2);
  expect(requests[0]).toContain(
    '"structure":{"phase":{"id":"v1","title":"入江"}},"chapterList":[{"id":"ep3","index":3,',
  );
  expect(requests[0]).toContain("（无已物化弧摘要——首次弧审）");
  expect(requests[1]).toContain('"auditKind":"卷弧闭合大审","arcRef":"v1"');
  // Without `isAuto` the auditor must not be handed the tool that registers decisions.
  expect(tools).not.toContain("story_decisions_update");

  const { synopsis } = example.arcSummary;
  // Read back through the ledger, which proves that the audit was stored and not just reported.
  const snapshot = JSON.parse((await fetchLatestArcSnapshotProjection(story.projectDir)) ?? "");
  expect(snapshot).toMatchObject({ arcRef: "v1", span: { fromEpisodeIndex: 3, toEpisodeIndex: 9 }, synopsis });
  expect(await fetchLatestArcAuditFindings(story.projectDir)).toEqual(findings);
});

it("audits an arc that has stood still for more than ten chapters, once until it moves again", async () => {
  const beats = [
    beat("line-1", 2, line),
    beat("line-1", 5, line),
    beat("old", 1, line),
    beat("old", 2, { ...line, ...closes }),
  ];
  // From the last beat at 5 to chapter 15 are exactly ten chapters, which is not yet more than
  // ten. The arc `old` has been still for longer, but it was closed.
  expect(await settle(15, beats)).toMatchObject({ lines: [], requests: [] });

  agents.generate.mockResolvedValueOnce(says('{"findings":[]}'));
  // 16 - 5 = 11 chapters without a beat, the first distance that counts as standing still.
  const { lines, requests, tools } = await settle(16, beats, { isAuto: true });
  expect(lines).toEqual(["", "弧审核：停滞弧「line-1」专注审完成（11 章无节拍，span #2-#5，findings 0）："]);
  expect(requests[0]).toContain('"chaptersSinceLastBeat":11},"structure":{"line":{"id":"line-1","name":"密信"}}');
  expect(tools).toContain("story_decisions_update");
  // The stored audit reaches to #5 and the last beat is still at 5, so the arc counts as audited.
  expect((await settle(17, beats)).lines).toEqual([]);
  // The new beat at 18 lies beyond the audited #5, and 30 - 18 = 12, so the arc is due again: a
  // blank line and one line about it.
  expect((await settle(30, [...beats, beat("line-1", 18, line)])).lines).toHaveLength(2);
});

it("says so when an audit was due and there is none", async () => {
  const closing = [beat("v1", 3), beat("v1", 9, closes)];
  const [finding] = example.findings;
  // The first finding is the one accepted in the test above; the second differs from it only in
  // its empty quote.
  agents.generate.mockResolvedValueOnce(says(JSON.stringify({ findings: [finding, { ...finding, quote: "" }] })));
  expect((await settle(9, closing, { outlined: 0 })).lines).toEqual([
    "",
    "弧审核：卷弧「v1」闭合触发关口大审，但派发/解析失败——本次未审，下一卷闭合或手动重试（详见日志）。",
  ]);
  agents.generate.mockRejectedValueOnce(new Error("provider gone"));
  // The last beat is at 8 and 19 - 8 = 11, so an audit is due. The provider's error must end as a
  // line in the reply and not as an exception.
  expect((await settle(19, [beat("growth:贺四", 8, { arcKind: "growth" })])).lines).toEqual([
    "",
    "弧审核：停滞弧「growth:贺四」专注审派发/解析失败——本次未审（详见日志）。",
  ]);

  // Taken before the spy is set. Looked up later, `get` would be the mock itself and call itself
  // without end.
  const { get } = toolRegistry;
  const without = (missing: string) =>
    vi.spyOn(toolRegistry, "get").mockImplementation((id) => (id === missing ? undefined : get.call(toolRegistry, id)));
  // The audit succeeds but cannot be stored, so its line must carry both warnings, first the
  // failed storing and then the degraded reading.
  without("record_arc_audit");
  agents.generate.mockResolvedValueOnce(says('{"findings":[],"degraded":true,"degradationNote":"只读了一半"}'));
  expect((await settle(9, closing)).lines[1]).toMatch(
    /gray 0）——⚠ 快照落盘失败（findings 仍呈上）；⚠ degraded：只读了一半。$/,
  );
  // Replaces the mock above, so only `query_arc` is missing now. Without beats nothing can be
  // judged, and the reply stays empty although a volume closes.
  without("query_arc");
  expect((await settle(9, closing)).lines).toEqual([]);
});

it("has of a long volume only the chapters read that moved it", async () => {
  // From #0 to #39 are 40 chapters, but only three of them have a beat. Index 12 is named as
  // chapter 13, as the labels count from one.
  const { requests } = await settle(39, [beat("v1", 0), beat("v1", 12), beat("v1", 39, closes)]);
  expect(requests[0]).toContain("这条弧有 40 章");
  expect(requests[0]).toContain("点名：第1章《题0》、第13章《题12》、第40章《题39》。");

  // Now all 40 chapters have a beat. The list is held to 20 names and must still contain the first
  // and the last.
  const everywhere = Array.from({ length: 39 }, (_, at) => beat("v1", at));
  const many = await settle(39, [...everywhere, beat("v1", 39, closes)]);
  const named = many.requests
    .at(-1)
    ?.match(/点名：(.*)。/)?.[1]
    ?.split("、");
  expect(named).toHaveLength(20);
  expect([named?.[0], named?.at(-1)]).toEqual(["第1章《题0》", "第40章《题39》"]);
});
