/*
 * Runs the book reading pass on a desk whose model is played by `desk.answer`, while
 * `desk.questions` records what was asked. Each test calls `open` first, which replaces the shared
 * `desk`, and `afterEach` closes it. The tests then run the pass, often twice, and look at its
 * result, the stored report, the state of the unit and the number of questions. Together they
 * cover the prompt, reuse of a finished report, chapter remarks, code fences, the split of long
 * books and the two ways to end without a report.
 */
import type { DeconStatsPayload } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { runDeconP3b } from "../arcs/arc-pass";
import { runDeconP5BookReading } from "./book-reading";
import { DECON_P5_BOOK_GROUP_SYSTEM_PROMPT, DECON_P5_BOOK_SYSTEM_PROMPT } from "./report-prompts";

let desk: DeconstructionDesk;
afterEach(() => desk.close());

const LIMIT = 150_000;
/**
 * Numbers start at 11 while chapter indexes start at 0, so a number worked out from the position
 * would show as wrong.
 */
const novel = ["第11章 开门", "第12章 风起", "第13章 空船", "第14章 归途"]
  .map((heading) => `${heading}\n\n柳四出门去了。\n\n门没有关。`)
  .join("\n\n");
const updatedAt = "2031-01-01";

/** A job whose facts tell each chapter in these words. */
async function open(synopses: readonly (string | undefined)[], options: DeskOptions = {}) {
  desk = await openDeconstructionDesk({ novel, ...options });
  // A chapter whose synopsis is undefined or empty gets no facts at all.
  for (const [chapterIndex, synopsis] of synopses.entries()) if (synopsis) desk.storeFacts(chapterIndex, { synopsis });
  // "第12章 风起" is a true heading of the novel, so this default answer passes the chapter check
  // without a remark.
  desk.answer = () => "# 《小说》拆书读法\n\n第12章 风起 先压后放。";
}

const run = () => runDeconP5BookReading(desk.jobId, desk.newDeps());
const report = () => desk.records.getDeconReport(desk.jobId, "book_reading", "all");
const unitState = () => desk.records.getDeconPassState(desk.jobId, "p5:book_reading", "all")?.status;

test("a book is read from its synopses, its figures and three questionnaires, and once", async () => {
  await open(["柳四出了门", undefined, "船是空的", "他回来了"]);
  // Has to run before the reading, which takes its statistics from what this pass stores.
  await runDeconP3b(desk.jobId, desk.deps);
  expect(await run()).toMatchObject({ status: "done", stats: { chapters: 4, generated: 1 } });
  const [question] = desk.questions;
  expect(question).toMatchObject({ slot: "writer-draft", maxTokens: 16_384, system: DECON_P5_BOOK_SYSTEM_PROMPT });
  // Cuts the prompt where the questionnaires start, so that the snapshot holds the book's own
  // part. Its 98 characters are four chapters of 23 and three gaps of 2.
  const [before = "", questionnaires = ""] = question?.user.split("【书级问题单") ?? [];
  expect(before).toMatchInlineSnapshot(`
    "【材料信息】
    书名：小说
    规模：共 4 章 / 98 字

    【章节章标对照表（提到哪一章，就从这里逐字照抄；不要按材料里的位置推算第几章）】
    - 第11章 开门
    - 第12章 风起
    - 第13章 空船
    - 第14章 归途

    【剧情段概要（两级概要：各章的概要，按剧情段归在一起；「弧」就是一个剧情段）】
    【弧 0｜第 11-14 章｜4 章】
    - 第11章 开门：柳四出了门
    - 第13章 空船：船是空的
    - 第14章 归途：他回来了

    【全书统计（程序逐章数出来的；报告里的数字以这里为准）】
    章字数分布：4 处｜均值 19｜最小 19｜最大 19｜σ 0
    爽点段：0 处｜字数分布 无｜相邻间隔（章距）无
    钩子计数：无
    转折计数：无
    情绪拍分布：无
    信息差标注计数：无
    伏笔埋点：0 处（每万字 0 处）
    设定说明段字数分布：无
    铺垫-高潮跨度（钩子到其后首个核心事件的章距）：无
    弧级统计：
    - 弧 0（第 11-14 章）：钩子 0｜转折 0｜爽点 0｜情绪拍 0｜信息差 0｜伏笔 0｜相位 无

    "
  `);
  expect(questionnaires.match(/【分析任务：[^（]+/g)).toEqual([
    "【分析任务：获客漏斗",
    "【分析任务：结构与多线",
    "【分析任务：世界观容纳度",
  ]);
  const written = report();
  expect(written).toMatchObject({ contentMd: "# 《小说》拆书读法\n\n第12章 风起 先压后放。", anchors: [] });

  expect(await run()).toMatchObject({ status: "done", stats: { skipped: 1, generated: 0 } });
  expect(desk.questions).toHaveLength(1);
  // The unit is done, yet changed content makes the next run ask again: a finished state alone is
  // not enough to skip.
  if (written) desk.records.upsertDeconReport({ ...written, contentMd: "改过" });
  expect(await run()).toMatchObject({ status: "done", stats: { skipped: 0, generated: 1 } });
  expect(report()?.contentMd).toBe(written?.contentMd);
});

