// @vitest-environment jsdom
import type { AgentStreamEvent, ChapterDerivation } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { handleAgentStreamEvent } from "../agent-panel/events/apply-event";
import type { PausedReview } from "../agent-panel/records";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { useAppStore } from "../store/use-app-store";
// What the page fetches when it is first needed is here at once.
import "./run-view";
import "./waiting-chapters";
import { WritingPage } from "./writing-page";

// Hoisted above the imports, since an ordinary statement here would run only after the store
// module had been loaded.
vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  const brimelDesktop = {
    chapterDerivationStatus: async () => ({ chapters: [] }),
    listWaitingChapters: async () => [],
    getAgentSession: async () => null,
  };
  // Added to the existing window, so that everything jsdom put there stays.
  Object.assign(window, { brimelDesktop });
});

/**
 * Has no sections, so it counts as a chapter without text until a test gives it some.
 */
const chapter = { id: "c1", title: "灯油", sortOrder: 0, status: "draft", sections: [] } as unknown as ChapterRecord;
/**
 * Names chapter c1, which ties a paused run to the chapter above.
 */
const review: PausedReview = { type: "chapter_review", stage: "brief", resumeOptions: ["continue"], chapterId: "c1" };

let root: Root;
beforeEach(async () => {
  // React warns about act unless this flag is set.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Text, hover hints and the wait for a decision depend on time, so the tests move the clock by
  // hand.
  vi.useFakeTimers();
  // The store is shared by all tests here, so runs and reviews of the test before must go.
  // setState merges: a key that is not listed keeps its value.
  useAppStore.setState({
    currentProject: { path: "/长夜", name: "长夜", type: "novel" },
    resolvedLocale: "zh-CN",
    novelChapters: [chapter],
    pendingPatchBySession: {},
    pausedReviewBySession: {},
    chainRunBySession: {},
    chainTimelineBySession: {},
    selectedChainSessionId: null,
    writingPhase: "run",
  });
  // The root must hang in the document, because the helpers search the whole document.
  root = createRoot(document.body.appendChild(document.createElement("div")));
  // The awaited act lets effects and already resolved promises settle before a test looks at the
  // page.
  await act(async () => root.render(<WritingPage />));
});
afterEach(() => {
  // Unmounts while the elements and the fake clock are still there, so that cleanups find what
  // they were set up with.
  act(() => root.unmount());
  document.body.replaceChildren();
  vi.useRealTimers();
});

/**
 * Sends an event through the handler that fills the store, then waits for the page to follow. The
 * project path has to equal that of currentProject, or the run would belong to another project.
 */
const tell = (type: string, data: object, sessionId = "s1") =>
  act(async () =>
    handleAgentStreamEvent(useAppStore, { type, data, sessionId, projectPath: "/长夜" } as unknown as AgentStreamEvent),
  );
/**
 * The number also makes the message id: write("风", 2) begins message m2, while calls with the same
 * number go on with one message.
 */
const write = (delta: string, seq = 1) =>
  tell("chain-delta", { nodeId: "draft-writer-agent", role: "", messageId: `m${seq}`, channel: "text", seq, delta });
/**
 * The end of a whole run comes as the end of a node with this special id.
 */
const endRun = (status: string) => tell("chain-node-done", { nodeId: "__chain_run__", status });
const change = (state: Partial<ReturnType<typeof useAppStore.getState>>) =>
  act(async () => useAppStore.setState(state));
const find = (selector: string) => document.querySelector<HTMLElement>(selector);
/**
 * The name must be the whole text or the whole label of a button. If none matches, nothing is
 * pressed, and only the expectation after it will tell.
 */
const press = (name: string) =>
  act(() => {
    const buttons = [...document.querySelectorAll("button")];
    buttons.find((button) => [button.textContent, button.ariaLabel].includes(name))?.click();
  });
/**
 * The page sets this phase only while the review is open and the run waits, so an open review in
 * the store alone is not enough.
 */
const isReviewOpen = () => find("[data-phase=review]") !== null;

