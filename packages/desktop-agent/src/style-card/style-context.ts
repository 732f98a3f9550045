import { cutText, errorMessage } from "@tessary/shared-contracts";
import { logger } from "../runs/logger";
import { bodyOf, readStyleCard } from "./card-file";
import { parseStyleSections, type StyleSection, type StyleSectionKey } from "./card-sections";

const STYLE_CONTEXT_INTRO =
  "以下是本项目的风格卡——作者选定要模仿的文风。写作时按各节的模仿指令执行；末尾的节选是原文范本，句法与声音以它为准。";
const STYLE_CARD_EXCERPT_CAP = 2000;
const EXCERPT_TRUNCATION_NOTE = "\n……（节选超 2000 字上限，此处截断）";
const FALLBACK_TRUNCATION_NOTE = "\n……（风格卡要点超 2000 字上限，此处截断）";
const FALLBACK_NOTE = "\n（风格卡中未找到节选原文块，已退回要点全文截断供给）";

const BRIEF_SECTIONS: readonly StyleSectionKey[] = ["voice", "prohibitions", "emotion", "expectation"];

/** Undefined without a card, and without one that can be used: the book is then written without it. */
export async function readStyleCardBody(projectPath: string): Promise<string | undefined> {
  try {
    const body = bodyOf((await readStyleCard(projectPath)) ?? "");
    return body.trim() ? body : undefined;
  } catch (error) {
    const warning = "style-card: settings/style.md 读失败 → 按“无卡”降级（本轮不注入风格上下文）";
    logger.warn({ projectPath, err: errorMessage(error) }, warning);
    return undefined;
  }
}

/** What the writer of a chapter is told of the style. Empty when the card says nothing that helps. */
export function buildStyleContext(body: string): string {
  const sections = parseStyleSections(body);
  const observations = sections
    .filter(({ key }) => key && key !== "excerpt" && key !== "appendix")
    .map(sectionText)
    .join("\n\n");
  const excerpt = excerptIn(sections);
  if (excerpt) return [STYLE_CONTEXT_INTRO, observations, excerptBlock(excerpt)].filter(Boolean).join("\n\n");
  if (!observations) return "";
  return `${STYLE_CONTEXT_INTRO}\n\n${cutText(observations, STYLE_CARD_EXCERPT_CAP, FALLBACK_TRUNCATION_NOTE)}${FALLBACK_NOTE}`;
}

/** What planners need of the style: who speaks, what never happens, and how the reader is to feel. */
export function buildStyleBrief(body: string): string {
  const sections = parseStyleSections(body);
  return BRIEF_SECTIONS.flatMap((key) => sections.find((section) => section.key === key) ?? [])
    .map(sectionText)
    .join("\n\n");
}

export function sectionText({ heading, content }: StyleSection): string {
  return `${heading}\n${content.trim()}`.trimEnd();
}

function excerptIn(sections: readonly StyleSection[]): string | undefined {
  const section = sections.find(({ key }) => key === "excerpt");
  const excerpt = /```.*\n([\s\S]*?)```/.exec(section?.content ?? "")?.[1]?.replace(/\n$/, "");
  return excerpt?.trim() ? excerpt : undefined;
}

function excerptBlock(excerpt: string): string {
  const shown = cutText(excerpt, STYLE_CARD_EXCERPT_CAP, EXCERPT_TRUNCATION_NOTE);
  return `## ⑬ 节选（few-shot 原文范本）\n\n\`\`\`text\n${shown}\n\`\`\``;
}
