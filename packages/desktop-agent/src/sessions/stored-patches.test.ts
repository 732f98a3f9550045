/*
 * Checks that withoutLargePatches hands back the very same object when its patches are small, and
 * otherwise empties only the data of large ones.
 */
import { expect, it } from "vitest";
import { withoutLargePatches } from "./stored-patches";

const patch = (data: unknown) => ({ type: "field_patch", field: "scene_graph", action: "set", data });
const message = (metadata: Record<string, unknown>) => ({
  id: "m",
  role: "tool" as const,
  content: "",
  createdAt: 1,
  toolResults: [{ toolCallId: "t", toolName: "write_chapter", output: "好", metadata }],
});

it("keeps a conversation free of long plans, and all else as it is", () => {
  const small = message({ type: "field_patch", data: "灯", emotionCurvePatch: patch(["灯"]) });
  expect(withoutLargePatches(small)).toBe(small);

  // The quotes of JSON make it 100,003 characters, just over the limit; as a plain summary it
  // stays.
  const plan = "灯".repeat(100_001);
  const stored = withoutLargePatches(message({ summary: plan, sceneGraphPatch: patch(plan), ...patch(plan) }));
  expect(stored).toEqual(message({ summary: plan, sceneGraphPatch: patch(undefined), ...patch(undefined) }));
});
