/*
 * Checks the feedback text built from the author's picks: numbering, shortened quotes and the
 * added note.
 */
import { expect, it } from "vitest";
import { synthesizeEscalateFeedback } from "./escalation-feedback";

it("tells the writer of each decided finding by its own number, and what the author adds", () => {
  // The third quote is 32 units long; a cut at 30 would split the emoji, so 29 characters and an
  // ellipsis remain.
  const items = [{ quote: "钟".repeat(30) }, { quote: "灯" }, { quote: `${"钟".repeat(29)}😀灯` }];
  expect(synthesizeEscalateFeedback(items, ["accept", "ignore", "revise"], "  ")).toBe(
    `#1 [${"钟".repeat(30)}] 接受为真相；#3 [${"钟".repeat(29)}…] 修订`,
  );
  expect(synthesizeEscalateFeedback(items, [undefined, "revise"], " 慢一点 ")).toBe("#2 [灯] 修订\n补充说明：慢一点");
});
