/*
 * Checks how a model's raw reply becomes a payload: finding the JSON, filling in what the caller
 * knows, and sorting out proposals. `parse` wraps a list of patches in a reply, and `around` adds
 * whatever text surrounds the JSON.
 */
import { expect, test } from "vitest";
import { parseStorySyncResponse } from "./story-sync-reply";

const card = { field: "asset_cards", action: "merge", data: { id: "lamp" }, fieldVersion: 3, generatedBy: "model" };
const expected = { runId: "run", chapterId: "c1", fieldVersions: { asset_cards: 3 } };
const parse = (patches: unknown[], around = (json: string) => json) =>
  parseStorySyncResponse(around(JSON.stringify({ summary: "", patches })), expected);

test("a reply is read wherever its JSON stands, unless remarks follow it", () => {
  // The ids come from `expected`, as the reply has none. The empty summary gives way to a fixed
  // text, and `generatedBy` is overwritten whatever the model wrote.
  const read = {
    ok: true,
    payload: {
      runId: "run",
      chapterId: "c1",
      summary: "llm story-sync output",
      patches: [{ ...card, generatedBy: "story-sync-agent" }],
    },
  };
  expect(parse([card])).toEqual(read);
  expect(parse([card], (json) => `补丁如下：\n\`\`\`JSON\n${json}\n\`\`\`\n请查收。`)).toEqual(read);
  // Words come before the brace, so the JSON is cut out of the text and the remark after it does
  // no harm.
  expect(parse([card], (json) => `补丁如下：${json} 请查收。`)).toEqual(read);
  expect(parse([card], (json) => `${json} 请查收。`)).toMatchObject({ reason: /^JSON parse failed: / });
  expect(parseStorySyncResponse("没有变化", expected)).toEqual({ ok: false, reason: "no JSON block in LLM response" });
});

test("unsafe proposals are left out, and foreign ones refuse the whole reply", () => {
  // One reason each: an action other than merge, version 2 where 3 is expected, and data that is
  // no object.
  const unsafe = [
    { ...card, action: "set" },
    { ...card, fieldVersion: 2 },
    { ...card, data: "引魂灯" },
  ];
  // No version is expected for this field, so any number passes.
  const unversioned = { ...card, field: "world_setting", fieldVersion: 0 };
  expect(parse([...unsafe, unversioned])).toMatchObject({ payload: { patches: [{ field: "world_setting" }] } });
  const reason = "patch field not in creative-field whitelist";
  expect(parse([card, { ...card, field: "overview" }])).toEqual({ ok: false, reason });
  // A patch that is no object has no field to recognise, so it counts as foreign.
  expect(parse([card, null])).toEqual({ ok: false, reason });
  expect(parse([{ ...card, generatedBy: "" }])).toMatchObject({ reason: /^schema validation failed: / });
});