it("shows the chapter while it is written, also by a model that does not think aloud, and after a failure", async () => {
  expect(document.body.textContent).toContain("暂无运行中的写章链");
  // The delta is the beginning of a JSON object that is not closed yet; only the value of its text
  // may appear.
  await write('{"text":"雨下了');
  // Growing text is looked for after half a second of fake time, not at once.
  act(() => vi.advanceTimersByTime(500));
  const writer = '[data-node="draft-writer-agent"]';
  expect(find(writer)?.dataset.status).toBe("running");
  expect(find(`${writer} [data-growing]`)?.textContent?.trim()).toBe("雨下了");
  await tell("chain-node-done", { nodeId: "draft-writer-agent", status: "error" });
  await endRun("error");
  expect(find(writer)?.textContent).toContain("雨下了");
  // The text stays after the failure, but is no longer marked as growing.
  expect(find(`${writer} [data-growing]`)).toBeNull();
  expect(document.body.textContent).toContain("停在了「写手」");
});

it("names a run's tools, and why another model took over, in the author's words", async () => {
  // The same model stands on both sides, as only the reason matters here.
  const model = { keyId: "k", modelId: "m" };
  const call = { toolName: "query_story", inputSummary: "", status: "ok" };
  await write("雨");
  await tell("chain-tool", { nodeId: "draft-writer-agent", ...call });
  await tell("model-fallback", { nodeId: "draft-writer-agent", from: model, to: model, reason: "quota: HTTP 402 {}" });
  expect(find('[data-node="draft-writer-agent"] li b')?.textContent).toBe("检索故事知识库");
  // React derives pointer enter from a bubbling pointerover, so this is the event to send.
  act(() => void find("header [class*=fallback]")?.dispatchEvent(new PointerEvent("pointerover", { bubbles: true })));
  act(() => vi.advanceTimersByTime(500));
  expect(document.body.textContent).toContain("配额或限流");
  // The raw reason, with its status code, must not reach the author.
  expect(document.body.textContent).not.toContain("402");
});

it("opens the review once for each pause, and again when the run breaks off instead of going on", async () => {
  await write("雨");
  expect(isReviewOpen()).toBe(false);
  // The run begins to wait here, and this change opens the review.
  await change({ pausedReviewBySession: { s1: review } });
  await endRun("paused");
  expect(isReviewOpen()).toBe(true);
  expect(find('[data-chapter="c1"]')?.dataset.dot).toBe("paused");
  press("收起审阅");
  // Any change to the page will do: the run was waiting before and still is, so the review that
  // the author closed stays closed.
  await change({ novelChapters: [{ ...chapter, title: "灯" }] });
  expect(isReviewOpen()).toBe(false);
  expect(find("h1")?.textContent).toBe("第 1 章 · 灯");
  press("进入审阅");
  expect(isReviewOpen()).toBe(true);

  // While the answer is being taken up the run does not count as waiting, although its review is
  // still in the store.
  await change({ reviewResumingBySession: { s1: true } });
  await write("风", 2);
  expect(isReviewOpen()).toBe(false);
  await endRun("error");
  expect(isReviewOpen()).toBe(false);
  // Taking the mark away with the review still there makes the run wait anew, and that opens the
  // review a second time.
  await change({ reviewResumingBySession: {} });
  expect(isReviewOpen()).toBe(true);
  // Without a review there is nothing to wait for, so it closes by itself.
  await change({ pausedReviewBySession: {} });
  expect(isReviewOpen()).toBe(false);
});

it("knows the chapter of a run by its episode, when its file has another name by now", async () => {
  // The review says c1, but the story only has c9; the episode e1 is the one thing that both sides
  // share.
  await change({ pausedReviewBySession: { s1: review }, novelChapters: [{ ...chapter, id: "c9", episodeId: "e1" }] });
  const written = { episodeId: "e1", title: "靠岸" };
  await tell("chain-node-done", { nodeId: "route-agent", status: "done", chapter: written });
  // The title of the stored chapter wins over "靠岸" from the event.
  expect(find("h1")?.textContent).toBe("第 1 章 · 灯油");
});

it("asks for a decision on a pause that brings nothing to decide on, after a while", async () => {
  // The run pauses, but no review is put into the store.
  await endRun("paused");
  expect(find("[data-kind]")?.dataset.kind).toBe("pending");
  act(() => vi.advanceTimersByTime(8100));
  expect(find("[data-kind]")?.dataset.kind).toBe("stub");
});

