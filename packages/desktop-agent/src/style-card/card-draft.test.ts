/*
 * Checks how a style card is completed with statistics and a sample, and that the proposed patch
 * gives the same text when it is accepted.
 */
import { acceptSettingMdInputSchema, applySettingMdActions } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { draftStyleCard, withSample, withStatistics } from "./card-draft";

const SECTION = "## ② 机械统计（代码预计算）\n\n- 字数：800";

// In the first case the card's own heading stays as it is spelled and only the text below it goes.
// The fenced "## 不是标题" must not end that section, or half of the old text would survive; it runs
// on to "## ③".
it.each([
  [
    "in place of the analyst's own",
    "# 卡\n\n## 2. 机械统计（估）\n大概八百字\n```\n## 不是标题\n```\n## ③ 句法\n短。",
    "# 卡\n\n## 2. 机械统计（估）\n\n- 字数：800\n## ③ 句法\n短。",
  ],
  ["at the end", "# 卡\n\n## ②机械统计\n略", "# 卡\n\n## ②机械统计\n\n- 字数：800\n"],
  ["before the first section", "# 风格卡片\n## ① 声音画像\n稳。", `# 风格卡片\n\n${SECTION}\n\n## ① 声音画像\n稳。`],
  ["at the very top", "## ① 声音画像", `${SECTION}\n\n## ① 声音画像`],
  ["below a title alone", "# 风格卡片\n\n稳。", `# 风格卡片\n\n${SECTION}\n\n稳。`],
  ["above a text without headings", "稳。", `${SECTION}\n\n稳。`],
])("puts the statistics %s", (_, card, complete) => expect(withStatistics(card, "- 字数：800")).toBe(complete));

it("adds the whole sample, unless the card has one", () => {
  const complete = withSample("# 卡\n\n## ① 声音画像\n稳。\n", "灯灭了。\n## 船");
  expect(complete).toBe("# 卡\n\n## ① 声音画像\n稳。\n\n## ⑭ 原文附录\n\n```text\n灯灭了。\n## 船\n```\n");
  // The fence keeps the sample's "## 船" from counting as a heading, and the appendix already there
  // makes a second call change nothing.
  expect(withSample(complete, "别的")).toBe(complete);
});

const FRONT_MATTER = "---\nid: 'style'\ntype: 'style'\nsource: 'agent'\n---\n";

// A blank file counts as new yet keeps its blanks in `before`. The whole card has a repeated
// sentence, which does no harm because its entire body is quoted. Front matter without a final
// line break needs one put before the new text.
it.each([
  ["no card", undefined, `${FRONT_MATTER}# 风格卡片\n\n新的。`, true],
  ["a blank file", " \n", `${FRONT_MATTER}# 风格卡片\n\n新的。`, true],
  ["a whole card", `${FRONT_MATTER}\n# 旧卡\n\n旧的。旧的。\n`, `${FRONT_MATTER}新的。`, false],
  ["front matter alone", FRONT_MATTER.trimEnd(), `${FRONT_MATTER}新的。`, false],
])("proposes the new card over %s, as the author then accepts it", (_, current, after, isNew) => {
  const draft = draftStyleCard("/p", current, "新的。");
  expect(draft).toMatchObject({ isNew, patch: { created: isNew, before: current ?? "", after } });
  const patch = "patch" in draft ? draft.patch : {};
  // Takes the patch through the schema and applies its actions to the same current text, so
  // `after` is proved to be what accepting really yields.
  const { actions, settingId } = acceptSettingMdInputSchema.parse({ projectPath: "/p", ...patch });
  expect(applySettingMdActions(current, actions, { settingId })).toMatchObject({ ok: true, content: after });
});
