/*
 * Checks the short texts of a node's row: the chip made from its artifact summary, the inline text
 * and details line from summarizeNode, and the sentences from nodeText. The cases run through the
 * zh-CN translations, so a changed wording there changes what has to be expected here. The
 * builders at the top fill in the fields that a case does not turn on.
 */
import type { ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { translate } from "../../locales/translate";
import { artifactChipView } from "./artifact-chip";
import type { NodeTier } from "./node-catalog";
import { type LiveProse, nodeText, summarizeNode } from "./node-summary";

const t = (key: string, vars?: Record<string, string | number>) => translate("zh-CN", key, vars);
const finding = (severity: string) => ({ label: "", severity, quote: "", note: "" });
/**
 * The total stays 73 however many findings are listed, so a text that says 73 has read total and
 * not the length of the list.
 */
const findings = (...severities: string[]): ChainNodeArtifactSummary => ({
  kind: "findings",
  summary: "",
  findings: severities.map(finding),
  total: 73,
});

// Block, missing and hard count as hard, warn as soft; info adds nothing to the text. Critical and
// constructor count as neither, the latter being also a name that plain objects inherit. The last
// three cases check only the tone.
it.each<[string, ChainNodeArtifactSummary, unknown]>([
  ["hard and soft ones", findings("block", "missing", "warn"), { text: "2 硬 1 软", tone: "err" }],
  ["hard ones", findings("hard", "info"), { text: "1 硬", tone: "err" }],
  ["neither", findings("critical", "constructor"), { text: "0 软", tone: "warn" }],
  ["none", findings(), { text: "通过", tone: "ok" }],
  ["none, with a verdict", { ...findings(), verdict: "能写" } as never, { text: "能写", tone: "ok" }],
  ["a way on", { kind: "route-decision", decision: "Accept_escalate", reason: "" }, { tone: "ok" }],
  ["a question", { kind: "route-decision", decision: "escalate_user", reason: "" }, { tone: "warn" }],
  ["another lap", { kind: "route-decision", decision: "auto_revise", reason: "" }, { tone: "loop" }],
])("a chip for %s", (_, summary, chip) => {
  expect(artifactChipView(summary, t)).toMatchObject(chip as object);
});

const line: ChainNodeArtifactSummary = { kind: "line", line: "通过" };
/**
 * 1250 characters come out as 1.3K. They are reasoning, which a row of tier quick must not
 * mention.
 */
const thought = { reasoning: [{ messageId: "m", text: "思".repeat(1250) }] };
const tools = [{ nodeId: "", toolName: "", inputSummary: "", resultCount: 0, status: "ok" as const }];

// The last two columns are the inline text and the details line; false means that the row has
// nothing to open. In the last case the space is not counted, which leaves 2.
it.each<[NodeTier, Partial<ChainTimelineEntry>, LiveProse | undefined, string, string | false]>([
  ["quick", { summary: line, ...thought }, undefined, "通过", false],
  ["quick", { summary: findings("hard") }, undefined, "", false],
  ["quick", { summary: { kind: "brief-card", brief: {} as never } }, undefined, "", "产出卡"],
  ["analysis", { summary: line }, undefined, "通过", false],
  ["analysis", { summary: line, ...thought }, undefined, "", "思考流 · 1.3K 字 ｜ 通过"],
  ["analysis", { summary: findings("hard"), ...thought }, undefined, "", "思考流 · 1.3K 字 ｜ 73 条发现"],
  ["writer", { summary: line }, undefined, "通过", false],
  ["writer", { summary: line, tools }, undefined, "", "调查 1 次 ｜ 通过"],
  ["writer", { tools }, { text: "雨 夜", streaming: true }, "2 字", "调查 1 次 ｜ 正文流"],
])("a row of tier %s with %o", (tier, entry, liveProse, inline, details) => {
  // The case's own fields come last, so that they win over the defaults.
  const row = { nodeId: "", seq: 1, status: "done", tools: [], reasoning: [], at: 0, ...entry } as ChainTimelineEntry;
  const summary = summarizeNode(row, tier, liveProse, t);
  expect([summary.inline, summary.hasDetails && summary.details]).toEqual([inline, details]);
});

it("tells why a node has failed in the author's words, and where its draft is", () => {
  const failed = 'LLM node "route-agent" failed after 2 attempts: [key_001/writer] fetch failed';
  const kept = { key: "draftKept", values: { file: "draft-v1.md" } };
  expect(nodeText([{ key: "failed", values: { reason: failed } }, kept], t)).toBe(
    `节点失败：${t("errors.serverUnreachable")}。写好的这一稿存在 draft-v1.md`,
  );
});
