/*
 * Checks the wording that reaches the model by its shape: headings, numbers of questions, and the
 * titles and sizes of vocabularies. Two helpers reduce a rendered questionnaire to that outline,
 * so that a question can be reworded without touching the tests, while adding or dropping one
 * fails. The rest covers which prompts exist, which requests are refused, and whether the sample
 * replies in the contracts satisfy the schema for findings.
 */
import { DECON_CRAFT_DIMENSION_IDS, DECON_P4_GRANULARITY, deconFindingsSchema } from "@tessary/shared-contracts";
import { describe, expect, it } from "vitest";
import {
  buildDeconP4SystemPrompt,
  DECON_P4_ARC_OUTPUT_CONTRACT,
  DECON_P4_CHAPTER_OUTPUT_CONTRACT,
  DECON_P4_STANCE_PROMPT,
} from "./analyst-prompt";
import { ARC_USAGE, buildArcQuestionnaire } from "./arc-questions";
import { buildDeconP4BookQuestionnaire } from "./book-questions";
import { buildChapterQuestionnaire, CHAPTER_USAGE } from "./chapter-questions";
import { assembleQuestionnaire, dimensionLabel } from "./questionnaire";
import { zipVocab } from "./vocabularies";
import { formatDeconVocabTable, VOCABULARY_TABLES } from "./vocabulary-tables";

/** What a questionnaire holds: its heading, the number of questions, and its vocabularies as "title entries". */
function outline(questionnaire: string) {
  // Relies on the one empty line between questions and vocabularies. A second one would make a
  // third part, which is dropped here and so shows up as missing tables.
  const [top = "", tables = ""] = questionnaire.split("\n\n");
  const [heading, ...lines] = top.split("\n");
  // The lookahead splits before each opening bracket without consuming it, so every table keeps
  // the heading that titleAndCount cuts up.
  return {
    heading,
    questions: lines.filter((line) => line.startsWith("- ")).length,
    tables: tables.split(/\n(?=【)/).map(titleAndCount),
  };
}

function titleAndCount(table: string): string {
  // The title runs from after the opening bracket to the first full-width parenthesis, and each
  // further line counts as one entry. A heading with 世界 8 件套 and eight lines below it gives 世界 8
  // 件套/8.
  const [heading = "", ...entries] = table.split("\n");
  return `${heading.slice(1, heading.indexOf("（"))}/${entries.length}`;
}

describe("vocabularies", () => {
  it("are complete, with a gloss for every word", () => {
    // Object.values follows the order of declaration, so this list also fixes the order of the
    // tables.
    expect(Object.values(VOCABULARY_TABLES).map(titleAndCount)).toEqual([
      "获客漏斗拆解词表/4",
      "期待感钩子 11 型/11",
      "情节六步法/6",
      "情绪动态 7 拍/7",
      "剧情段四相位/4",
      "欲望 9 型/9",
      "阻碍 8 类/8",
      "信息展现 5 法/5",
      "代入 5 维/5",
      "造梗拆解词表/3",
      "信息差 6 型/6",
      "视角 6 型/6",
      "时间拆解三轴/3",
      "转折 9 型/9",
      "剧情线 5 族/5",
      "线路组织 3 法/3",
      "换地图前兆三件/3",
      "功能人物 8 类/8",
      "人物分级/4",
      "人设 3 思路/3",
      "世界 8 件套/8",
      "伏笔形态 4 种/4",
      "伏笔线 3/3",
      "对照拆解词表/3",
      "整体结构三式/3",
    ]);
    // A word whose gloss is empty ends its line with the colon. With the m flag the pattern looks
    // at every line, so a value added to a contract without a gloss here is caught.
    for (const table of Object.values(VOCABULARY_TABLES)) expect(table).not.toMatch(/：$/m);
  });

  it("keep a word that has no gloss", () => {
    // Two words and one gloss: the second still gets a line, with nothing after its colon.
    expect(formatDeconVocabTable("词表", zipVocab(["甲", "乙"], ["第一个"]))).toMatch(
      /^【词表（.+）】\n甲：第一个\n乙：$/,
    );
  });
});

