/*
 * Checks how ids and results of tools become words for the author: names and icons, who proposed a
 * change, whether a call has failed, and the line that sums it up. The first test brings its own
 * small table of texts; the tests of whole sentences use the real translations, so they also
 * depend on the wording there. One test holds the table of reviewed tools against the registry of
 * built-in ones.
 */
import { notFoundText } from "@tessary/shared-contracts";
import { describe, expect, test } from "vitest";
import { registerBuiltinTools } from "../../../../../packages/desktop-agent/src/built-in-tools/register-built-in-tools";
import { toolRegistry } from "../../../../../packages/desktop-agent/src/tools/tool-registry";
import { type Lookup, translate } from "../../locales/translate";
import { producerLabel } from "./producer-label";
import { roleLabel } from "./role-label";
import { hasFailed, isToolErrorOutput, toolIcon, toolLabel } from "./tool-label";
import { refusalText, type ToolResultView, toolSummary } from "./tool-summary";
import { REVIEWED_TOOLS } from "./tool-table";

const texts: Record<string, string> = {
  "agent.tool.write_chapter": "写作章节",
  "agent.role.draft-writer-agent": "写手",
};
/**
 * Answers the key itself when there is no text, which is how textOr notices that one is missing.
 */
const t = (key: string) => texts[key] ?? key;

test("names tools and roles; what has no row or no text is shown by its id", () => {
  // Every plain object inherits "constructor", so a lookup by bare id in one would find a function
  // instead of nothing.
  expect(["write_chapter", "read_file", "my_tool", "constructor", ""].map((id) => toolLabel(id, t))).toEqual([
    "写作章节",
    ...["read_file", "my_tool", "constructor", ""],
  ]);
  expect(["write_chapter", "my_tool"].map(toolIcon)).toEqual(["edit_note", "build"]);
  expect(["draft-writer-agent", "director-agent", "my-skill"].map((role) => roleLabel(role, t))).toEqual([
    "写手",
    ...["director-agent", "my-skill"],
  ]);
});

test("names who proposed a change in the language of the window", () => {
  const english: Lookup = (key, values) => translate("en-US", key, values);
  const producers = [
    "outline_update",
    "outline_update（episode-planner-agent 子代理）",
    "director-agent",
    "story-sync-agent",
  ];
  // Taken from the translations, so that a new wording of the tool's name does not break the test.
  const outline = english("agent.tool.outline_update");
  // The second id is split at its full-width bracket into tool and child role. "director-agent"
  // has no text as a tool and is therefore looked up as a role.
  expect(producers.map((id) => producerLabel(id, english))).toEqual([
    outline,
    ...[`${outline} · Episode Planner`, "Director", "Story sync"],
  ]);
});

test("every tool that proposes a change has a way to the author", () => {
  // Without this the registry could be empty, and the test would pass without having checked a
  // tool.
  registerBuiltinTools();
  const proposing = toolRegistry.all().filter((tool) => tool.class === "diff");
  // A note about the author, changes drawn from a chapter, and a draft are taken by what their results hold.
  const ownWay = ["author_profile_update", "story_sync_apply", "dispatch_style_analyzer"];
  // Comparing the ids with an empty list, and not their number with zero, makes a failure name the
  // tools concerned.
  expect(proposing.map(({ id }) => id).filter((id) => !REVIEWED_TOOLS.has(id) && !ownWay.includes(id))).toEqual([]);
});

test("knows a failed call by the beginning of its output", () => {
  const failed = ["Error: no such file", "  ERROR", "status: error\nerrors: no brief"];
  // "errors" and "error_count" go on with a word character after "error", which the pattern
  // forbids. In the fifth the word does not come first, and the last two are no strings.
  const others = ["status: completed", "errors: 3", "error_count 2", "Failed", "出错：error", undefined, 7];
  expect([...failed, ...others].filter(isToolErrorOutput)).toEqual(failed);
});

