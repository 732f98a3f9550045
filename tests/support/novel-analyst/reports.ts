/*
 * Writes the replies that are prose under headings: on the whole book, a group of arcs, a chapter
 * and a scene. Each function gathers places from its material, as chapter labels or quotations,
 * and one shared helper spreads them over the fixed headings of that report. The parts are joined
 * by empty lines.
 */
import { lineAfter, paragraphsOf, quoteFrom, spread } from "./read-prompt";

const BOOK = ["整体结构判定", "全书骨架", "核心节奏公式", "换地图逻辑", "获客漏斗与受众", "四因总分解", "主题"];
const GROUP = ["本组各段概览", "本组结构与节奏观察", "本组值得学的手艺点"];
const CHAPTER = ["章导读", "章收束"];
const SCENE = [
  "场景定位",
  "切入点",
  "信息密度控制",
  "场景结构",
  "镜头语言",
  "场景缝合",
  "视角游移",
  "断章钩子",
  "对话三层",
  "逐词细读",
];

/** Names chapters in the words of the heading table. */
export function readBook(material: string): string {
  const title = `# 《${lineAfter(material, "书名：") ?? ""}》拆书读法`;
  return [title, ...sections(BOOK, chapterLabels(material))].join("\n\n");
}

export function readGroupOfArcs(material: string): string {
  return sections(GROUP, chapterLabels(material)).join("\n\n");
}

export function reviewChapter(material: string): string {
  // Takes both a single paragraph and a range, such as P3「…」 or P3-P5「…」. Without quotations the
  // chapter's summary line serves as the only place.
  const quoted = [...material.matchAll(/(P\d+(?:-P\d+)?)「(.+?)」/g)].map(([, place, quote]) => `${place}「${quote}」`);
  return sections(CHAPTER, quoted.length > 0 ? quoted : [lineAfter(material, "概要：") ?? "本章"]).join("\n\n");
}

export function annotateScene(material: string): string {
  const quoted = paragraphsOf(material).map(({ number, text }) => `P${number}「${quoteFrom(text)}」`);
  return sections(SCENE, quoted).join("\n\n");
}

function chapterLabels(material: string): string[] {
  // The table ends at the first empty line, so lists further down are not taken for chapters.
  const table = material.split("章节章标对照表")[1]?.split("\n\n")[0] ?? "";
  return [...table.matchAll(/^- (.+)$/gm)].map(([, label = ""]) => label);
}

/** Each section speaks of its own place in the book. */
function sections(headings: readonly string[], places: readonly string[]): string[] {
  // Three places under seven headings are cited as 1, 2, 3, 1, 2, 3, 1; with no place at all, the
  // whole book is named.
  const chosen = spread(places, headings.length);
  return headings.map(
    (heading, position) =>
      `## ${heading}\n\n看${chosen[position % Math.max(1, chosen.length)] ?? "全书"}：先给动作，后给原因。`,
  );
}
