/*
 * Checks the text that tells the leader how to behave: which rules open it in each combination of
 * modes, how many lines it has, and whether its section names match the ones expected of the state
 * snapshot. Lines are mostly compared by their first 24 characters, so wording further along can
 * change freely.
 */
import { expect, test } from "vitest";
import { buildInteractionCapabilitySegment } from "./capability-segment";
import { buildSessionStateSnapshot } from "./state-snapshot";

const openings = (text: string) => text.split("\n").map((line) => line.slice(0, 24));

test.each([
  ["normal", "readonly", 34, ["present_result 是「收尾」工具", "Autonomy = 微操 (readonly):"]],
  ["normal", "suggest", 35, ["present_result 是「收尾」工具", "Autonomy = 半自动 (suggest):"]],
  [
    "discuss",
    "suggest",
    36,
    ["Behavior mode = discuss.", "收尾契约", "present_result 是「收尾」工具", "Locked fields:"],
  ],
  [
    "plan",
    "auto",
    37,
    ["Behavior mode = plan.", "收尾契约", "present_result 是「收尾」工具", "Autonomy = 全权 (auto):"],
  ],
] as const)("%s with %s begins with its own rules", (behaviorMode, permissionMode, lineCount, first) => {
  const text = buildInteractionCapabilitySegment({ behaviorMode, permissionMode });
  const lines = openings(text);
  // The counts follow from the modes. Normal with suggest gives 35; readonly drops the style card
  // for 34; discuss adds two behaviour lines and drops the autonomy line for 36; plan adds two for
  // 37.
  expect(lines).toHaveLength(lineCount);
  expect(lines.slice(1, 1 + first.length)).toEqual(
    first.map((opening) => expect.stringContaining(opening.slice(0, 24))),
  );
  expect(text.includes("dispatch_style_analyzer")).toBe(permissionMode !== "readonly");
});

test("a session without modes is told what an ordinary one is told", () => {
  const ordinary = buildInteractionCapabilitySegment({ behaviorMode: "normal", permissionMode: "suggest" });
  expect(buildInteractionCapabilitySegment({})).toBe(ordinary);
});

test("prompt and state snapshot call each other's sections by the same names", () => {
  const prompt = openings(buildInteractionCapabilitySegment({})).join("\n");
  const snapshot = buildSessionStateSnapshot({ session: {} });
  for (const name of ["创作管线", "第一问", "设定深化能力", "角色弧设计能力"]) {
    expect(prompt).toMatch(new RegExp(`^${name}`, "m"));
  }
  expect(snapshot).toMatch(/^设定覆盖/m);
});
