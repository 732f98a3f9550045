/*
 * Checks which tool results become failed rows of a batch report, and where a long output is cut.
 */
import { expect, it } from "vitest";
import { type TextValues, translate } from "../../locales/translate";
import { collectBatchToolRows, truncateByCodePoints } from "./batch-report-rows";

it("marks what failed as the conversation does, and not a chapter that tells of failure", () => {
  const errors = ["provider is gone"];
  // The first text speaks of failure but carries no metadata, so it is not marked. The second
  // shows its summary's errors in place of the bare status.
  const toolResults = [
    { toolCallId: "1", toolName: "chapter_read", output: "他失败了。错误在他。" },
    {
      toolCallId: "2",
      toolName: "write_chapter",
      output: "status: error",
      metadata: { summary: { status: "error", errors } },
    },
    { toolCallId: "3", toolName: "start_batch", output: "已有活跃批量", metadata: { ok: false } },
  ];
  const message = { id: "m", role: "tool", content: "", createdAt: 0, batchId: "b", toolResults } as const;
  const t = (key: string, values?: TextValues) => translate("zh-CN", key, values);
  expect(collectBatchToolRows([message as never], "b", t)).toMatchObject([
    { output: "他失败了。错误在他。", isError: false },
    { output: "provider is gone", isError: true },
    { isError: true },
  ]);
});

it("cuts a long output between characters", () => {
  // Each lantern takes two code units: five units, three characters. A cut after two units would
  // split the first lantern.
  expect(truncateByCodePoints("灯🏮🏮", 3)).toBe("灯🏮🏮");
  expect(truncateByCodePoints("灯🏮🏮", 2)).toBe("灯🏮…");
});
