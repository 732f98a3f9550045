/*
 * Checks how a model's reply becomes findings, first by shape and then against the book. Small
 * builders make a sound finding, and the tests spoil one part of it at a time. The counts of
 * dropped items matter as much as what is kept.
 */
import { splitParagraphBlocks } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { DECON_P4_ARC_OUTPUT_CONTRACT, DECON_P4_CHAPTER_OUTPUT_CONTRACT } from "../questionnaires/analyst-prompt";
import { parseDeconFindingsResponse, verifyDeconFindings } from "./findings-reply";

const claim = { insight: "先压后扬", elaboration: "压得久，放得快。" };
const at = (start: number, end: number, quote = "柳四") => ({ paraRange: { start, end }, quote });
const finding = (...evidence: object[]) => ({ ...claim, evidence });
const replyOf = (...findings: unknown[]) => JSON.stringify({ findings });

test("of a reply all that can be used is taken", () => {
  // The six drops are one for the string, one for the blank insight, three for the third item (two
  // bad places, then the finding left without evidence) and one for the blank quote.
  const reply = replyOf(
    "不是对象",
    { ...finding(at(1, 2)), insight: " " },
    finding(at(1.5, 2), { paraRange: [1, 2], quote: "柳四" }),
    finding(at(1, 2, "　"), at(3, 4)),
  );
  expect(parseDeconFindingsResponse(`好的：${reply}。`)).toEqual({
    output: { findings: [{ ...claim, evidence: [at(3, 4)], craftHint: null }], synthesis: "" },
    droppedMalformed: 6,
    itemCount: 1,
  });
});

// An unknown category voids the whole hint, tags included, while a blank term or tag is left out
// without being counted.
test.each([
  [undefined, null, 0],
  [null, null, 0],
  ["倒叙", null, 1],
  [{}, null, 1],
  [{ category: "情绪", tags: ["爽"] }, null, 1],
  [{ category: "qingxu", termHint: " ", tags: ["", "爽", 3] }, { category: "qingxu", tags: ["爽"] }, 0],
  [{ termHint: "倒计时道具", tags: [] }, { termHint: "倒计时道具" }, 0],
])("the hint %j is read as %j", (craftHint, expected, droppedMalformed) => {
  const read = parseDeconFindingsResponse(replyOf({ ...finding(at(1, 2)), craftHint }));
  expect(read).toMatchObject({ output: { findings: [{ craftHint: expected }] }, droppedMalformed });
});

test.each(["没有结论", "[]", '{"findings":', '{"findings":"无"}', '{"synthesis":null}'])("%j is no reply", (reply) => {
  expect(parseDeconFindingsResponse(reply)).toBeUndefined();
});

test.each([DECON_P4_CHAPTER_OUTPUT_CONTRACT, DECON_P4_ARC_OUTPUT_CONTRACT])(
  "the reply that the prompt shows as an example is taken",
  (contract) => {
    // The contract has to end with its example on a single line, or this picks up a fragment.
    const example = contract.split("\n").at(-1) ?? "";
    expect(parseDeconFindingsResponse(example)).toMatchObject({ droppedMalformed: 0, itemCount: 2 });
  },
);

test("evidence holds within one window, word for word", () => {
  const derived = "柳四出门。\n\n雨停了，\n路还是湿的。\n\n他没有回头。";
  const book = { derived, blocks: splitParagraphBlocks(derived) };
  const windows = [
    { chapterIndex: 0, paraStart: 0, paraEnd: 1 },
    { chapterIndex: 0, paraStart: 1, paraEnd: 3 },
  ];
  const kept = at(1, 3, "雨停了， 路还是湿的");
  // Ends are exclusive. After the kept one, these straddle both windows, cover no paragraph, run
  // past the last window, and quote paragraph 1 under paragraph 2. The lost finding adds the fifth
  // drop.
  const evidence = [kept, at(0, 2, "柳四"), at(0, 0, "柳四"), at(2, 4, "他没有回头"), at(2, 3, "雨停了")];
  const found = { ...claim, evidence, craftHint: null };
  const lost = { ...found, evidence: [at(0, 1, "雨停了")] };
  expect(verifyDeconFindings({ findings: [found, lost], synthesis: "" }, windows, book)).toEqual({
    findings: [{ ...found, evidence: [kept] }],
    droppedFindings: 1,
    droppedEvidence: 5,
  });
});