it("follows the chosen run, and offers chapters whose run has gone", async () => {
  const data = { chapterId: "c1", candidate: { title: "灯油", content: "灯油**不对**。" } };
  const patch = { field: "chapter_candidate", action: "set", data, fieldVersion: 1, generatedBy: "" } as const;
  await write("雨");
  // The event of s2 comes later, so the page turns to that run until the author chooses one.
  await tell("chain-node-done", { nodeId: "lint-node", status: "done" }, "s2");
  expect(document.querySelectorAll('button[aria-pressed="true"]')).toHaveLength(1);
  expect(find('[data-status="done"][data-node="lint-node"]')).not.toBeNull();
  act(() => useAppStore.getState().setSelectedChainSessionId("s1"));
  expect(find('[data-status="done"][data-node="lint-node"]')).toBeNull();

  // With no run left the page falls back to the offers, which live in pendingPatchBySession and
  // not in the run.
  await change({ chainRunBySession: {} });
  await act(async () => useAppStore.getState().setPendingPatch("s1", { runId: "s1", createdAt: "", patches: [patch] }));
  // A function, because each look has to see the page as it is by then.
  const offer = () => find('section[aria-label="第 1 章 · 灯油"]');
  expect(offer()?.querySelector("strong")?.textContent).toBe("不对");
  expect(offer()?.textContent).not.toContain("现有的正文");
  // The author, or another program, has gone on with the chapter meanwhile.
  const sections = [{ ...chapter.sections[0], wordCount: 2000 }];
  // The chapter now has 2000 words of its own, so the offer has to say that it would replace them.
  await change({ novelChapters: [{ ...chapter, sections } as ChapterRecord] });
  expect(offer()?.textContent).toContain("现有的正文");
});

it("calls a chapter that the story does not have yet by its draft, and by its place once it has it", async () => {
  // The heading and the pressed button of the bar must agree at each step, so both are read
  // together.
  const names = () => [find("h1"), find('button[aria-pressed="true"]')].map((element) => element?.textContent);
  const tellResult = (metadata: object) =>
    tell("tool", { id: crypto.randomUUID(), results: [{ toolName: "write_chapter", metadata }] });
  const summary = { status: "paused", errors: [], draftTitle: "靠岸" };
  await write("雨", 3);
  // Nothing is known of the chapter yet, so both show the general name.
  expect(names()).toEqual(["写章链", "写章链"]);
  await tellResult({ type: "chapter_review", stage: "draft", summary });
  await endRun("paused");
  expect(names()).toEqual(["靠岸", "靠岸待审"]);

  const candidate = { field: "chapter_candidate", data: { chapterId: "c2", candidate: {} } };
  await tellResult({ type: "field_patch", summary: { ...summary, status: "completed" }, ...candidate });
  await endRun("completed");
  // The offer names c2, which the story still lacks: the draft title stays, and the finished run
  // still waits for a decision.
  expect(names()).toEqual(["靠岸", "靠岸待审"]);
  await change({ novelChapters: [chapter, { ...chapter, id: "c2", title: "靠岸", sortOrder: 1 }] });
  // The sort order 1 makes it chapter 2, and its place now goes before the title on the button.
  expect(names()).toEqual(["第 2 章 · 靠岸", "第 2 章待审"]);
});

it("calls a run by its chapter from the first step on", async () => {
  const names = () => [find("h1"), find('button[aria-pressed="true"]')].map((element) => element?.textContent);
  const begin = (episodeId: string, sessionId: string) => {
    const planned = { episodeId, title: "靠岸" };
    return tell("chain-node-done", { nodeId: "brief-compiler-node", status: "done", chapter: planned }, sessionId);
  };
  // Only e1 is in the story, so the two runs below differ in nothing but whether their episode is
  // found.
  await change({ novelChapters: [{ ...chapter, episodeId: "e1" }] });
  await begin("e1", "s1");
  // The chapter found by e1 keeps its stored title, while e2 below can only go by the planned one.
  expect(names()).toEqual(["第 1 章 · 灯油", "第 1 章"]);
  await begin("e2", "s2");
  expect(names()).toEqual(["靠岸", "靠岸"]);
});

it("does not call the records complete while they are behind the text", async () => {
  const sections = [{ contentFile: "chapters/灯油.md" }];
  await change({ novelChapters: [{ ...chapter, sections } as unknown as ChapterRecord] });
  await write("雨");
  // Ties the run to c1, whose derivation is looked up by chapter id.
  await change({ pausedReviewBySession: { s1: review } });
  await endRun("completed");
  const told = () => find("[data-outcome=completed] > p")?.textContent;
  expect(told()).toContain("衍生状态天然一致");
  const behind = { chapterId: "c1", stale: true } as ChapterDerivation;
  // Only the derivation changes, not the run, and the sentence must still follow it.
  await change({ chapterDerivationByChapter: { c1: behind } });
  expect(told()).toContain("还没有全部跟上正文");
});
