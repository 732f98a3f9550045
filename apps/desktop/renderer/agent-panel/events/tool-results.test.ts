/*
 * Feeds tool results through the event handler and checks what is laid before the author: text
 * diffs, field proposals, paused chapter reviews, background tasks and toasts. `answer` wraps
 * results into one tool step of the test's conversation, and `diffs`, `proposals` and `toasts`
 * read back what the stores hold for it. Each test has a new conversation id, because the
 * permission mode and other session memory are kept at module level and are not reset with the
 * store.
 */
import type { AgentStreamEvent, BrimelDesktop, PermissionMode, StoredToolResult } from "@tessary/shared-contracts";
import { beforeEach, describe, expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { type AppStore, createAppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";
import type { PausedReview } from "../records";
import { handleAgentStreamEvent } from "./apply-event";
import { rememberSessionMode } from "./session-memory";

let store: AppStore;
let session: string;

beforeEach(() => {
  installLocalStorage();
  session = crypto.randomUUID();
  store = createAppStore({} as BrimelDesktop);
  store.setState({ resolvedLocale: "zh-CN", agentSessionId: session });
  // The toast store is shared by the page and not made with the app store, so it has to be emptied
  // by hand.
  useToastStore.setState({ toasts: [] });
});

const tell = (type: string, data: object, sessionId = session) =>
  handleAgentStreamEvent(store, { type, data, sessionId } as unknown as AgentStreamEvent);
/**
 * Copies the metadata, so that constants used by several tests are not shared with the store.
 */
const result = (toolName: string, metadata?: object): StoredToolResult => ({
  toolCallId: "call",
  toolName,
  output: "",
  ...(metadata && { metadata: { ...metadata } }),
});
const answer = (...results: StoredToolResult[]) => tell("tool", { id: crypto.randomUUID(), results });
const state = () => store.getState();
const diffs = () => state().pendingDiffsBySession[session];
/**
 * Gives undefined while no patch is pending, which the mode test uses to tell "no proposals"
 * apart. Otherwise one triple for each proposal, in the order the store keeps.
 */
const proposals = () =>
  state().pendingPatchBySession[session]?.patch.patches.map(({ field, fieldVersion, generatedBy }) => [
    ...[field, fieldVersion, generatedBy],
  ]);
const toasts = () => useToastStore.getState().toasts.map(({ message }) => message);

/**
 * `previousContent: null` is a value of its own here, for a chapter that did not exist before, and
 * not the same as leaving it out.
 */
const written = { content: "雨停了。", fileName: "001.md", previousContent: null, existedBefore: false };
const passage = { type: "passage", chapterId: "1", originalText: "雨还在下", replacement: "雨停了" };
const outline = { type: "field_patch", field: "outline", data: { phases: [] } };

// With no remembered mode the default applies, and both diffs are offered. In "auto" the chapter's
// diff is left out while the passage is still offered; "readonly" stops diffs and field proposals
// alike.
it.each<[PermissionMode | undefined, string[]]>([
  [undefined, ["chapter", "passage"]],
  ["auto", ["passage"]],
  ["readonly", []],
])("lays changes before the author as mode %s allows, also of a conversation out of view", (mode, kinds) => {
  rememberSessionMode(session, mode);
  // With another conversation in view, diffs and proposals are still kept under their own session,
  // while the tool message and the toast are left out.
  store.setState({ agentSessionId: "other" });
  answer(result("write_chapter", written), result("rewrite_passage", passage), result("outline_update", outline));
  expect((diffs() ?? []).map(({ kind }) => kind)).toEqual(kinds);
  expect(!!proposals()).toBe(mode !== "readonly");
  expect(state().agentMessages).toEqual([]);
  expect(toasts()).toEqual([]);
});

// The passage result has no anchor, so it is recovered from the selection that the shown user
// message refers to. The second result has an empty original and no other quote to go by, so it
// yields no diff and the list holds one entry.
it("finds the place of a rewritten passage in what the author had selected", () => {
  const anchor = { quote: "雨还在下", prefix: "", suffix: "", rangeHint: { from: 4, to: 8 } };
  const selection = {
    type: "selection",
    id: "s",
    label: "一",
    text: "雨还在下",
    sourceType: "chapter",
    chapterId: "1",
    anchor,
  };
  const message = { id: "u", role: "user", content: "改", createdAt: 1, references: [selection] };
  store.setState({ agentMessages: [message as never] });
  answer(result("rewrite_passage", passage), result("rewrite_passage", { ...passage, originalText: "" }));
  expect(diffs()).toMatchObject([{ sourceType: "chapter", originalText: "雨还在下", replacement: "雨停了", anchor }]);
});

it("gathers all proposals of a conversation, each with the version and the tool that it comes from", () => {
  // Version 4 is stored for the outline, so a proposal without its own version becomes 5. Fields
  // without stored metadata start at 1, and a version that comes with the proposal, such as 7 or
  // 3, is kept.
  store.setState({ fieldMetadata: { outline: { version: 4 } as never } });
  const data = {};
  answer(
    result("write_chapter", {
      promiseRegistryPatch: { data },
      sceneGraphPatch: { data },
      infoReleasePatch: { data },
      emotionCurvePatch: { data },
      storyDecisionsPatch: { data },
      storySyncPatches: [{ field: "asset_cards", fieldVersion: 7 }, { field: "creative_brief" }, { field: "fate" }, {}],
    }),
  );
  // The child's results arrive in the leader's conversation, so they join the proposals already
  // waiting there, and their producer label names the child's role.
  const researcher = { source: "subagent", role: "planner", depth: 1, sessionId: "child" };
  const results = [
    result("outline_update", outline),
    result("outline_update", { ...outline, field: "fate" }),
    result("growth_curve_update", { ...outline, field: "growth_curve", fieldVersion: 3 }),
  ];
  tell("child", { ...researcher, event: { type: "tool", data: { id: "t", results } } });
  // `fate` is no known field and `{}` names none, so neither appears. The order is that of the
  // collecting code and not that of the metadata above.
  expect(proposals()).toEqual([
    ["info_release_map", 1, "write_chapter"],
    ["emotion_curve", 1, "write_chapter"],
    ["scene_graph", 1, "write_chapter"],
    ["promise_registry", 1, "write_chapter"],
    ["asset_cards", 7, "story-sync-agent"],
    ["creative_brief", 1, "story-sync-agent"],
    ["story_decisions", 1, "director-agent"],
    ["outline", 5, "outline_update（planner 子代理）"],
    ["growth_curve", 3, "growth_curve_update（planner 子代理）"],
  ]);
  expect(state().agentMessages.at(-1)).toMatchObject({ role: "tool", content: "[subagent:planner]" });
  // One toast for each step, however many proposals it brought.
  expect(toasts()).toEqual(Array(2).fill("AI 产出了字段改动，待你审阅（面板底部）"));
});

it("lays before the author what the leader draws from a chapter for the plan", () => {
  const patches = [{ ...outline, action: "set", fieldVersion: 3 }];
  // Both results carry the same patches, but they are read as proposals from `story_sync_apply`
  // alone.
  answer(result("story_sync_apply", { ok: true, applied: false, patches }), result("query_world_slice", { patches }));
  expect(proposals()).toEqual([["outline", 3, "story-sync-agent"]]);
});

describe("a paused chapter run", () => {
  const review = {
    type: "chapter_review",
    stage: "revision-guard",
    chapterId: "1",
    draftContent: "雨。",
    resumeOptions: [],
    revisionGuard: { verdict: "stop" },
    lintReport: "一处",
    reviewSummary: { verdict: "pass" },
  };
  const paused = (): PausedReview | undefined => state().pausedReviewBySession[session];

  it("brings along everything that the author decides by", () => {
    answer(result("write_chapter", review));
    // The tool offered no options to resume by, so the author gets the three standard ones; the
    // rest is passed on as it came.
    expect(paused()).toEqual({ ...review, resumeOptions: ["continue", "redo", "abort"] });
  });

  it("goes on waiting when the next run was refused, and ends with one that took place", () => {
    answer(result("write_chapter", review));
    // None of these ends the pause: the first has no run summary, the second no metadata, and the
    // third has a summary but comes from another tool.
    answer(result("write_chapter", { ok: false }), result("write_chapter"), result("outline_update", { summary: {} }));
    expect(paused()).toBeDefined();
    answer(result("write_chapter", { summary: { status: "completed", errors: [] } }));
    expect(paused()).toBeUndefined();
  });
});

describe("background tasks", () => {
  const task = {
    taskId: "bg",
    childSessionId: "",
    role: "researcher-agent",
    digest: "查灯",
    notify: "toast",
    startedAt: 1,
  };
  // Adds the project path, without which a dispatched task is not recorded unless the session's
  // project is already remembered.
  const inProject = (type: string, data: object, more: object = {}, sessionId = session) =>
    handleAgentStreamEvent(store, {
      type,
      data,
      sessionId,
      projectPath: "/长夜",
      ...more,
    } as unknown as AgentStreamEvent);

  it.each([
    ["toast", "completed", "idle", ["后台任务完成："]],
    ["toast", "failed", "error", ["后台任务失败："]],
    ["toast", "aborted", "idle", []],
    ["wake", "completed", "idle", []],
  ])("told by %s: %s", (notify, status, phase, told) => {
    const childSessionId = crypto.randomUUID();
    const started = { ...task, childSessionId, notify };
    const event = { type: "assistant", data: { id: "c", content: "查到了" } };
    const child = { source: "subagent", role: task.role, depth: 1, sessionId: childSessionId, event };
    inProject("child", child, { sessionRole: "child" }, childSessionId);
    expect(state().agentRunStates[childSessionId]).toMatchObject({ phase: "running", sessionRole: "child" });
    // The end is told before the start. The later "running" result names the same task id, finds
    // it already ended and is skipped, so the status checked below remains the final one.
    inProject("bg-update", { ...started, status });
    // The tools of a step are told of together, so the start may come last.
    inProject("tool", { id: "t", results: [result("spawn_agent_bg", { ...started, status: "running" })] });
    expect(state().bgTasksByChildSession[childSessionId]).toMatchObject({
      status,
      digest: "查灯",
      parentSessionId: session,
    });
    expect(state().agentRunStates[childSessionId]).toMatchObject({ phase });
    // Seven characters cover the fixed beginning of each message and leave out the task's own
    // text. An aborted task and one told by "wake" raise no toast.
    expect(toasts().map((message) => message.slice(0, 7))).toEqual(told);
  });
});
