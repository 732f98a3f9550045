/*
 * Runs each handler rule through a whole engine and compares what the report says: the stretch of
 * text and, for detectors that explain themselves, the detail beside it. Many texts sit right on a
 * threshold, so that one character or one paragraph turns the result.
 */
import { expect, test } from "vitest";
import { engineOf } from "../../../../../tests/support/lint-rules";

/**
 * A bare match means that the detector gave no message. The narrative layer suits the detectors
 * here except quote-emphasis, which needs the quoted pieces.
 */
function find(name: string, text: string, layer = "narrative") {
  const rule = { handler: { type: "builtin", name }, scope: { layer } };
  const { issues } = engineOf(rule).scanText(text, { chapterId: "c" });
  return issues.map(({ match, detail }) => (detail === undefined ? match : [match, detail]));
}

// The negative half may hold 80 characters before 而是 and not 81, while a positive half of 90 is
// cut to 80. 不是是 reaches a marker but stays below four characters.
test.each([
  ["他不是害怕，而是愤怒。", ["不是害怕，而是愤怒"]],
  ["他不是害怕， 而是愤怒。", ["不是害怕， 而是愤怒"]],
  ["这不是你的错，是我的。", ["不是你的错，是我的"]],
  ["不是猫是狗。", ["不是猫是狗"]],
  ["不是A。是B。", ["不是A。是B"]],
  ["不是A.B而是C", ["不是A.B而是C"]],
  ["他不是猫（是狗）。", ["不是猫（是狗"]],
  ["不是甲，而是乙，不是丙，而是丁。不是戊是己", ["不是甲，而是乙，不是丙，而是丁", "不是戊是己"]],
  [`不是${"甲".repeat(80)}而是乙`, [`不是${"甲".repeat(80)}而是乙`]],
  [`不是${"甲".repeat(81)}而是乙`, []],
  [`不是甲而是${"乙".repeat(90)}`, [`不是甲而是${"乙".repeat(80)}`]],
  ["不是甲`而是`乙", ["不是甲`而是`乙"]],
  ["`不是甲而是`乙", []],
  ["是不是他？而是她", []],
  ["不是，是的。", []],
  ["不是吧，是吗？", []],
  ["不是你就是我", []],
  ["不是A，B是C。", []],
  ["不是A。而是B。", []],
  ["不是是", []],
  ["不是甲\n而是乙", []],
  ["不是「甲」而是乙", []],
  ["他说「不是甲而是乙」", []],
])("not A but B in %j: %j", (text, expected) => {
  expect(find("not-is-comparison", text)).toEqual(expected);
});

test("six short sentences in a row stutter, over paragraphs too, unless someone speaks or takes a breath", () => {
  const [first, second] = ["他走了。她笑了。门开了。", "风停了。……灯灭了！夜深了。"];
  expect(find("period-stutter", `${first}\n\n${second}`)).toEqual([[first, "连续 6 个短句无呼吸"]]);
  for (const between of ["「走吧」", "雨还在一直下着。", "# 二", "……"]) {
    expect(find("period-stutter", `${first}\n${between}\n${second}`)).toEqual([]);
  }
  // Without the speech, 他说 and 他走了 join into one sentence of five characters, still short, so the
  // run counts six and not seven.
  expect(find("period-stutter", `他说「走。」${first}${second}`)).toEqual([["他说", "连续 6 个短句无呼吸"]]);
});

test("a chapter of tiny paragraphs without particles is overcompressed", () => {
  // 27 short paragraphs and 18 long ones: 1,200 characters, 100 particles.
  const short = ["的的的甲甲甲甲甲甲甲", ...Array<string>(26).fill("的的甲甲甲甲甲甲甲甲")];
  // The short ones give 270 characters and these 930; 100 particles in 1,200 make 83.3, below 85,
  // and 27 of 45 make 60%.
  const long = Array.from({ length: 18 }, (_, index) => "的的".padEnd(index < 12 ? 52 : 51, "甲"));
  const last = `${"的".repeat(9)}`;
  const text = [...short, ...long].join("\n").replace(/甲{9}$/, last);
  expect(find("overcompressed-prose", `【系统】\n${text}`)).toEqual([
    ["的的的甲甲甲甲甲甲甲", "叙述段 45 个，其中 27 个≤15字（60%），自然连接 83.3/千字偏少"],
  ]);
  // Joining the first two paragraphs leaves 44, one too few.
  expect(find("overcompressed-prose", text.replace("\n", ""))).toEqual([]);
  expect(find("overcompressed-prose", text.replaceAll("甲甲甲甲甲甲甲甲", "甲甲甲甲甲甲甲了"))).toEqual([]);
});

test("narration without small words and long sentences has too few connectives", () => {
  // 20 sentences, one of them long: 1,000 characters, 50 times "的" and 30 times "在".
  const sentences = [`${"甲".repeat(30)}。`, ...Array<string>(34).fill(`${"甲".repeat(25)}。`)];
  // 80 function words in 960 visible characters make 83.3, and the 50 的 alone 52.1; one long
  // sentence in 40 is 2.5%, shown as 3%.
  const text = `${sentences.join("")}${"的".repeat(20)}。${"的".repeat(20)}。${"的".repeat(10)}。${"在".repeat(20)}。${"在".repeat(10)}。`;
  const [issue] = find("low-connective-density", text);
  expect(issue).toEqual(["甲".repeat(12), "引号外叙述功能词 83.3/千字、白话连接 52.1/千字，≥30字承接句仅 3%"]);
  expect(find("low-connective-density", text.replaceAll("甲甲甲甲甲甲", "还是甲甲甲甲"))).toEqual([]);
});

test("a paragraph of more than 200 characters of narration is long, whatever is said in it", () => {
  const speech = `「${"说".repeat(50)}」`;
  expect(find("long-paragraph", `${speech}${"甲".repeat(200)}，`)).toEqual([]);
  expect(find("long-paragraph", `${speech}${"甲".repeat(201)}`)).toEqual([
    ["甲".repeat(12), "本段叙述 201 字，超过 200 字"],
  ]);
});

test("short words in quotation marks are emphasis when there are three, and speech is none", () => {
  const emphasis = "他是个「好人」，心里有「正义」也有「爱」。";
  expect(find("quote-emphasis", emphasis, "quoted")).toEqual([
    ["「好人」", "叙述里 1-4 字短词加引号强调 3 处；样本：好人、正义、爱"],
  ]);
  // The second 「爱」 drops out too: 说 still lies within the six characters before it.
  expect(find("quote-emphasis", "他是个「好人」，心里有「正义」，他说「爱」。「爱」", "quoted")).toEqual([]);
  expect(
    find("quote-emphasis", "所谓「好人」「坏人」，还有「对，错」和【爱】与「五个字以上」。\n「爱」", "quoted"),
  ).toEqual([]);
});
