/*
 * Checks what the window is told of each node, from the bare projectors up to the wrapped node and
 * its events. The helper told runs one projector through the spec map and reads the summary into
 * Chinese text, so the expectations hold the final wording instead of keys. Tables and edge cases
 * cover the projectors; the later tests wrap a stub node and look at results, errors and emitted
 * events together. The last one writes a real draft archive into a temporary folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChainNodeArtifact, ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import { expect, it, onTestFinished, vi } from "vitest";
import { asRead } from "../../../../../tests/support/node-text";
import { writeDraftCheckpointArchive } from "../../chapter-candidates/draft-archive";
import type { ChainNodeDef, NodeResult, RunSnapshot } from "../../contracts/chapter-chain";
import { createAbortError } from "../../runs/abort";
import { blockedChainNodeArtifactLine, MISSING_SUMMARY } from "./line-parts";
import { CHAIN_NODE_ARTIFACT_SPECS } from "./node-artifact-specs";
import { emitChainNodeArtifactFor, withNodeArtifact } from "./with-node-artifact";

/** What the window is told of a node's artifact. */
function told(nodeId: string, artifact: unknown, stateKey = "", stored: Record<string, unknown> = {}) {
  // A run with nothing but artifacts is enough, since the projectors read no other part of it.
  const run = { artifacts: stored } as RunSnapshot;
  const summary = CHAIN_NODE_ARTIFACT_SPECS.get(nodeId)?.project(run, { stateKey, artifact });
  if (!summary) throw new Error(`Nothing is told of ${nodeId}`);
  // Each told call also checks the English reading: no raw text key, no full-width Chinese
  // punctuation and no unfilled placeholder such as {n. JSON's own braces pass because a quote or
  // a closing brace follows them, not a word character.
  expect(JSON.stringify(asRead(summary, "en-US"))).not.toMatch(/chain\.line|[：（）、]|\{\w/);
  return asRead(summary);
}
const line = (text: string): ChainNodeArtifactSummary => ({ kind: "line", line: text });
const missing = line("（快照缺失）");

it("has one answer for every node whose artifact is missing or of another shape", () => {
  // The ids come from the map itself, so a node added there is covered without a change here.
  for (const nodeId of CHAIN_NODE_ARTIFACT_SPECS.keys()) {
    // An array and a bare string stand for the wrong shape, beside undefined and null.
    for (const artifact of [undefined, null, [], "正文"]) expect(told(nodeId, artifact)).toEqual(missing);
  }
});

it.each<[nodeId: string, artifact: object, line: string]>([
  ["revision-optimizer-node", { optimizer_failed: true }, "意图编译失败：原因不明"],
  ["revision-optimizer-node", { optimizerNoOp: true, reason: "no-review-latest" }, "没有要改的，直接写稿"],
  ["revision-optimizer-node", { change: { summary: "收紧" }, scope: { anchor: {} } }, "选区改稿意图：收紧"],
  ["revision-optimizer-node", { change: { summary: "收紧" } }, "整章改稿意图：收紧（找不到引文，改整章）"],
  ["revision-optimizer-node", { change: {} }, "（快照缺失）"],
  ["draft-writer-agent", { text: "灯 灭了\n", passageText: " " }, "整章交付：3 字"],
  ["draft-writer-agent", { title: "靠岸", text: "灯", wordCount: 2100 }, "整章交付《靠岸》：1 字"],
  ["draft-writer-agent", { title: "靠岸", passageText: "灯 灭" }, "段落级修订产出：2 字（待保义护栏放行）"],
  ["lint-node", { summary: {}, degraded: true }, "去味扫描：这一章没有扫描"],
  [
    "lint-node",
    { summary: { total: 2, high: 1, low: 1 }, issues: ["?", { title: "套话" }] },
    "去味扫描：2 命中（高 1 / 中 0 / 低 1） · 首项：套话",
  ],
  ["world-merge-node", { writes: [1], totalPatches: 4, totalSubjects: 2 }, "世界状态：1 个时点 · 4 条变更 · 2 主体"],
  ["world-merge-node", { writeErrors: [1, 2] }, "世界状态：0 个时点 · 0 条变更 · 0 主体 · 2 片未能写入"],
  ["emotion-verify-node", { degraded: true }, "情绪轨迹校验：没有可比的情绪曲线"],
  ["emotion-verify-node", { flags: [] }, "情绪轨迹校验：合乎计划"],
  ["emotion-verify-node", { flags: Array(50).fill("平") }, `情绪轨迹校验：${Array(50).fill("平").join("、")}`],
  [
    "emotion-verify-node",
    { flags: Array(51).fill("平") },
    `情绪轨迹校验：${Array(50).fill("平").join("、")}……等 51 项`,
  ],
  ["promise-emergence-node", { gapsDetected: 2 }, "伏笔登记：2 处缺口 · 没有新登记"],
  ["arc-emergence-node", { beats: [], skipped: "" }, "弧节拍：0 条"],
  ["arc-emergence-node", { beats: [], unread: true }, "没有读成，可重新提取"],
  ["promise-emergence-node", { gapsDetected: 2, unread: true }, "没有读成，可重新提取"],
  ["story-sync-agent", { patches: [], summary: "0 patches from rules", unread: true }, "没有读成，可重新提取"],
  ["world-extractor-physical", { patches: [], subjects: [], unread: true }, "没有读成，可重新提取"],
  [
    "arc-emergence-node",
    { beats: [1], lineCandidates: 3, writeError: "disk" },
    "弧节拍声明：1 条（候选 线 3 / 卷 0 / 成长 0） · 未能写入",
  ],
  [
    "chapter-summary-node",
    { ok: true, summary: "\n 贺四上岸 \n他走了", tokenEstimate: 90, truncated: true },
    "章摘要已写好（截断）",
  ],
  ["chapter-summary-node", { summary: "没有正文" }, "章摘要：没有写成"],
  ["storytime-drift-node", {}, "故事时间：未核对"],
  ["storytime-drift-node", { checked: true, warnings: [1] }, "故事时间：1 个时点落在本章场景之外"],
  ["mention-ledger-node", { ok: true, rowCount: 7, signals: [1] }, "出场台账：7 行 · 1 条共现信号"],
  ["story-sync-agent", { patches: [], summary: "" }, "反哺提取：0 条设定变更——"],
  ["feedback-ledger-node", { written: ["review.latest"] }, "反馈台账：1/3 项已写入"],
  ["feedback-ledger-node", { written: [], summary: "没有章" }, "反馈台账：未写入"],
])("%s: %j", (nodeId, artifact, text) => {
  // State key and stored artifacts keep their empty defaults, so each row depends on its artifact
  // alone and the draft writer stays out of its research branch.
  expect(told(nodeId, artifact)).toEqual(line(text));
});

it("tells of a suspended research instead of a draft", () => {
  const suspended = { kind: "verify_exhausted", rounds: 3 };
  // The state key "research_brief" selects the suspended branch, and the kind is translated while
  // the rounds are passed on as a number.
  expect(told("draft-writer-agent", { suspended }, "research_brief")).toEqual(
    line("动笔前的核查没有通过：资料没有查齐（3 轮）"),
  );
  // A research brief without a suspension is no draft either, hence the line for a missing
  // artifact.
  expect(told("draft-writer-agent", { brief: {} }, "research_brief")).toEqual(missing);
});

it("reads the guard's verdict where this lap has left it", () => {
  // The two verdicts differ in every told detail, so the line shows which of them was read.
  const accepted = { verdict: "clean", findings: [], forceAccepted: true, summary: "照旧" };
  const held = { verdict: "soft-violation", findings: [1, 2] };
  const stored = { revision_guard: accepted };
  // The result lies under the guard's own key, so it wins over the older record in the run.
  expect(told("revision-guard-agent", held, "revision_guard", stored)).toEqual(line("保义护栏：稍离原意 · 发现 2 条"));
  // The result is now a draft without a verdict, so the stored record is read, with the author's
  // pass and the summary behind it.
  expect(told("revision-guard-agent", { text: "正文" }, "draft.initial", stored)).toEqual(
    line("保义护栏：通过（作者放行） · 发现 0 条——照旧"),
  );
});

it("keeps every event small", () => {
  const brief = { goal: "" };
  // The empty brief serializes to 11 characters, which leaves room for 8181. Each added character
  // is one UTF-16 unit and is not escaped, so the first brief measures exactly 8192 and the next
  // 8193.
  const room = 8192 - JSON.stringify(brief).length;
  expect(told("brief-compiler-node", { goal: "字".repeat(room) })).toMatchObject({ kind: "brief-card" });
  expect(told("brief-compiler-node", { goal: "字".repeat(room + 1) })).toEqual(
    line("任务卡过大（8193 字符）已省略展示"),
  );

  // One unit over the text cap of 200. The first text is cut to 200 and gets an ellipsis;
  // long.slice(1) has exactly 200 and must come back whole.
  const long = "字".repeat(201);
  const cut = `${long.slice(1)}…`;
  const finding = { dimension: long, grounding: long.slice(1), note: "改" };
  const row = { label: cut, severity: "soft", quote: long.slice(1), note: "改" };
  // The "?" is dropped before the rows are counted, so the total is 1. The missing severity
  // becomes "soft".
  expect(told("brief-reviewer-node", { verdict: "revise", findings: [finding, "?"] })).toEqual({
    kind: "findings",
    verdict: "revise",
    summary: "",
    findings: [row],
    total: 1,
  });

  // 60 findings exceed the cap of 50, and the second dimension has no findings at all and must add
  // no row.
  const dimensions = [{ name: "叙事", findings: Array(60).fill({ subClass: "视角" }) }, { name: "节奏" }];
  const audit = told("multi-review-agent", { dimensions });
  expect(audit).toMatchObject({ total: 60, findings: { length: 50, 0: { label: "叙事/视角", severity: "info" } } });

  // The first patch finds its subject's name by id and the last has only a path. The "?" gives no
  // item but still counts in the total of 3.
  const patch = { subjectId: "character:4", path: "place", op: "replace", summary: "上岸" };
  expect(
    told("world-extractor-physical", {
      patches: [patch, "?", { path: "x" }],
      subjects: [{ id: "character:4", name: "贺四" }],
    }),
  ).toEqual({
    kind: "items",
    label: "物理：1 个主体",
    items: ["贺四：上岸", "x"],
    total: 3,
  });
  // Exactly 50 actions fill the list without a cut, so the total of 120 can only come from
  // actionsProduced.
  const actions = Array(50).fill({ type: "add_promise", promise: { title: "灯油", id: "p1" } });
  const promises = { actions, actionsProduced: 120, applied: true };
  const label = "伏笔登记（已写入）";
  expect(told("promise-emergence-node", promises)).toEqual({
    kind: "items",
    label,
    items: Array(50).fill("埋下：灯油"),
    total: 120,
  });
  // An empty writeError still counts as an error.
  expect(told("promise-emergence-node", { actions, actionsProduced: 0, writeError: "" })).toMatchObject({
    label: "伏笔登记（未能写入）",
  });
});

it("tells of each result, and never changes or breaks the node's run", async () => {
  const events: ChainNodeArtifact[] = [];
  const input = { requirement: "", run: { artifacts: {} } as RunSnapshot };
  // Wraps a stub node; unless a case passes its own emit, its events gather in the shared list
  // that is compared further down.
  const wrapped = (run: () => Promise<NodeResult>, emit = (event: ChainNodeArtifact) => void events.push(event)) =>
    withNodeArtifact({ id: "route-agent", node: { run } } as unknown as ChainNodeDef, emit).node.run(input);
  const result = (artifact: unknown) => ({ stateKey: "route_decision", artifact });

  const decided = result({ decision: "accept_as_truth" });
  // toBe asks for the same object, so a wrapper that copied the result would fail here.
  expect(await wrapped(async () => decided)).toBe(decided);
  const broken = result({ error: true, message: "" });
  // An error may also be returned instead of thrown; it is told as a failure and handed on
  // unchanged.
  expect(await wrapped(async () => broken)).toBe(broken);
  await expect(wrapped(() => Promise.reject(new Error("no credit")))).rejects.toThrow("no credit");
  // An abort is rethrown like other errors but adds no event.
  await expect(wrapped(() => Promise.reject(createAbortError("stopped")))).rejects.toThrow("stopped");
  // An emit that throws must not reach the node's caller; the call count shows that it was tried.
  const noWindow = vi.fn(() => {
    throw new Error("no window");
  });
  expect(await wrapped(async () => decided, noWindow)).toBe(decided);
  expect(noWindow).toHaveBeenCalledOnce();
  const place = { nodeId: "route-agent", role: "route-agent" };
  // Three events from five runs: the abort tells nothing and the throwing emit stores nothing. The
  // empty message reads as "unknown error".
  expect(events.map((event) => ({ ...event, summary: asRead(event.summary) }))).toEqual([
    { ...place, summary: { kind: "route-decision", decision: "accept_as_truth", reason: "" } },
    { ...place, summary: line("节点失败：unknown error") },
    { ...place, summary: line("节点失败：no credit") },
  ]);

  const circular: Record<string, unknown> = {};
  // JSON.stringify throws on a circular value, which makes the brief's projector fail from inside.
  circular.self = circular;
  emitChainNodeArtifactFor(
    "brief-compiler-node",
    input.run,
    { stateKey: "chapter_brief", artifact: circular },
    (event) => events.push(event),
  );
  // The failure ends as the missing line and is still emitted.
  expect(events.at(-1)?.summary).toEqual(MISSING_SUMMARY);
  expect(asRead(blockedChainNodeArtifactLine("missing [draft.initial]"))).toEqual(
    line("节点受阻：missing [draft.initial]"),
  );
});

it("says with a failure where the written draft is kept", async () => {
  const projectPath = mkdtempSync(join(tmpdir(), "novel-"));
  // Registered before the archive is written, so the folder goes even if a later step fails.
  onTestFinished(() => rmSync(projectPath, { recursive: true }));
  await writeDraftCheckpointArchive(projectPath, "ep-1", "灯灭了。");
  // Episode and text repeat what was archived, since the lookup is given both along with the
  // project's path.
  const artifacts = { chapter_brief_input: { episodeId: "ep-1" }, "draft.initial": { text: "灯灭了。" } };
  const emit = vi.fn<(artifact: ChainNodeArtifact) => void>();
  const run = () => Promise.reject(new Error("overloaded_error"));
  const node = withNodeArtifact({ id: "route-agent", node: { run } } as unknown as ChainNodeDef, emit).node;
  await expect(node.run({ requirement: "", run: { projectPath, artifacts } as never })).rejects.toThrow(
    "overloaded_error",
  );
  // The caller still gets the raw error, while the line is worded for a reader and ends with the
  // archived file's path.
  expect(asRead(emit.mock.lastCall?.[0].summary ?? MISSING_SUMMARY)).toMatchObject({
    line: expect.stringMatching(/^节点失败：服务商正忙.*。写好的这一稿存在 .*draft-v1\.md$/),
  });
});
