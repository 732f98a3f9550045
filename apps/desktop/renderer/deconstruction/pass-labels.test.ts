/*
 * Checks the names of passes and units against the real zh-CN texts, so a changed translation can
 * fail these cases too.
 */
import { expect, it } from "vitest";
import { type Lookup, translate } from "../locales/translate";
import {
  type ChapterLabels,
  deconPassText,
  deconReportUnitLabel,
  deconUnitLabel,
  deconUnitLabelText,
} from "./pass-labels";

const t: Lookup = (key, vars) => translate("zh-CN", key, vars);

it.each([
  ["p3b", "计量统计"],
  ["p4:style", "手艺层·风格维"],
  ["p5:book_reading", "输出装配·书级读法"],
])("calls the pass %s %s", (pass, text) => expect(deconPassText(pass, t)).toBe(text));

const labels: ChapterLabels = { 7: "第八章 潮信", 8: "" };
// Chapter 8 has an empty label and 9 has none, so both show the stored index. Arcs and scenes
// count from 1 instead: "arc:0" is the first.
it.each([
  ["7", "第八章 潮信"],
  ["ch:7", "第八章 潮信"],
  ["ch:8", "材料第 8 章"],
  ["9", "材料第 9 章"],
  ["arc:0", "第 1 弧"],
  ["scene:2", "名场面 3"],
  ["all", "全书"],
  ["stats", "统计族"],
  ["world", "世界"],
  ["dictionary:all", "dictionary:all"],
])("calls the unit %s %s", (unit, text) =>
  expect(deconUnitLabelText(deconReportUnitLabel(unit, labels), t)).toBe(text),
);

it("has no name for an unknown unit", () => expect(deconUnitLabel("p1b")).toBeNull());
