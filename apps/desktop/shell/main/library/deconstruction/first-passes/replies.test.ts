/*
 * Holds the reply parsers to what they take, what they drop and what they refuse. A refused reply
 * reads as undefined, which differs from an empty but valid one. The last test feeds the prompts'
 * own examples through the same parsers, so prompt and parser have to change together.
 */
import { expect, test } from "vitest";
import { DECON_P1C_ADJUDICATE_SYSTEM_PROMPT, parseDeconAdjudicationResponse } from "./alias-prompt";
import { DECON_P1A_SYSTEM_PROMPT, parseDeconDictionaryClassifyResponse } from "./dictionary-prompt";
import { DECON_P1B_SYSTEM_PROMPT } from "./facts-prompt";
import { capDeconSynopsisToContract, parseDeconFactsSegmentResponse } from "./facts-reply";

// A code fence, an additional field and a repeated name are tolerated, the repeated name counting
// once. A confidence above 1, an unknown type or a name outside the list refuses the whole reply.
test.each([
  ['```json\n[{"name":"柳四","type":"person","confidence":1,"why":"主角"}]\n```', 1],
  ['[{"name":"柳四","type":"person","confidence":1},{"name":"柳四","type":"place","confidence":0}]', 1],
  ["[]", 0],
  ['[{"name":"柳四","type":"person","confidence":1.2}]', undefined],
  ['[{"name":"柳四","type":"hero","confidence":1}]', undefined],
  ['[{"name":"柳四爷","type":"person","confidence":1}]', undefined],
  ["[] 或者 []", undefined],
  ["没有", undefined],
])("names come from the list or not at all: %s", (reply, count) => {
  expect(parseDeconDictionaryClassifyResponse(reply, new Set(["柳四"]))?.length).toBe(count);
});

test.each([
  ['[{"pairId":"7","sameEntity":true}]', { 7: true }],
  ["[]", {}],
  ['[{"pairId":"9","sameEntity":true}]', undefined],
  ['[{"pairId":"7","sameEntity":true},{"pairId":"7","sameEntity":true}]', undefined],
  ['[{"pairId":7,"sameEntity":true}]', undefined],
  ['[{"pairId":"7","sameEntity":"yes"}]', undefined],
])("pairs are judged once each: %s", (reply, verdicts) => {
  // Pair 8 may stay unanswered, but an unknown or repeated id refuses the reply.
  const read = parseDeconAdjudicationResponse(reply, new Set(["7", "8"]));
  expect(read && Object.fromEntries(read)).toEqual(verdicts);
});

test("an entity whose name breaks off within a character is left out", () => {
  const place = { type: "person", paraRange: { start: 0, end: 1 }, quote: "柳四" };
  // The second name ends in half a surrogate pair; the first has whole pairs and must pass. Only
  // the broken entity goes, and it is counted.
  const entities = ["𠮷四😀", "柳\ud83d"].map((name) => ({ name, ...place }));
  const reply = parseDeconFactsSegmentResponse(JSON.stringify({ synopsis: "雨停了。", entities }));
  expect(reply).toMatchObject({ output: { entities: [{ name: "𠮷四😀" }] }, droppedMalformed: 1 });
});

test("a chapter has a synopsis of three sentences", () => {
  expect(capDeconSynopsisToContract(["甲。乙！", " 丙？丁。"])).toEqual({
    synopsis: "甲。乙！丙？",
    droppedSentences: 1,
  });
  // Without closing punctuation the line breaks vanish and nothing counts as dropped.
  expect(capDeconSynopsisToContract(["甲\n\n乙"])).toEqual({ synopsis: "甲乙", droppedSentences: 0 });
});

test("the replies that the prompts show as examples are taken", () => {
  // The example has to remain the last line of its prompt.
  const example = (prompt: string) => prompt.split("\n").at(-1) ?? "";
  const people = new Set(["周阿贵", "白茅渡", "漕帮"]);
  expect(parseDeconDictionaryClassifyResponse(example(DECON_P1A_SYSTEM_PROMPT), people)).toHaveLength(3);
  expect(parseDeconFactsSegmentResponse(example(DECON_P1B_SYSTEM_PROMPT))).toMatchObject({
    droppedMalformed: 0,
    itemCount: 7,
  });
  expect(parseDeconAdjudicationResponse(example(DECON_P1C_ADJUDICATE_SYSTEM_PROMPT), new Set(["0", "1"]))?.size).toBe(
    2,
  );
});
