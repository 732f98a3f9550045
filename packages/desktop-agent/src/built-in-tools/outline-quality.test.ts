/*
 * Checks the advice that outlineUpdateWithQualityGates adds to a proposed outline. A fake
 * executor, installed through setExecuteToolFn, answers both remote calls: the update gets a
 * prepared reply, and the reading of the stored outline gets a text or an error. The helper
 * propose runs the tool once and returns its answer, the ids called in order and the codes of the
 * issues found.
 */
import { afterEach, expect, it, vi } from "vitest";
import { z } from "zod";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { setExecuteToolFn } from "../tools/tool-executor";
import { outlineUpdateWithQualityGates } from "./outline-quality";

const tool = outlineUpdateWithQualityGates({
  id: "outline_update",
  class: "read",
  description: "",
  parameters: z.object({}),
});
const context: ToolContext = { sessionId: "s", projectPath: "/p", abort: new AbortController().signal };
const whole = {
  central_conflict: "周守拙要查清沉船，船行要他闭嘴",
  major_turning_points: [{ type: "core-anchor", label: "起吊" }],
  ending_direction: "真相大白，他离开码头",
};
const proposal: ToolResult = {
  title: "outline_update",
  output: "大纲更新已备好。",
  metadata: { type: "field_patch", field: "outline", action: "set", data: whole },
};

// The executor is shared by the whole module, so a bare mock replaces it after each test and no
// canned answer leaks into the next.
afterEach(() => setExecuteToolFn(vi.fn()));

/** `stored` is what the project's outline reads as; an error stands for a reading that fails. */
async function propose(outline: unknown, stored: string | Error, reply = proposal) {
  const called: string[] = [];
  setExecuteToolFn(async (id) => {
    called.push(id);
    if (id === "outline_update") return reply;
    // The tool catches this failure while reading the stored outline and then judges the proposal
    // alone.
    if (stored instanceof Error) throw stored;
    return { title: id, output: stored };
  });
  const answer = await tool.execute({ outline }, context);
  // A reply without gaps carries no qualityGateIssues, so the fallback turns it into an empty list
  // of codes.
  const issues = (answer.metadata?.qualityGateIssues ?? []) as { code: string }[];
  return { answer, called, codes: issues.map(({ code }) => code) };
}

/**
 * Prose instead of JSON, so the reading yields no record to merge with the proposal.
 */
const NO_OUTLINE = "项目尚未建立大纲（outline 为空）。";
/**
 * Drops the key altogether. In the merge a missing key keeps the stored value, whereas a blank
 * one, as in the third case below, overwrites it and is reported.
 */
const { central_conflict: _, ...withoutConflict } = whole;

it.each<[string, unknown, string | Error, string[]]>([
  ["nothing missing", whole, NO_OUTLINE, []],
  ["a gap that the stored outline fills", withoutConflict, JSON.stringify(whole), []],
  [
    "a text that the proposal empties",
    { ...whole, central_conflict: " " },
    JSON.stringify(whole),
    ["central_conflict"],
  ],
  ["anchors without a name", { ...whole, major_turning_points: [{ label: "" }] }, "[]", ["major_turning_points"]],
  ["a stored outline that cannot be read", withoutConflict, new Error("disk"), ["central_conflict"]],
  ["no outline at all", undefined, "", ["central_conflict", "major_turning_points", "ending_direction"]],
])("names what an outline lacks: %s", async (_name, outline, stored, lacking) => {
  const { codes } = await propose(outline, stored);
  // The order counts too: issues follow the order of the gates, not that of the outline's members.
  expect(codes).toEqual(lacking.map((field) => `has_${field}`));
});

it("adds its advice to the reply and leaves the proposal as it is", async () => {
  const { answer } = await propose({ ...whole, ending_direction: "" }, NO_OUTLINE);
  expect(answer).toEqual({
    title: "outline_update",
    output: `大纲更新已备好。

大纲质量提示（不阻断——草案仍会呈给作者审阅；以下是长篇大纲的常见缺口，建议趁这次产出补全）：
- 大纲缺结局方向——长篇没有终点站，中段会失去引力。建议：写明结局方向（一句话即可：圆满/悲剧/开放式，落在谁身上、了结什么）`,
    metadata: {
      ...proposal.metadata,
      qualityGateIssues: [
        expect.objectContaining({ severity: "warning", targets: [{ kind: "field", id: "ending_direction" }] }),
      ],
    },
  });
});

it("looks at nothing when no proposal came of the call", async () => {
  const refusal = { title: "outline_update", output: "outline must be an object" };
  const { answer, called } = await propose(undefined, NO_OUTLINE, refusal);
  // Identity, not mere equality: a reply whose metadata is not a field patch is handed back
  // untouched, before the stored outline is read, hence the single id below.
  expect(answer).toBe(refusal);
  expect(called).toEqual(["outline_update"]);
});
