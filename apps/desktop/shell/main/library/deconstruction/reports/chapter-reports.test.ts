/*
 * Runs the two passes that report on parts of a book, the chapter review and the scene annotation,
 * on a desk with a played model. `open` builds a book of seven chapters and stores facts and
 * labels for the chosen ones, as earlier passes would have left them. The tests compare whole
 * prompts, count the questions to show that finished units are not asked again, and check that a
 * lower tier asks nothing.
 */
import { DECON_CRAFT_DIMENSION_IDS } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { openPass } from "../pass-frame/open-pass";
import { runDeconP5ChapterReview } from "./chapter-review";
import { runDeconP5SceneAnnotation } from "./scene-annotation";

let desk: DeconstructionDesk;
afterEach(() => desk.close());

const CHAPTERS = 7;
/**
 * Each chapter has three paragraphs, so the chapter at index n starts at paragraph 3n. All share
 * one title and differ by number alone.
 */
const novel = Array.from({ length: CHAPTERS }, (_, at) => `第${at + 1}章 灯火\n\n柳四出门去了。\n\n门没有关。`).join(
  "\n\n",
);
const updatedAt = "2031-01-01";
const deep: DeskOptions = { tier: "deep", dimensions: [...DECON_CRAFT_DIMENSION_IDS] };

/** Of the chapters named in `known` the passes before have found something. */
async function open(options: DeskOptions, known: readonly number[]) {
  desk = await openDeconstructionDesk({ novel, ...options });
  // Opened just for the book, whose blocks give the paragraph numbers for the spans below.
  const { book } = await openPass(desk.jobId, desk.deps, { pass: "p1b", unreadable: "" });
  for (const chapterIndex of known) {
    const chapter = book.material.chapters[chapterIndex] ?? { charStart: 0, charEnd: 0 };
    const { paraStart, paraEnd } = book.blocksOverlapping(chapter);
    const all = { chapterIndex, charStart: chapter.charStart, charEnd: chapter.charEnd, paraStart, paraEnd };
    // The chapter's last paragraph. `paraEnd` is exclusive: the first chapter has 0 to 3, so this
    // starts at 2 and is shown as P2.
    const last = { ...all, charStart: book.blocks[paraEnd - 1]?.start ?? 0, paraStart: paraEnd - 1 };
    desk.storeFacts(chapterIndex, {
      synopsis: "柳四走了",
      events: [
        { what: "出门", span: all },
        { what: "门开着", span: last, kernel: true },
      ],
      foreshadowPlanted: [{ hint: "门", span: last }],
      infoGap: [{ type: "悬疑未知", span: last }],
    });
    desk.storeLabels(chapterIndex, {
      hooks: [{ type: "未知悬疑钩", span: last }],
      emotionalBeats: [{ beat: "上行", span: all }],
      plotPhase: "积蓄",
      highlightSpans: [last],
    });
  }
  // `count` starts at 0, so the first report reads 第0份.
  desk.answer = (_, count) => `## 第${count}份`;
}

const unitsOf = (kind: "chapter_review" | "scene_annotation") =>
  desk.records.listDeconReportMetas(desk.jobId, kind).map(({ unit }) => unit);

