/*
 * Checks which card a tool result gets and which patches are held back from the conversation.
 * Several table rows come in pairs, where one small change to valid data turns the card into a
 * plain step.
 */
import { expect, it } from "vitest";
import { cardOf, type ResultCard, sortResults } from "./sort-results";

/**
 * A complete patch. The table spoils a copy of it with one unknown `op`, and that alone rejects
 * all its actions.
 */
const setting = {
  type: "setting_md_patch",
  settingId: "灯塔",
  before: "",
  after: "灯",
  actions: [{ op: "create_file", title: "灯塔", content: "" }],
};
const profile = { type: "author_profile_patch", note: "短句。", before: "", after: "短句。" };
const findings = (...items: object[]) => ({ findings: { source: "reader-audit", items } });

// Among the edge cases: a blank note or explanation counts as none, and output that starts with
// `Error:` after spaces is a failure while `errors: 0` is not.
it.each<[string, object | undefined, string, ResultCard]>([
  ["present_result", undefined, "", "none"],
  ["present_result", { ok: false }, "", "step"],
  ["dispatch_researcher", { ok: true }, "# 报告", "draft"],
  ["dispatch_researcher", { ok: false }, "", "step"],
  ["write_chapter", findings({ explanation: "太快" }), "", "findings"],
  ["write_chapter", findings({ explanation: "" }), "", "diff"],
  ["setting_md_update", setting, "", "setting-patch"],
  ["setting_md_update", { ...setting, actions: [...setting.actions, { op: "burn" }] }, "", "step"],
  ["author_profile_update", profile, "", "profile-patch"],
  ["author_profile_update", { ...profile, note: " " }, "", "step"],
  ["creative_brief_update", { type: "field_patch" }, "", "diff"],
  ["creative_brief_update", {}, "", "step"],
  ["write_file", undefined, "  Error: disk full", "step"],
  ["write_file", undefined, "errors: 0", "diff"],
  ["scene_graph_update", { ok: false }, "没有这场戏", "step"],
  ["search", undefined, "", "step"],
])("%s with %j, answering %j, is shown as %s", (toolName, metadata, output, card) => {
  expect(cardOf({ toolName, metadata, output })).toBe(card);
});

it("shows a patch in the conversation once the author has answered it", () => {
  const results = [
    { toolName: "setting_md_update", metadata: setting },
    { toolName: "author_profile_update", metadata: profile },
  ];
  // Only the setting patch is said to wait, so it is left out and the profile patch stays.
  const { settingPatches, profilePatches } = sortResults(results, ({ toolName }) => toolName === "setting_md_update");
  expect([settingPatches, profilePatches]).toEqual([[], [results[1]]]);
});
