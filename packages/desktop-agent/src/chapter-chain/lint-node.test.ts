/*
 * Checks the lint node with a small engine of two rules, one for reviewing models and one for
 * humans. The scan helper runs the node on a made-up record and returns the artifact alone.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { engineOf } from "../../../../tests/support/lint-rules";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { createLintNode, emptyLintChapterReport } from "./lint-node";

beforeEach(() => {
  logger.level = "silent";
});

const pattern = (text: string, review: string) => ({
  id: text,
  review,
  detector: { type: "regex", targets: [text] },
});
const engine = engineOf(pattern("不禁", "agent"), pattern("竟然", "human"));

/**
 * The default engine can be replaced by a getter that yields nothing or rejects.
 */
async function scan(draft: unknown, getEngine = async () => engine as typeof engine | undefined) {
  const artifacts = { "draft.initial": draft, chapter_brief_input: { episodeId: "ep-12" } };
  const run = { runId: "r", artifacts } as unknown as RunSnapshot;
  return (await createLintNode({ getEngine }).run({ requirement: "", run })).artifact;
}

it("keeps what the reviewing models are to see", async () => {
  const report = await scan({ text: "他不禁笑了，竟然。" });
  expect(report).toMatchObject({ chapterId: "ep-12", issues: [{ ruleId: "不禁" }], summary: { total: 1 } });
  // The text hits only the human rule, so the hit is filtered out. It was scanned all the same,
  // which the visible characters and the absent degraded mark show.
  const harmless = await scan({ text: "竟然。" });
  expect(harmless).toMatchObject({ issues: [], summary: { total: 0, visibleChars: 2 } });
  expect(harmless).not.toHaveProperty("degraded");
});

it("never holds up the chapter, and does not pass for clean when nothing was scanned", async () => {
  const unscanned = emptyLintChapterReport("ep-12");
  // Each of these drafts has no text to scan, whatever its shape.
  for (const draft of [undefined, [], "正文", { text: "" }, { text: null }])
    expect(await scan(draft)).toEqual(unscanned);
  expect(await scan({ text: "灯" }, async () => undefined)).toEqual(unscanned);
  expect(await scan({ text: "灯" }, vi.fn().mockRejectedValue(new Error("broken")))).toEqual(unscanned);
});
