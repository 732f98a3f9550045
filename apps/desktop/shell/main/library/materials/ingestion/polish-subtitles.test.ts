/*
 * Pins how subtitle speech is cut into segments and what becomes of a model's replies. The first
 * test calls the cutter directly with tiny budgets; the others give polishSubtitleText a fake
 * generateText and look at the text, the notes and the calls.
 */
import { expect, it, vi } from "vitest";
import type { GenerateMaterialText } from "./material-model";
import { boxPolishSegments, polishSubtitleText, speechOf } from "./polish-subtitles";

const paragraph = (text: string) => ({ text, startMs: 0, endMs: 0 });

it("cuts speech into segments that end with a sentence", () => {
  const boxed = (budget: number, ...texts: string[]) => boxPolishSegments(texts.map(paragraph), budget);
  // The empty paragraph is skipped, and 3 + 2 + 3 characters fill the budget of 8 exactly. Adding
  // 七 would make 11, so it opens a new segment.
  expect(boxed(8, "一二三", "", "四五六", "七")).toEqual(["一二三\n\n四五六", "七"]);
  expect(boxed(5, "一二。三四。五六")).toEqual(["一二。", "三四。五六"]);
  // The first 7 characters hold only the point of 3.14, which ends no sentence, so nothing is cut
  // although a sentence ends at 14.
  expect(boxed(7, "pi 3.14 is it. Next one")).toEqual(["pi 3.14 is it. Next one"]);
  expect(boxed(16, "pi 3.14 is it. Next one")).toEqual(["pi 3.14 is it.", " Next one"]);
  expect(boxed(3, "没有句号的一大段话")).toEqual(["没有句号的一大段话"]);
});

/**
 * Exactly one segment's budget, so `count` of these paragraphs give `count` segments.
 */
const segment = "长".repeat(6000);
const polish = (count: number, generateText: GenerateMaterialText) =>
  polishSubtitleText(speechOf(Array(count).fill(paragraph(segment))), { generateText });

// Seven tenths of 6000 is 4200, which is still taken, while 4199 is not. The reply of full length
// fails by its finish reason alone.
it.each([
  [{ text: "短".repeat(4200) }, undefined],
  [{ text: "短".repeat(4199) }, "第 1/1 段响应疑似截断（返回 4199 字，不足输入 6000 字的七成）"],
  [{ text: "抱歉。", finishReason: "stop" }, "第 1/1 段响应疑似截断（返回 3 字，不足输入 6000 字的七成）"],
  [{ text: segment, finishReason: "length" }, "第 1/1 段整理因输出长度上限截断（finishReason='length'）"],
  [{ text: "## ", finishReason: "stop" }, "第 1/1 段整理返回空回复"],
] as const)("takes no reply that was cut off", async (reply, reason) => {
  const polished = await polish(1, async () => reply);
  if (reason === undefined) expect(polished).toEqual({ text: reply.text, notes: ["字幕已书面化整理（1 段）。"] });
  else expect(polished).toEqual({ text: segment, notes: [expect.stringContaining(`（${reason}）`)] });
});

it("asks once more for a segment that failed, and leaves it as spoken if that fails too", async () => {
  const speech = ["甲", "乙", "丙"].map((word) => word.repeat(6000));
  const generateText = vi.fn<GenerateMaterialText>(async ({ user }) => {
    if (user.startsWith("乙")) return { text: "抱歉，我无法处理这段内容。", finishReason: "stop" };
    // The mock has already recorded the current call, so the very first call throws and 甲 succeeds
    // on its second try.
    if (generateText.mock.calls.length === 1) throw new Error("断线");
    return { text: user.replace(/^./, "好"), finishReason: "stop" };
  });
  const { text, notes } = await polishSubtitleText(speechOf(speech.map(paragraph)), { generateText });
  expect(text.split("\n\n").map((segment) => segment.slice(0, 2))).toEqual(["好甲", "乙乙", "好丙"]);
  expect(notes).toEqual([
    "字幕已书面化整理（2 段）。",
    "第 2/3 段响应疑似截断（返回 13 字，不足输入 6000 字的七成），这一段保留原话。",
  ]);
  // Two calls for 甲, two for 乙 and one for 丙.
  expect(generateText).toHaveBeenCalledTimes(5);
});

it("asks nothing about too long or garbled speech", async () => {
  const generateText = vi.fn<GenerateMaterialText>();
  expect((await polish(13, generateText)).notes[0]).toContain("分段数 13 超过上限 12");
  const garbled = speechOf([paragraph("\uFFFD字".repeat(50))]);
  expect((await polishSubtitleText(garbled, { generateText })).notes[0]).toContain("乱码");
  expect(generateText).not.toHaveBeenCalled();
});
