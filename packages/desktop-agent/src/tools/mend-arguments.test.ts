/*
 * Pins down which slips in a model's arguments are mended and which are left for the tool to
 * refuse. The schema has one member for each kind of slip, and a union inside a list for faults
 * that lie deeper.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { mendArguments } from "./mend-arguments";

const action = z.discriminatedUnion("op", [
  z.object({ op: z.literal("move"), id: z.string(), place: z.int() }),
  z.object({ op: z.literal("remove"), id: z.string() }),
]);
const schema = z.object({
  actions: z.array(action).optional(),
  tags: z.array(z.string()).optional(),
  brief: z.object({ goal: z.string() }).optional(),
  chapterId: z.string().optional(),
  autoApply: z.boolean().optional(),
});

// The last row needs two rounds: the text is first parsed and put into a list, and then 3 becomes
// "3" and "4" becomes 4.
it.each([
  [{ chapterId: 37 }, { chapterId: "37" }],
  [
    { chapter_id: "灯", tag: "悬疑" },
    { chapterId: "灯", tags: ["悬疑"] },
  ],
  [{ tags: "悬疑" }, { tags: ["悬疑"] }],
  [{ tags: '["悬疑","群像"]' }, { tags: ["悬疑", "群像"] }],
  [{ brief: '{"goal":"靠岸"}' }, { brief: { goal: "靠岸" } }],
  [{ actions: { op: "remove", id: "灯" } }, { actions: [{ op: "remove", id: "灯" }] }],
  [{ actions: '{"op":"move","id":3,"place":"4"}' }, { actions: [{ op: "move", id: "3", place: 4 }] }],
])("reads %j as it is meant", (given, meant) => {
  expect(mendArguments(schema, given)).toEqual(meant);
});

it.each([
  { actions: [{ op: "move", id: "灯", place: "后面" }] },
  { brief: "把船靠岸" },
  { tags: "" },
  { chapter: "灯", chapterId: "雨", chapter_id: "风" },
  { autoApply: "true" },
  { actions: [{ op: "add" }] },
  "不是参数",
])("leaves %j to the tool", (given) => {
  // Compared by identity: without a mend, the very object that was given comes back.
  expect(mendArguments(schema, given)).toBe(given);
});
