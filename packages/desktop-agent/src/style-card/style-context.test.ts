/*
 * Checks how a style card becomes the prompt text for chapter writers and for planners. One card
 * with oddly worded headings goes through both builders, a table covers missing, long and cut
 * excerpts, and a last test reads real files from a temporary project. The expected texts are
 * written out here instead of imported, so a change of wording in the builders fails these tests.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { logger } from "../runs/logger";
import { parseStyleSections } from "./card-sections";
import { buildStyleBrief, buildStyleContext, readStyleCardBody } from "./style-context";

const INTRO =
  "以下是本项目的风格卡——作者选定要模仿的文风。写作时按各节的模仿指令执行；末尾的节选是原文范本，句法与声音以它为准。";
const NO_EXCERPT = "\n（风格卡中未找到节选原文块，已退回要点全文截断供给）";
const fenced = (text: string) => `\`\`\`text\n${text}\n\`\`\``;
const excerptBlock = (text: string) => `## ⑬ 节选（few-shot 原文范本）\n\n${fenced(text)}`;

/**
 * The traps are in the headings: numbered or not, one that no key fits, a second voice section,
 * one without content, and two inside fences that must stay plain text.
 */
const CARD = `# 风格卡片

作者手写的一句。

## 1. 声音画像

只说看得见的。
### 细处
他合上账册。

## 期待管理
话只答一半。
## 我加的一节
不进任何提示。
## 人物呈现：靠对话亮相
先闻其声。
## ⑫ 禁则
不解释。
## ⑧ 情绪手法
## 声音画像（补）
句子短。
## ⑬ 节选
船上的一段：
${fenced("灯灭了。\n## 声音画像")}
## ⑭ 原文附录
${fenced("## 禁则\n灯灭了。")}`;

it("tells writers all that the card observes, whatever its headings look like, and planners the four parts they need", () => {
  const voice = "## 1. 声音画像\n只说看得见的。\n### 细处\n他合上账册。";
  const [expectation, prohibitions, emotion] = ["## 期待管理\n话只答一半。", "## ⑫ 禁则\n不解释。", "## ⑧ 情绪手法"];
  const character = "## 人物呈现：靠对话亮相\n先闻其声。";
  // Sections keep the card's own order here. The made-up section and the appendix drop out, and of
  // the excerpt section the fenced text alone survives, without the line that leads into it.
  expect(buildStyleContext(CARD)).toBe(
    [
      ...[INTRO, voice, expectation, character, prohibitions, emotion, "## 声音画像（补）\n句子短。"],
      excerptBlock("灯灭了。\n## 声音画像"),
    ].join("\n\n"),
  );
  // The brief follows its own order of keys and takes the first section of each, so the second
  // voice section is missing.
  expect(buildStyleBrief(CARD)).toBe([voice, prohibitions, emotion, expectation].join("\n\n"));
  // Both the words of dialogue and of characters stand in it.
  expect(parseStyleSections(CARD).find(({ heading }) => heading.includes("人物"))?.key).toBe("dialogue");
});

// The cap counts UTF-16 units. The rare character takes two, so 1999 + 2 = 2001 is over 2000, and
// the cut falls before it rather than through it. In the last row the heading and its line break
// use 6 units, which leaves 2000 - 6 = 1994.
it.each([
  ["nothing but the sample", `## 原文附录\n${fenced("灯灭了。")}`, ""],
  ["only an excerpt", `## 节选\n${fenced("灯灭了。")}`, `${INTRO}\n\n${excerptBlock("灯灭了。")}`],
  ["no fenced excerpt", "## 禁则\n不解释。\n## 节选\n灯灭了。", `${INTRO}\n\n## 禁则\n不解释。${NO_EXCERPT}`],
  ["a long excerpt", `## 节选\n${fenced("江".repeat(2000))}`, `${INTRO}\n\n${excerptBlock("江".repeat(2000))}`],
  [
    "a longer one, which a rare character ends",
    `## 节选\n${fenced(`${"江".repeat(1999)}𠮷`)}`,
    `${INTRO}\n\n${excerptBlock(`${"江".repeat(1999)}\n……（节选超 2000 字上限，此处截断）`)}`,
  ],
  [
    "too much without an excerpt",
    `## 禁则\n${"江".repeat(3000)}`,
    `${INTRO}\n\n## 禁则\n${"江".repeat(1994)}\n……（风格卡要点超 2000 字上限，此处截断）${NO_EXCERPT}`,
  ],
])("makes the best of a card with %s", (_, card, context) => expect(buildStyleContext(card)).toBe(context));

let project: string;
beforeAll(() => {
  project = mkdtempSync(join(tmpdir(), "style-card-"));
});
afterAll(() => rmSync(project, { recursive: true }));

it("reads the card without its front matter, and goes on without one that says nothing or cannot be read", async () => {
  const warn = vi.spyOn(logger, "warn").mockReturnValue();
  const card = join(project, "settings", "style.md");
  const reading = (text: string) => {
    writeFileSync(card, text);
    return readStyleCardBody(project);
  };
  expect(await readStyleCardBody(project)).toBeUndefined();
  mkdirSync(join(project, "settings"));
  // The front matter ends at the first closing line, and one line break after it goes too; the
  // later "---" belongs to the body.
  expect(await reading("\uFEFF---\r\nid: 'style'\r\n---\r\n\r\n# 风格卡片\r\n---\r\n")).toBe("\n# 风格卡片\n---\n");
  expect(await reading("---\nid: 'style'\n---")).toBeUndefined();
  expect(await reading("---\n没有关上的一行")).toBe("---\n没有关上的一行");
  expect(warn).not.toHaveBeenCalled();
  rmSync(card);
  // A directory in the file's place fails with something other than ENOENT, so this is the one
  // reading that warns.
  mkdirSync(card);
  expect(await readStyleCardBody(project)).toBeUndefined();
  expect(warn).toHaveBeenCalledOnce();
});