test("each chapter that something is known of is reviewed, and none twice", async () => {
  await open({ tier: "fine", dimensions: ["qingxu", "wenbi"] }, [0, 2]);
  const { jobId, records } = desk;
  // The end is exclusive, so 1 to 3 is shown as P1-P2.
  const evidence = [{ paraRange: { start: 1, end: 3 }, quote: "门没有关" }];
  const finding = { insight: "留门", elaboration: "读者惦记。", evidence, craftHint: null };
  // Stored with wenbi first, while the prompt lists qingxu first. The empty synthesis gives no 小结
  // line and the padded one is trimmed. ch:4 has a finding but no facts, and arc:0 is no chapter.
  for (const [pass, unit, synthesis] of [
    ["p4:wenbi", "ch:0", ""],
    ["p4:qingxu", "ch:0", " 先压后放 "],
    ["p4:qingxu", "ch:4", "平"],
    ["p4:qingxu", "arc:0", "平"],
  ] as const) {
    records.upsertDeconProduct({ jobId, pass, unit, payload: { findings: [finding], synthesis }, updatedAt });
  }
  const ask = desk.answer;
  // Fails the third question, which is the one about ch:4.
  desk.answer = (question, count) => (count === 2 ? new Error("断线") : ask(question, count));
  const message = "章评（第5章 灯火）调用失败：断线";
  expect(await runDeconP5ChapterReview(jobId, desk.deps)).toMatchObject({ status: "failed", message });
  expect(desk.questions[0]?.user).toMatchInlineSnapshot(`
    "【材料信息】
    书名：小说
    本章：第1章 灯火

    【本章概要和事实】
    概要：柳四走了
    事件：出门（P0-P2）；门开着（P2，核心事件）
    伏笔埋点：门（P2）
    信息差标注：悬疑未知（P2）

    【本章标注（前面的步骤打好的，照用，不重做）】
    钩子：未知悬疑钩（P2）
    情绪拍：上行（P0-P2）
    章主导相位：积蓄
    爽点段：P2

    【各维度的手艺发现（证据里的「」是原文）】
    【情绪与爽点】
    小结：先压后放
    - 留门
      证据：P1-P2「门没有关」
      读者惦记。

    【文笔与画面感】
    - 留门
      证据：P1-P2「门没有关」
      读者惦记。"
  `);
  // The second question is about ch:2, which has facts but no findings; the third, about ch:4, is
  // the reverse. Either alone is enough for a review.
  expect(desk.questions[1]?.user).toContain("（本章无手艺层发现——本会话未选手艺维，或所选维无章级面。）");
  expect(desk.questions[2]?.user).toContain("（本章无事实提取记录。）");

  await desk.restart();
  // The seven chapters add up: two already reviewed, one made now and four of which nothing is
  // known.
  expect(await runDeconP5ChapterReview(jobId, desk.newDeps())).toEqual({
    status: "done",
    stats: { chapters: CHAPTERS, skipped: 2, generated: 1, skippedNoInput: 4, sceneCandidates: 0 },
  });
  // Three from the first run and one more for the chapter that failed.
  expect(desk.questions).toHaveLength(4);
  expect(unitsOf("chapter_review")).toEqual(["ch:0", "ch:2", "ch:4"]);
});

test("the strongest scenes are read closely, each with its place in the book", async () => {
  // Three chapters carry the same labels, but two scenes are chosen, from the chapters at index 1
  // and 4.
  await open(deep, [1, 2, 4]);
  const result = await runDeconP5SceneAnnotation(desk.jobId, desk.deps);
  expect(result).toMatchObject({ status: "done", stats: { sceneCandidates: 2, generated: 2 } });
  expect(desk.questions.map(({ maxTokens }) => maxTokens)).toEqual([6144, 6144]);
  expect(desk.questions[0]?.user).toMatchInlineSnapshot(`
    "【材料信息】
    书名：小说
    本场：第2章 灯火 · 选定名场面第 1 场（共 2 场）

    【本场原文（每段开头用【P段落号】标记；段落号是全文档全局编号）——从章首开始，收在章末】

    【P3】第2章 灯火

    【P4】柳四出门去了。

    【P5】门没有关。

    （本场段落号范围 P3–P5；只引用该范围内实际出现的段落号）

    【本场标注（前面的步骤打好的，只列落在本场里的）】
    钩子：未知悬疑钩（P5）
    情绪拍：上行（P3-P5）
    章主导相位：积蓄
    爽点段：P5"
  `);
  const report = desk.records.getDeconReport(desk.jobId, "scene_annotation", "scene:1");
  // Units are numbered by scene, not by chapter: scene:1 is the second scene, and its paragraphs
  // 12 to 15 are those of the chapter at index 4.
  expect(report).toMatchObject({ contentMd: "## 第1份", anchors: [{ chapterIndex: 4, paraStart: 12, paraEnd: 15 }] });

  expect(await runDeconP5SceneAnnotation(desk.jobId, desk.newDeps())).toMatchObject({ stats: { skipped: 2 } });
  expect(desk.questions).toHaveLength(2);
});

// The pass ends as done with no chapters counted, not as a failure.
test.each([
  ["coarse", [], runDeconP5ChapterReview],
  ["fine", ["qingxu"], runDeconP5SceneAnnotation],
] as const)("a job of tier %s has no such reports", async (tier, dimensions, runPass) => {
  // Chapter 0 has facts and labels, so a lack of input is not what keeps the pass from asking.
  await open({ tier, dimensions: [...dimensions] }, [0]);
  expect(await runPass(desk.jobId, desk.deps)).toMatchObject({ status: "done", stats: { chapters: 0, generated: 0 } });
  expect(desk.questions).toEqual([]);
  expect(desk.logged.at(-1)).toMatchObject({ tier, msg: "decon p5: tier gate skipped this kind (wiring belt)" });
});
