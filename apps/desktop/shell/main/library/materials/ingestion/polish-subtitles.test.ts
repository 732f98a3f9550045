import { expect, it, vi } from "vitest";
import type { GenerateMaterialText } from "./material-model";
import { boxPolishSegments, polishSubtitleText, speechOf } from "./polish-subtitles";

const paragraph = (text: string) => ({ text, startMs: 0, endMs: 0 });

it("cuts speech into segments that end with a sentence", () => {
  const boxed = (budget: number, ...texts: string[]) => boxPolishSegments(texts.map(paragraph), budget);
  expect(boxed(8, "一二三", "", "四五六", "七")).toEqual(["一二三\n\n四五六", "七"]);
  expect(boxed(5, "一二。三四。五六")).toEqual(["一二。", "三四。五六"]);
  expect(boxed(7, "pi 3.14 is it. Next one")).toEqual(["pi 3.14 is it. Next one"]);
  expect(boxed(16, "pi 3.14 is it. Next one")).toEqual(["pi 3.14 is it.", " Next one"]);
  expect(boxed(3, "没有句号的一大段话")).toEqual(["没有句号的一大段话"]);
});

const segment = "长".repeat(6000);
const polish = (count: number, generateText: GenerateMaterialText) =>
  polishSubtitleText(speechOf(Array(count).fill(paragraph(segment))), { generateText });

it.each([
  [{ text: "短".repeat(4200) }, undefined],
  [{ text: "短".repeat(4199) }, "第 1/1 段响应疑似截断（返回 4199 字，不足输入 6000 字的七成）"],
  [{ text: "短", finishReason: "stop" }, undefined],
  [{ text: segment, finishReason: "length" }, "第 1/1 段整理因输出长度上限截断（finishReason='length'）"],
  [{ text: "## ", finishReason: "stop" }, "第 1/1 段整理返回空回复"],
] as const)("takes no reply that was cut off", async (reply, reason) => {
  const polished = await polish(1, async () => reply);
  if (reason === undefined) expect(polished).toEqual({ text: reply.text, notes: ["字幕已书面化整理（1 段）。"] });
  else expect(polished).toEqual({ text: segment, notes: [expect.stringContaining(`（${reason}）`)] });
});

it("polishes everything or nothing", async () => {
  const generateText = vi.fn<GenerateMaterialText>(async ({ user }) => {
    if (generateText.mock.calls.length === 3) throw new Error("断线");
    return { text: user };
  });
  const { text, notes } = await polish(5, generateText);
  expect(text).toBe(Array(5).fill(segment).join("\n\n"));
  expect(notes).toEqual([expect.stringContaining("第 3/5 段整理调用失败：断线")]);
  expect(generateText).toHaveBeenCalledTimes(3);
  expect((await polish(13, generateText)).notes[0]).toContain("分段数 13 超过上限 12");
  expect(generateText).toHaveBeenCalledTimes(3);
});