test("wrong chapters are remarked on, and lead to the right ones", async () => {
  await open([]);
  // No chapter has the number 2, but the title belongs to 第13章, which has index 2. The anchor
  // below therefore comes from the title, not from the number.
  desk.answer = () => "第2章《空船》";
  await run();
  expect(report()?.contentMd).toContain("第2章《空船》\n\n---\n\n【章引用校验】");
  expect(report()?.anchors).toMatchObject([{ chapterIndex: 2 }]);
  // The stored text now ends in the remarks, and the unit still counts as finished.
  expect(await run()).toMatchObject({ stats: { skipped: 1 } });
});

test("a code fence around a report is no part of it", async () => {
  await open([]);
  const inFence = (text: string) => `\`\`\`markdown\n${text}\`\`\``;
  // A fence with nothing in it has to count as an empty answer, not as a report of two fence
  // lines.
  desk.answer = () => inFence("");
  expect(await run()).toMatchObject({ status: "failed", message: "书级读法生成结果为空——已挂起（不落空报告）" });
  await desk.restart();
  // The fence inside belongs to the report, so only the outer pair may be taken off.
  const text = "# 《小说》拆书读法\n\n```\n赊账→清账\n```\n\n## 主题";
  desk.answer = () => inFence(`${text}\n`);
  await run();
  expect(report()?.contentMd).toBe(text);
});

test("a question is asked whole as long as it fits", async () => {
  await open(["一"]);
  await run();
  // The first prompt holds a synopsis of one character, so one of n characters gives its length -
  // 1 + n. Were that prompt 2,000 long, room would be 148,001, and 1,999 + 148,001 is just the
  // limit.
  const room = LIMIT - (desk.questions[0]?.user.length ?? 0) + 1;
  const askAgain = async (length: number) => {
    desk.questions.length = 0;
    desk.storeFacts(0, { synopsis: "长".repeat(length) });
    // Puts the unit back to pending, so that the pass asks again instead of keeping the finished
    // report.
    desk.records.upsertDeconPassState({
      jobId: desk.jobId,
      pass: "p5:book_reading",
      unit: "all",
      status: "pending",
      outputRef: null,
      outputHash: null,
      updatedAt,
    });
    expect(await run()).toMatchObject({ status: "done", stats: { generated: 1 } });
    return desk.questions.map(({ system }) => system);
  };
  expect(await askAgain(room)).toEqual([DECON_P5_BOOK_SYSTEM_PROMPT]);
  expect(desk.questions[0]?.user).toHaveLength(LIMIT);
  // One character over the limit. The only arc makes one group, so there is one draft and then the
  // synthesis.
  expect(await askAgain(room + 1)).toEqual([DECON_P5_BOOK_GROUP_SYSTEM_PROMPT, DECON_P5_BOOK_SYSTEM_PROMPT]);
});

