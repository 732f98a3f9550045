/*
 * Pins down how the search schemas and one index check treat input at the edges of what they
 * accept. Plain objects go through a zod schema or a predicate, and the tests compare the parsed
 * value, the success flag or the issue messages. Search tool parameters are pulled into range,
 * whereas catalog paging and evaluation cases are refused when they break a rule.
 */
import { describe, expect, test } from "vitest";
import { z } from "zod";
import { tessaryCraftQuerySchema } from "./craft-search";
import { catalogEntriesRequestSchema } from "./entity-catalog";
import { evalCaseSchema } from "./evaluation-set";
import { isVectorArmDegraded } from "./index-status";
import { relationQuerySchema, tessaryStoryQuerySchema } from "./story-search";

describe("the parameters of a search tool", () => {
  test("are brought into their range, and a fraction is refused", () => {
    // `toEqual` skips keys that are undefined, so the optional filters need not be listed.
    expect(tessaryStoryQuerySchema.parse({})).toEqual({ query: "", k: 10 });
    expect(tessaryStoryQuerySchema.parse({ k: 0 }).k).toBe(1);
    expect(tessaryCraftQuerySchema.parse({ k: 80 }).k).toBe(50);
    expect(tessaryStoryQuerySchema.safeParse({ k: 2.5 }).success).toBe(false);
    // Depth 9 comes down to 5 and budget 0 goes up to 1; the other keys are left out of the
    // comparison.
    expect(relationQuerySchema.parse({ seed_entry_id: "c1", depth: 9, budget: 0 })).toMatchObject({
      depth: 5,
      budget: 1,
    });
  });

  test("tell the model their range and what they are for", () => {
    // The input side describes what a caller may send, before defaults and clamping apply.
    const { properties } = z.toJSONSchema(tessaryStoryQuerySchema, { io: "input" });
    expect(properties?.k).toEqual({
      type: "integer",
      minimum: 1,
      maximum: 50,
      default: 10,
      description: "返回条目数（默认 10）",
    });
  });
});

test("a page of the catalog is never clamped: the agent would miss rows without noticing", () => {
  expect(catalogEntriesRequestSchema.parse({})).toEqual({ limit: 20 });
  expect(catalogEntriesRequestSchema.safeParse({ limit: 100 }).success).toBe(true);
  // Each request breaks a single bound by one step.
  for (const request of [{ limit: 0 }, { limit: 101 }, { offset: -1 }]) {
    expect(catalogEntriesRequestSchema.safeParse(request).success).toBe(false);
  }
});

// Without a configured model nothing counts as degraded, not even with 100 pending. With one, a
// single pending item or one other stored model is enough.
test.each([
  [{ configuredModelId: null, pending: 100, storedModels: ["old"] }, false],
  [{ configuredModelId: "m", pending: 0, storedModels: [] }, false],
  [{ configuredModelId: "m", pending: 0, storedModels: ["m"] }, false],
  [{ configuredModelId: "m", pending: 1, storedModels: ["m"] }, true],
  [{ configuredModelId: "m", pending: 0, storedModels: ["m", "old"] }, true],
])("%j is degraded: %s", (check, degraded) => {
  expect(isVectorArmDegraded(check)).toBe(degraded);
});

describe("an evaluation case", () => {
  const read = (expected: object) =>
    evalCaseSchema.safeParse({ id: "q1", query: "谁拿走了玉佩", expected: [expected] });
  // Gives undefined when the parse succeeds, so a case accepted by mistake fails the comparison
  // too.
  const messages = (expected: object) => read(expected).error?.issues.map((issue) => issue.message);

  test("names an entry or a chapter", () => {
    expect(read({ chapterId: " ch3 ", charSpan: [0, 9] }).data?.expected).toEqual([
      { chapterId: "ch3", charSpan: [0, 9] },
    ]);
    expect(messages({ charSpan: [0, 9] })).toEqual([
      "expected 至少给 entryId 或 chapterId 之一（charSpan 是加分项，不能单独作锚）",
    ]);
    // The end is exclusive, so [9, 9] covers nothing and is refused although the entry id is a
    // valid anchor.
    expect(messages({ entryId: "e", charSpan: [9, 9] })).toEqual(["charSpan 须 [起, 止) 且 起 < 止"]);
    expect(read({ entryId: "  " }).success).toBe(false);
  });
});
