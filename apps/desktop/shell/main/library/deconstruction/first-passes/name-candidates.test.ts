/*
 * Checks with short Chinese texts how names are counted and ranked. The table tests feed the
 * naming and dialogue patterns directly, one compares the pruned piece count with a plain one on
 * random text, and the last runs the whole ranking with its built-in thresholds.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  buildDeconNameCandidates,
  countDialogueCandidates,
  countNamingCandidates,
  countNgramCandidates,
  passesStopFilter,
} from "./name-candidates";

test.each([
  { text: "名叫张三，", names: { 张三: 2, 叫张三: 1 } },
  { text: "名叫张三的人", names: { 张三: 1, 叫张三: 1 } },
  { text: "人称「铁手」柳四。", names: { 铁手: 1, 柳四: 1 } },
  { text: "张三李四", names: { 张三: 1, 李四: 1 } },
  { text: "小心，阿福！", names: { 小心: 1, 阿福: 1 } },
])("names behind naming words and with numerals: $text", ({ text, names }) => {
  // Further names are allowed here. In the first text the naming verb and the two-character
  // numeral pattern both find 张三, hence 2. With 的人 behind it the verb takes 张三的人, which the filter
  // drops, and 1 is left.
  expect(Object.fromEntries(countNamingCandidates(text, 1))).toMatchObject(names);
  if (text.includes("的人")) expect(countNamingCandidates(text, 1).has("张三的人")).toBe(false);
});

test.each([
  { text: "“走。”张三问道：", names: ["张三问"] },
  { text: "“走。”张三说道：", names: [] },
  { text: "“走。”\n欧阳少恭说道：", names: ["欧阳少恭"] },
  { text: "柳四低声道：\n“走。”", names: ["柳四低声"] },
  { text: "柳四喊“走”", names: ["柳四"] },
])("speakers: $text", ({ text, names }) => {
  // The capture is greedy: 张三问道 gives up only 道 to the verb, so 问 stays in the name.
  expect([...countDialogueCandidates(text, 1).keys()]).toEqual(names);
});

test("pieces of text are counted as if each were looked at for itself", () => {
  const character = fc.constantFrom("张", "三", "丰", "青", "年", "的", "，");
  fc.assert(
    fc.property(fc.string({ unit: character, maxLength: 60 }), fc.integer({ min: 1, max: 3 }), (text, minCount) => {
      // The reference has no pruning: it filters every piece by itself and applies the threshold
      // last.
      const plain = new Map<string, number>();
      for (const run of text.split("，")) {
        for (const length of [2, 3, 4]) {
          for (let at = 0; at + length <= run.length; at++) {
            const piece = run.slice(at, at + length);
            if (passesStopFilter(piece)) plain.set(piece, (plain.get(piece) ?? 0) + 1);
          }
        }
      }
      const kept = new Map([...plain].filter(([, count]) => count >= minCount));
      expect(countNgramCandidates(text, minCount)).toEqual(kept);
    }),
  );
});

test("each way of looking has its own threshold, and equal names are ranked by their characters", () => {
  const { candidates, truncated } = buildDeconNameCandidates(
    `${"柳青。".repeat(3)}名叫柳青。${"石桥，铁锅，".repeat(6)}`,
    2,
  );
  expect(candidates).toEqual([
    { name: "石桥", ngramCount: 6, namingCount: 0, dialogueCount: 0 },
    { name: "铁锅", ngramCount: 6, namingCount: 0, dialogueCount: 0 },
  ]);
  // 柳青 occurs four times, below the five for pieces, and stays with its one naming hit; third of
  // three, it is cut.
  expect(truncated).toBe(1);
  expect(buildDeconNameCandidates(`${"柳青。".repeat(3)}名叫柳青。`, 9).candidates).toEqual([
    { name: "柳青", ngramCount: 0, namingCount: 1, dialogueCount: 0 },
  ]);
  // A bare slice to -1 would keep all but the last.
  expect(buildDeconNameCandidates("石桥".repeat(6), -1).candidates).toEqual([]);
});