test("a long book is read in groups, of which none is paid for twice", async () => {
  // Four synopses of 60,000 characters come to 240,000, well over the limit. With one arc for each
  // chapter they are expected to fall into three groups, one of which holds two arcs.
  await open(["甲", "乙", "丙", "丁"].map((word) => word.repeat(60_000)));
  desk.storeArcs([0, 1, 2, 3].map((chapter) => [chapter, chapter]));
  // `count` starts at 0, so the third question fails. It runs on after the restart, which is why
  // the third group's draft is 草稿3.
  desk.answer = (_, count) => (count === 2 ? new Error("断线") : `草稿${count}`);
  const message = "书级读法分组草稿（第 3/3 组）调用失败：断线";
  expect(await run()).toMatchObject({ status: "failed", message, stats: { generated: 0 } });
  expect([unitState(), desk.job().status, report()]).toEqual(["failed", "failed", null]);
  const { totalTokens } = desk.job().cost;
  expect(totalTokens).toBeGreaterThan(0);

  await desk.restart();
  expect(await run()).toMatchObject({ status: "done", stats: { generated: 1 } });
  expect(desk.job().cost.totalTokens).toBeGreaterThan(totalTokens);
  // Five questions in all: two drafts, the failed third (skipped here), the third again, and the
  // synthesis. The first two are not asked again, so their drafts outlived the failed run.
  const [first, second, , third, synthesis] = desk.questions.map(({ user }) => user);
  const shown = [first, second, third].map((user) =>
    ["甲甲", "乙乙", "丙丙", "丁丁"].filter((it) => user?.includes(it)),
  );
  expect(shown.flat()).toEqual(["甲甲", "乙乙", "丙丙", "丁丁"]);
  expect(second).toContain("分成 3 组分析。这是第 2 组");
  expect(synthesis).toContain(
    "### 第 1 组草稿\n草稿0\n\n### 第 2 组草稿\n草稿1\n\n### 第 3 组草稿\n草稿3\n\n【书级问题单",
  );
  // The synthesis works from the drafts and no longer sees the synopses.
  expect(synthesis).not.toContain("甲甲");
});

test("too much without an arc to divide it by fails before anything is paid", async () => {
  await open([]);
  desk.storeArcs([]);
  await runDeconP3b(desk.jobId, desk.deps);
  const row = desk.records.getDeconProduct(desk.jobId, "p3b", "stats");
  const counted = row?.payload as DeconStatsPayload;
  // Emptied again after the arc pass, so that no arc is left to form a group.
  desk.storeArcs([]);
  // Three thousand copies of one arc's figures make the statistics alone break the limit.
  const arcs = Array.from({ length: 3000 }, () => counted.arcs[0]);
  if (row) desk.records.upsertDeconProduct({ ...row, payload: { ...counted, arcs } });
  const message = expect.stringMatching(/^书级读法输入装配超限（\d+ 字符 > 上限 150000）且无弧级概要可分组/);
  expect(await run()).toMatchObject({ status: "failed", message });
  expect(desk.questions).toEqual([]);
});

// Two causes end as capped, not as failed: an answer that is cut off each time it is asked for,
// and a budget of 100 tokens that the reading overruns.
test.each([
  [
    { text: "# 半", finishReason: "length" as const },
    undefined,
    "书级读法输出因 token 上限截断（finishReason=length，已升帽重试一次仍截断）——已挂起（不落半程报告），调整预算后续跑",
  ],
  ["# 全", { totalTokens: 100 }, expect.stringMatching(/^书级读法预算超限/)],
])("what the author's budget can mend caps the job: %j", async (reply, budget, message) => {
  await open([], { budget });
  desk.answer = () => reply;
  expect(await run()).toMatchObject({ status: "capped", message });
  expect([unitState(), desk.job().status, report()]).toEqual(["capped", "capped", null]);
});
