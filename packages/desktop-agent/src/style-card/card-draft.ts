import { applySettingMdActions, type SettingMdAction } from "@tessary/shared-contracts";
import { bodyOf, STYLE_CARD_FILE, STYLE_CARD_SETTING_ID, styleCardPath } from "./card-file";
import { cardLines, parseStyleSections } from "./card-sections";

const STYLE_CARD_TITLE = "风格卡片";
const STATS_HEADING = /^##\s*[②2][.、)）\s]*机械统计/;
const SECTION_HEADING = /^##\s/;
const TITLE_HEADING = /^#\s/;

/** The analyst's card with the statistics that were counted, not guessed, in place of its own. */
export function withStatistics(card: string, statistics: string): string {
  const own = findHeading(card, STATS_HEADING);
  if (own) {
    const rest = card.slice(own.end);
    const next = findHeading(rest, SECTION_HEADING)?.start ?? rest.length;
    return `${card.slice(0, own.end)}\n\n${statistics}\n${rest.slice(next)}`;
  }
  const section = `## ② 机械统计（代码预计算）\n\n${statistics}`;
  const first = findHeading(card, SECTION_HEADING)?.start;
  if (first !== undefined) {
    const before = card.slice(0, first);
    const gap = before === "" || before.endsWith("\n\n") ? "" : "\n";
    return `${before}${gap}${section}\n\n${card.slice(first)}`;
  }
  const title = findHeading(card, TITLE_HEADING)?.end ?? 0;
  const parts = [card.slice(0, title), section, card.slice(title).replace(/^\n+/, "")];
  return parts.filter(Boolean).join("\n\n");
}

/** No model repeats a long sample to its end, so that the card gets it from here. */
export function withSample(card: string, sample: string): string {
  if (parseStyleSections(card).some(({ key }) => key === "appendix")) return card;
  return `${card.trimEnd()}\n\n## ⑭ 原文附录\n\n\`\`\`text\n${sample}\n\`\`\`\n`;
}

export interface StyleCardDraft {
  isNew: boolean;
  /** For the author to accept: what the page shows and sends back. */
  patch: Record<string, unknown>;
}

/** Proposes `body` in place of the whole card as it stands. */
export function draftStyleCard(
  projectPath: string,
  current: string | undefined,
  body: string,
): StyleCardDraft | { refusal: string } {
  const action = chooseAction(current, body);
  const applied = applySettingMdActions(current, [action], { settingId: STYLE_CARD_SETTING_ID });
  if (!applied.ok) return { refusal: applied.reason };
  const isNew = action.op === "create_file";
  return {
    isNew,
    patch: {
      type: "setting_md_patch",
      settingId: STYLE_CARD_SETTING_ID,
      filePath: styleCardPath(projectPath),
      actions: [action],
      before: current ?? "",
      after: applied.content,
      created: isNew,
      summary: STYLE_CARD_FILE,
    },
  };
}

function chooseAction(current: string | undefined, body: string): SettingMdAction {
  if (!current?.trim()) {
    return { op: "create_file", title: STYLE_CARD_TITLE, content: body, type: STYLE_CARD_SETTING_ID };
  }
  const former = bodyOf(current);
  if (former.trim()) return { op: "replace_span", anchor: { quote: former }, replacement: body };
  return { op: "insert_after", anchor: { quote: current }, insertion: current.endsWith("\n") ? body : `\n${body}` };
}

/** Whatever is quoted in a fence is no heading of the card. */
function findHeading(card: string, heading: RegExp): { start: number; end: number } | undefined {
  for (const { text, start, isFenced } of cardLines(card)) {
    if (!isFenced && heading.test(text)) return { start, end: start + text.length };
  }
  return undefined;
}
