/*
 * Pins the measurements of prose samples with worked figures. Samples go through
 * computeStyleStats, and some of the results also through the text block rendered from them; one
 * must come back unchanged from its schema. Bucket borders and the counting of prose characters
 * are checked directly.
 */
import { expect, test } from "vitest";
import { renderStyleStatsBlock } from "./style-block";
import { countProseChars } from "./style-characters";
import { styleStatsSchema } from "./style-records";
import { bucketize, CLAUSE_BUCKETS, computeStyleStats, PARAGRAPH_BUCKETS } from "./style-statistics";

test("a sample is described by its sentences, dialogue, marks and recurring pairs", () => {
  // The clauses hold 2, 2, 5 and 7 characters, since a dash does not split: the median is (2 + 5)
  // / 2 = 3.5. Among 25 characters, one mark comes to 1 / 25 * 1000 = 40.
  const stats = computeStyleStats("「走吧！」他说。\n她没有回答……只是笑——笑得很轻。");
  expect(stats).toMatchObject({
    totalChars: 25,
    clause: { count: 4, medianLength: 3.5, meanLength: 4, minLength: 2, maxLength: 7 },
    paragraph: { count: 2, singleSentenceRatio: 0 },
    dialogueLineRatio: 0.5,
    punctuationPerKilo: { exclamation: 40, question: 0, ellipsis: 40, dash: 40 },
  });
  // Stop characters such as 吧 and 只 break pairs, while the dash between the two 笑 is skipped,
  // which joins them.
  expect(stats.topBigrams.map(({ text }) => text)).toEqual(["有回", "回答", "笑笑"]);
  expect(styleStatsSchema.parse(stats)).toEqual(stats);
  expect(renderStyleStatsBlock(stats)).toBe(
    [
      "> 本节由代码对提交原文机械统计（分句按 。，！？；……切；每非空行一段）。第②节是 V2 统计指纹的升级插槽。",
      "- 字数（非空白字符）：25",
      "- 分句：4 句｜句长：中位 3.5 字 / 平均 4 字 / 区间 2-7 字",
      "- 句长分布：短句（≤10字） 100%（4）｜中句（11-20字） 0%（0）｜长句（21-35字） 0%（0）｜超长句（≥36字） 0%（0）",
      "- 段落：2 段｜平均段长 12.5 字｜单句成段 0%（0 段）",
      "- 段长分布：短段（≤50字） 100%（2）｜中段（51-150字） 0%（0）｜长段（151-300字） 0%（0）｜超长段（≥301字） 0%（0）",
      "- 对话行占比（行首引号「『\"' 判定）：50%（1/2 行）",
      "- 标点密度（每千字）：叹号 40｜问号 0｜省略号 40｜破折号 40",
      "- 高频二字组合（近似实词，2-gram 简易聚合）：有回（1）｜回答（1）｜笑笑（1）",
    ].join("\n"),
  );
});

test("blank lines divide nothing, and pairs keep the order in which they came", () => {
  // Splitting leaves a lone carriage return between the line breaks; trimming empties it, so it
  // makes no paragraph.
  const stats = computeStyleStats("甲乙丙。\r\n\r\n丁戊！");
  expect(stats).toMatchObject({
    totalChars: 7,
    clause: { count: 2, medianLength: 2.5 },
    paragraph: { count: 2, singleSentenceRatio: 1 },
    punctuationPerKilo: { exclamation: 142.9 },
  });
  expect(stats.topBigrams.map(({ text }) => text)).toEqual(["甲乙", "乙丙", "丁戊"]);
  expect(computeStyleStats("你好，世界。").topBigrams.map(({ text }) => text)).toEqual(["好世", "世界"]);
});

test.each(["", undefined, 42])("%j has no style", (sample) => {
  const stats = computeStyleStats(sample);
  expect(stats.clause).toMatchObject({ count: 0, medianLength: 0, meanLength: 0, minLength: 0, maxLength: 0 });
  const block = renderStyleStatsBlock(stats);
  for (const text of ["0%（0 段）", "0%（0/0 行）", "（无——样本过短或全被停用词过滤）"]) expect(block).toContain(text);
});

test("a sample of many thousand clauses is measured like any other", () => {
  // 𠮷 takes two UTF-16 units, so a length of 3 shows that code points are counted. 野家 recurs just
  // as often, but the pair met first stays ahead.
  const stats = computeStyleStats("𠮷野家，".repeat(150_000));
  expect(stats.clause).toMatchObject({ count: 150_000, minLength: 3, maxLength: 3 });
  expect(stats.topBigrams[0]).toEqual({ text: "𠮷野", count: 150_000 });
});

test("lengths fall into the first bucket that holds them", () => {
  expect(bucketize([10, 11, 36], CLAUSE_BUCKETS).map(({ count }) => count)).toEqual([1, 1, 0, 1]);
  expect(bucketize([300, 301], PARAGRAPH_BUCKETS).map(({ ratio }) => ratio)).toEqual([0, 0, 0.5, 0.5]);
});

test("full stops of an ellipsis in ASCII count as prose, its full-width relatives do not", () => {
  expect(countProseChars("走...吗．… ＠")).toBe(6);
  // One run of stops among four characters: 1 / 4 * 1000 = 250.
  expect(computeStyleStats("走...").punctuationPerKilo.ellipsis).toBe(250);
});