test("knows a failed call by what it notes of itself, and tells of a wrong request without the parameters", () => {
  // Neither this output nor the next begins with "error", so the metadata alone has to give the
  // failure away.
  const blocked = { output: "目标 IP 已拦截", metadata: { blocked: true } };
  const unreached = { output: "抓取失败：HTTP 404", metadata: { error: "HTTP 404" } };
  // An empty `error` counts as none, so the third call has not failed.
  expect([blocked, unreached, { output: "", metadata: { error: "" } }].map(hasFailed)).toEqual([true, true, false]);
  const chinese: Lookup = (key, values) => translate("zh-CN", key, values);
  const misused = [
    "Error: filePath must be a string",
    'Error: outcome is missing ("done" or "aborted")',
    'Skill "polsh" was not found.\n\nAvailable skills:\n- polish',
    "Error: ✖ 无效输入：期望 string，实际接收 undefined\n  → at skill",
    "场景结构更新被拒：操作格式无效（0.op: 无效输入）。可用操作为 add_scene/update_scene。",
    "角色成长弧更新已跳过：操作列表为空。请至少提供一条操作——add_curve",
  ];
  // `ok: false` leads each output into the branch for failures. There a leading "Error: " is cut
  // off first; only then can "outcome is missing" match a pattern that is tied to the beginning.
  const told = misused.map((output) => refusalText({ output, metadata: { ok: false } }, chinese));
  // As sets, all six outputs must come down to the same single sentence.
  expect(new Set(told)).toEqual(new Set([chinese("agent.toolMisused")]));
  const unknown = notFoundText("第99章", [{ id: "episode-0003", names: ["第3章"] }]);
  const unchanged = "弧节拍无变化（空操作），未落盘、未更新版本号。";
  // The unknown name gets `ok: false` and is worded as an error; the unchanged one gets `ok: true`
  // and takes the way of successful answers.
  expect(
    [unknown, unchanged].map((output) => refusalText({ output, metadata: { ok: output !== unknown } }, chinese)),
  ).toEqual(["没有找到“第99章”，或者不止一个叫这个名字", "没有什么要改的"]);
});

describe("one line about a call", () => {
  // The least that passes for a chapter run's report: a status that is a string and a list of
  // errors.
  const run = { status: "completed", errors: [] };
  // The rows also fix the order of the sources: a run's own report, then the target named in the
  // metadata, then the first path, then the count. Lengths are in UTF-16 units: 59 characters and
  // two emoji make 63, and a cut at 60 would split the first emoji, so the text ends after 59. The
  // draft "灯 灭了" counts 3, since blanks are left out.
  test.each<[string, ToolResultView, string | undefined]>([
    [
      "a chapter run: title, verdict and length",
      {
        toolName: "write_chapter",
        metadata: {
          chapterId: "c1",
          data: { chapterId: "c2" },
          summary: { ...run, reviewVerdict: "pass", draftTitle: "靠岸", draftText: "灯 灭了" },
        },
      },
      "靠岸 · 通过 · 3 字",
    ],
    [
      "the route's decision, whatever the review has said",
      {
        toolId: "write_chapter",
        metadata: { summary: { ...run, reviewVerdict: "revise", routeDecision: { decision: "accept_as_truth" } } },
      },
      "接受",
    ],
    [
      "a run that tells nothing",
      { toolName: "write_chapter", metadata: { summary: run, fileName: "a/第一章.md" } },
      "第一章.md",
    ],
    ["60 characters of a summary", { metadata: { summary: "字".repeat(60) } }, "字".repeat(60)],
    ["the beginning of a longer one", { metadata: { summary: "字".repeat(61) } }, `${"字".repeat(60)}…`],
    ["never half a character", { metadata: { summary: `${"字".repeat(59)}😀😀` } }, `${"字".repeat(59)}…`],
    [
      "a change of a document",
      { metadata: { summary: "settings/灯塔.md · replace_span×2 · insert_after×1" } },
      "settings/灯塔.md",
    ],
    ["a change that holds already", { metadata: { summary: "creative_brief · genre 已更新（自动应用）" } }, "已经写入"],
    ["a Windows path", { metadata: { filePath: "D:\\书\\大纲.md" } }, "大纲.md"],
    ["a search", { metadata: { query: "林晚", count: 3 } }, '"林晚"'],
    [
      "an empty field leaves the word to the paths",
      { metadata: { field: "", query: "x", paths: ["img/a.png"] } },
      "a.png",
    ],
    ["a count of nothing", { metadata: { count: 0 } }, "0"],
    ["malformed metadata", { metadata: ["x"] }, undefined],
  ])("%s", (_case, result, summary) => {
    // The real Chinese texts are used, because verdicts and lengths are worded by the
    // translations.
    expect(toolSummary(result, (key, values) => translate("zh-CN", key, values))).toBe(summary);
  });
});
