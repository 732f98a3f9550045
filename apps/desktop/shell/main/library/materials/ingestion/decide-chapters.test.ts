/*
 * Checks which texts reach the model and what becomes of its reply, by calling `decideChapters`
 * with the real text jobs. A stub runs the jobs in place, and a mocked `generateText` gives fixed
 * replies or errors, so its call count shows whether a model was asked. Most texts are built
 * around two limits: 20,000 characters and 300 candidate lines.
 */
import { expect, it, vi } from "vitest";
import { shareText } from "../../../ground/text-thread/shared-text";
import type { TextJob } from "../../../ground/text-thread/text-job";
import type { ChapterDecisionNeeds } from "./choose-headings";
import { decideChapters } from "./decide-chapters";
import type { GenerateMaterialText } from "./material-model";

/** Here, without a thread. */
const textThreads = {
  // Takes the first answer of a job and leaves the loop. A job without an answer throws, so that a
  // test cannot go on with undefined.
  async run<Input, Answer>(job: TextJob<Input, Answer>, input: Input): Promise<Answer> {
    for await (const answer of job.answers(input)) return answer;
    throw new Error("no answer");
  },
};
const decideOn = (text: string, needs: ChapterDecisionNeeds) => decideChapters(shareText(text), needs);
const replying = (text: string) => vi.fn<GenerateMaterialText>(async () => ({ text }));

/** Lines 0, 3 and 6 may be headings; the text is as long as asked for. */
function longText(length = 20_000): string {
  // The beginning takes 25 characters, so `length` must not be smaller: `repeat` throws on a
  // negative count. The filler is one single line, number 7.
  const beginning = "风起\n雨下了一夜。\n\n云涌\n街上没有人。\n\n灯火\n";
  return beginning + "长".repeat(length - beginning.length);
}

it("asks a model only about long texts with weak headings", async () => {
  const generateText = replying('{"selected":[]}');
  const decide = (text: string) => decideOn(text, { textThreads, generateText });
  // One character below the limit: no model is asked, and the whole text stays as one untitled
  // range.
  const whole = { title: null, charStart: 0, charEnd: 19_999 };
  expect(await decide(longText(19_999))).toMatchObject({
    method: "none",
    confidence: "low",
    bounds: [whole],
    notes: [],
  });
  // Two headings are too few for high confidence, but the text is short, so they are kept with a
  // note.
  const weak = await decide("第一章 风起\n雨。\n第二章 云涌\n雨。");
  expect(weak).toMatchObject({ method: "regex", confidence: "low", bounds: [{ title: "风起" }, { title: "云涌" }] });
  expect(weak.notes[0]).toContain("已保留正则章界");
  // 40 chapters of 600 characters and more make over 24,000, which is beyond the limit. So it is
  // the high confidence, not the length, that keeps the model out.
  const strong = Array.from({ length: 40 }, (_, at) => `第${at + 1}章\n${"雨。".repeat(300)}\n`).join("");
  expect(await decide(strong)).toMatchObject({ method: "regex", confidence: "high", notes: [] });
  expect(generateText).not.toHaveBeenCalled();
  // At exactly 20,000 the model is asked. No heading format matched, so its empty choice stands as
  // the verdict.
  expect(await decide(longText())).toMatchObject({ method: "llm-fallback", bounds: [] });
  expect(generateText).toHaveBeenCalledTimes(1);
});

it("shows a model the lines that may be headings, and cuts before those it chose", async () => {
  // The reply has words around the JSON, the wrong order and a repeated line; none of this may
  // matter.
  const generateText = replying('好的：{"selected":[6,3,6]}。');
  const text = longText();
  const { bounds, notes } = await decideOn(text, { textThreads, generateText });
  expect(generateText.mock.calls[0]?.[0].user.split("\n").slice(0, 3)).toEqual([
    "<候选行>",
    "0 | 风起 | 上文:(无) | 下文:雨下了一夜。",
    "3 | 云涌 | 上文:(无) | 下文:街上没有人。",
  ]);
  expect(notes).toEqual([]);
  expect(bounds.map(({ title, charStart }) => [title, text.slice(charStart, charStart + 2)])).toEqual([
    [null, "风起"],
    ["云涌", "云涌"],
    ["灯火", "灯火"],
  ]);
});

// The lines on offer are 0, 3 and 6. In the first case the 1 spoils the valid 0 beside it; the
// next two fail on type and value, the fourth has no JSON. An empty choice and a blank reply each
// have a note of their own.
it.each([
  ['{"selected":[0,1]}', "整体拒收"],
  ['{"selected":["0"]}', "整体拒收"],
  ['{"selected":[0.5]}', "整体拒收"],
  ["第一章从第 0 行开始", "整体拒收"],
  ['{"selected":[]}', "均非可靠章界"],
  [" \n", "空回复"],
])("leaves the chapters to the author after the reply %s", async (reply, why) => {
  const verdict = await decideOn(longText(), { textThreads, generateText: replying(reply) });
  expect(verdict).toMatchObject({ bounds: [], notes: [expect.stringContaining(why)] });
});

it("keeps weak headings where the model chooses none, and asks none about a garbled text", async () => {
  const generateText = vi.fn<GenerateMaterialText>(async () => ({ text: '{"selected":[]}' }));
  // Long enough for the model and with two weak headings, which have to survive its empty choice.
  const text = `第一章 风起\n${"长".repeat(20_000)}\n第二章 云涌\n雨。`;
  const verdict = await decideOn(text, { textThreads, generateText });
  expect(verdict).toMatchObject({ method: "regex", confidence: "low", bounds: [{ title: "风起" }, { title: "云涌" }] });
  expect(generateText).toHaveBeenCalledTimes(1);
  // Every second filler character becomes a replacement character. The length stays the same, so
  // only the check for garbled text can hold the call back, and the count remains 1.
  await decideOn(text.replaceAll("长长", "长\uFFFD"), { textThreads, generateText });
  expect(generateText).toHaveBeenCalledTimes(1);
});

it("does without a model that is missing or fails, and asks about 300 lines at most", async () => {
  const reject = () => Promise.reject(new Error("额度用尽"));
  const noteWith = async (generateText?: GenerateMaterialText) =>
    (await decideOn(longText(), { textThreads, generateText })).notes[0];
  expect(await noteWith()).toContain("未装配");
  expect(await noteWith(reject)).toContain("（额度用尽）");

  // Each repetition adds one candidate line and a blank one, so `count` is the number of
  // candidates.
  const lines = (count: number) => `${"风起\n\n".repeat(count)}${"长".repeat(20_000)}`;
  const generateText = replying('{"selected":[0]}');
  const capped = await decideOn(lines(301), { textThreads, generateText });
  expect(capped).toMatchObject({ llmCapped: true, bounds: [], notes: [expect.stringContaining("301 条超过预算 300")] });
  expect(generateText).not.toHaveBeenCalled();
  expect((await decideOn(lines(300), { textThreads, generateText })).bounds).toHaveLength(1);
});
