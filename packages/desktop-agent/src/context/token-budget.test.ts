/*
 * Fixes the arithmetic of the token estimates with exact numbers: what each part of a message
 * costs, on which side of a limit the limit itself falls, and how far one observation moves the
 * calibration. The pinned text is tested here too, since its budget rests on the same estimate.
 */
import type { PinnedContextItem } from "@tessary/shared-contracts";
import { expect, it, test } from "vitest";
import { renderPinnedContext } from "./pinned-context";
import {
  estimateMessagesTokens,
  isProjectionOverflow,
  resolveContextWindowTokens,
  shouldTriggerCompaction,
  updateCalibrationRatio,
} from "./token-budget";

it("counts text, reasoning, tools and images of a message", () => {
  const message = { id: "m", createdAt: 0, content: "x".repeat(7) };
  // Seven characters at 3.5 each make 2 tokens, and the frame adds 4.
  expect(estimateMessagesTokens([{ ...message, role: "user" }])).toBe(2 + 4);
  const image = { path: "a.png", b64hash: "" };
  expect(estimateMessagesTokens([{ ...message, role: "user", images: [image, image] }])).toBe(2 + 4 + 5_000);
  const toolCalls = [{ id: "c", name: "search", arguments: "{}" }];
  // The reasoning costs 1. The call costs 13: 10 for its frame, 1 for the arguments and 2 for the
  // name.
  expect(estimateMessagesTokens([{ ...message, role: "assistant", reasoning: "想", toolCalls }])).toBe(2 + 4 + 1 + 13);
  const toolResults = [{ toolCallId: "c", toolName: "search", output: "x".repeat(35) }];
  // 10 for the frame and 10 for the output; the 2 of the content are not counted.
  expect(estimateMessagesTokens([{ ...message, role: "tool", toolResults }])).toBe(4 + 20);
});

test("the red line and the room for the answer", () => {
  // The red line is inclusive at 950,000, 95% of the default window.
  expect(shouldTriggerCompaction(0, 949_999)).toBe(false);
  expect(shouldTriggerCompaction(1, 949_999)).toBe(true);
  expect(shouldTriggerCompaction(0, 740_000, 1.3)).toBe(true);
  // This limit is exclusive: 967,232 and the reserve of 32,768 fill the window exactly and still
  // fit.
  expect(isProjectionOverflow(967_232)).toBe(false);
  expect(isProjectionOverflow(967_233)).toBe(true);

  const windows = [0, -5, Number.POSITIVE_INFINITY, undefined, 8_000].map(resolveContextWindowTokens);
  expect(windows).toEqual([1_000_000, 1_000_000, 1_000_000, 1_000_000, 8_000]);

  // 1 × 0.8 + 1.2 × 0.2 = 1.04.
  expect(updateCalibrationRatio(1, 1200, 1000)).toBeCloseTo(1.04);
  expect(updateCalibrationRatio(1.5, 0, 1000)).toBe(1.5);
});

it("pins the most important texts, as many as fit", () => {
  const item = (label: string, priority: number, tokens = 1): PinnedContextItem => {
    return {
      id: label,
      type: "custom",
      label,
      content: "x".repeat(tokens * 3.5),
      priority,
      createdAt: 0,
      source: "auto",
    };
  };
  const labels = (...items: PinnedContextItem[]) => renderPinnedContext(items).match(/(?<=### )\w+/g);

  expect(renderPinnedContext([])).toBe("");
  expect(renderPinnedContext([item("b", 1), item("c", 1), item("a", 2)])).toBe(
    "### a [custom]\nxxx\n\n### b [custom]\nxxx\n\n### c [custom]\nxxx",
  );
  // The third item would fit, but the second has already ended the list.
  expect(labels(item("first", 3, 100_000), item("large", 2, 30_000), item("small", 1))).toEqual(["first"]);
  expect(renderPinnedContext([item("huge", 1, 200_000)])).toBe(
    `### huge [custom]\n${"x".repeat(447_930)}\n[... truncated]`,
  );
});