describe("questionnaires", () => {
  it.each([
    ["huoke", "获客漏斗（开篇章级）", 5, ["获客漏斗拆解词表/4"]],
    ["qidaigan", "期待感与铺垫（章级）", 6, ["期待感钩子 11 型/11", "情节六步法/6"]],
    ["qingxu", "情绪与爽点（章级）", 5, ["情绪动态 7 拍/7", "剧情段四相位/4", "欲望 9 型/9", "阻碍 8 类/8"]],
    ["wenbi", "文笔与画面感（章级抽查）", 5, ["信息展现 5 法/5", "代入 5 维/5"]],
    ["zaogeng", "造梗与互动（章级）", 5, ["造梗拆解词表/3"]],
    ["xinxicha", "信息控制（章级）", 4, ["信息差 6 型/6", "视角 6 型/6"]],
    ["shijian", "时间三轴（章级）", 4, ["时间拆解三轴/3"]],
  ])("of a chapter: %s", (dim, title, questions, tables) => {
    const sheet = buildChapterQuestionnaire(dim);
    expect(outline(sheet)).toEqual({ heading: `【分析任务：${title}】`, questions, tables });
    // Only huoke replaces the shared usage line with its own.
    expect(sheet.includes(CHAPTER_USAGE)).toBe(dim !== "huoke");
  });

  it.each([
    ["qidaigan", "期待感与铺垫（弧级）", 6, ["期待感钩子 11 型/11", "转折 9 型/9", "情绪动态 7 拍/7"]],
    ["jiegou", "结构与多线（弧级）", 7, ["剧情线 5 族/5", "线路组织 3 法/3", "换地图前兆三件/3"]],
    ["renshe", "人设与成长（弧级）", 7, ["功能人物 8 类/8", "人物分级/4", "人设 3 思路/3"]],
    ["shijieguan", "世界观容纳度（弧级）", 5, ["世界 8 件套/8"]],
    ["qingxu", "情绪与爽点（弧级）", 6, ["情绪动态 7 拍/7", "剧情段四相位/4", "欲望 9 型/9", "阻碍 8 类/8"]],
    ["zaogeng", "造梗与互动（弧级）", 5, ["造梗拆解词表/3"]],
    ["xinxicha", "信息控制（弧级（读者知识曲线））", 4, ["信息差 6 型/6", "视角 6 型/6"]],
    ["shijian", "时间三轴（弧级（频率面））", 4, ["时间拆解三轴/3"]],
    ["fubi", "伏笔形态学（弧级）", 4, ["伏笔形态 4 种/4", "伏笔线 3/3"]],
    ["duizhao", "对照与变奏（弧级）", 4, ["对照拆解词表/3"]],
  ])("of an arc: %s", (dim, title, questions, tables) => {
    const sheet = buildArcQuestionnaire(dim);
    expect(outline(sheet)).toEqual({ heading: `【分析任务：${title}】`, questions, tables });
    // Unlike the chapter sheets, every arc sheet listed above carries the shared usage line.
    expect(sheet).toContain(ARC_USAGE);
  });

  it.each([
    ["huoke", "获客漏斗", 3, ["获客漏斗拆解词表/4"]],
    ["jiegou", "结构与多线", 5, ["整体结构三式/3", "剧情线 5 族/5", "线路组织 3 法/3", "换地图前兆三件/3"]],
    ["shijieguan", "世界观容纳度", 4, ["世界 8 件套/8"]],
  ])("of the book: %s", (dim, label, questions, tables) => {
    const heading = `【分析任务：${label}（书级（读法注入））】`;
    expect(outline(buildDeconP4BookQuestionnaire(dim))).toEqual({ heading, questions, tables });
  });

  it("put nothing but an empty line between the questions and the vocabularies", () => {
    const parts = { dim: "unknown", face: "面", purpose: "目的", usage: "用法", questions: ["一", "二"] };
    // The dot does not match a line break, so the single .+ stands for exactly one line, the fixed
    // instruction above the questions.
    expect(assembleQuestionnaire({ ...parts, vocabTables: ["【甲】\n词：义", "【乙】\n词：义"] })).toMatch(
      /^【分析任务：unknown（面）】\n目的\n用法\n.+\n- 一\n- 二\n\n【甲】\n词：义\n【乙】\n词：义$/,
    );
    expect(dimensionLabel("unknown")).toBe("unknown");
  });
});

describe("the analyst's prompt", () => {
  it("exists for exactly the faces in the table", () => {
    // Goes through every pair of dimension and granularity, so a table entry without questions
    // fails just as questions without a table entry do.
    for (const dimensionId of DECON_CRAFT_DIMENSION_IDS) {
      for (const granularity of ["chapter", "arc"] as const) {
        // Wrapped in a function because toThrow has to make the call itself.
        const build = () => buildDeconP4SystemPrompt({ dimensionId, granularity });
        if (DECON_P4_GRANULARITY[dimensionId]?.includes(granularity)) {
          const [questionnaire, contract] =
            granularity === "chapter"
              ? [buildChapterQuestionnaire(dimensionId), DECON_P4_CHAPTER_OUTPUT_CONTRACT]
              : [buildArcQuestionnaire(dimensionId), DECON_P4_ARC_OUTPUT_CONTRACT];
          expect(build()).toBe(`${DECON_P4_STANCE_PROMPT}\n\n${questionnaire}\n\n${contract}`);
        } else {
          expect(build).toThrow(
            `decon p4: 维度 ${dimensionId} 没有 ${granularity} 粒度面（对照 DECON_P4_GRANULARITY）`,
          );
        }
      }
    }
  });

  // The builders for chapters, arcs and the book each refuse on their own, even when called
  // without the prompt's check. A string given to toThrow only has to occur in the message.
  it.each([
    [() => buildDeconP4SystemPrompt({ dimensionId: "style", granularity: "arc" }), "风格管线"],
    [() => buildChapterQuestionnaire("fubi"), "decon p4: 维度 fubi 没有章级问题单（见 DECON_P4_GRANULARITY）"],
    [() => buildArcQuestionnaire("wenbi"), "decon p4: 维度 wenbi 没有弧级问题单（见 DECON_P4_GRANULARITY）"],
    [() => buildDeconP4BookQuestionnaire("qingxu"), "decon p4: 维度 qingxu 没有书级问题单（书级面只有 维1/3/5）"],
  ])("refuses what has no questions (%#)", (build, message) => {
    expect(build).toThrow(message);
  });

  it.each([
    ["chapter", DECON_P4_CHAPTER_OUTPUT_CONTRACT],
    ["arc", DECON_P4_ARC_OUTPUT_CONTRACT],
  ])("shows a %s reply that would be kept", (_unit, contract) => {
    // The example is the last line of a contract. Were that line missing, the empty text would
    // make JSON.parse throw.
    const { findings } = deconFindingsSchema.parse(JSON.parse(contract.split("\n").at(-1) ?? ""));
    for (const { paraRange } of findings.flatMap(({ evidence }) => evidence)) {
      // The end is exclusive, so a range from 12 to 12 would hold no paragraph and its evidence
      // would be void.
      expect(paraRange.end).toBeGreaterThan(paraRange.start);
    }
  });
});
