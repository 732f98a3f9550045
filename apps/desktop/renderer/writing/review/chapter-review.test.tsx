// @vitest-environment jsdom
import type { ResumeChapterChainInput } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PausedReview } from "../../agent-panel/records";
import { type Lookup, translate } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { ChapterReviewPanel } from "./chapter-review";
import { EscalateAdjudicationCard } from "./escalation";
import { SelfReviewSummary } from "./self-review-summary";

/**
 * Hoisted so that it runs before the imports are evaluated: the desktop bridge must be on the
 * window by the time the store is loaded.
 */
const decisions = vi.hoisted(() => {
  const decisions: Partial<ResumeChapterChainInput>[] = [];
  // The window's store takes it over when it is loaded. No run ever answers: the pause stays as it is.
  const resumeChapterChain = async ({ projectPath, sessionId, ...decision }: ResumeChapterChainInput) => {
    // The project path and session id are split off first, so the tests compare the bare decision.
    decisions.push(decision);
    // The decision is recorded before the failure, so a test can see what was sent and that the
    // card keeps working after a failed lap.
    throw new Error("the provider is down");
  };
  Object.assign(window, { brimelDesktop: { resumeChapterChain } });
  return decisions;
});

const sessionId = "s-1";
let root: Root;
beforeEach(() => {
  // Tells React that this environment supports act, which otherwise warns about it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Emptied in place, because the hoisted function goes on pushing into this same array.
  decisions.length = 0;
  useAppStore.setState({ currentProject: { path: "/长夜", name: "长夜", type: "novel" }, resolvedLocale: "zh-CN" });
  root = createRoot(document.body.appendChild(document.createElement("div")));
});
afterEach(() => act(() => root.unmount()));

/**
 * Puts a pause into the store and renders the panel for it. Fields not given take the defaults of
 * a plain draft pause.
 */
function pause(review: Partial<PausedReview>): PausedReview {
  const paused: PausedReview = { type: "chapter_review", stage: "draft", resumeOptions: [], ...review };
  act(() => {
    useAppStore.getState().setPausedReview(sessionId, paused);
    root.render(<ChapterReviewPanel sessionId={sessionId} />);
  });
  return paused;
}
/**
 * Looks at footers only, so buttons elsewhere in the panel do not disturb the comparison.
 */
const buttons = () => [...document.querySelectorAll("footer button")].map(({ textContent }) => textContent);
/**
 * The async act lets promises started by the click settle before the test goes on. A name that
 * matches no button does nothing here, so it is the expectation after it that has to notice.
 */
const press = (name: string) =>
  act(async () => {
    // Takes the first match in the document; where findings repeat the same buttons, that is the
    // first finding's.
    const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name);
    button?.click();
  });

// Each case lists its footer buttons in order. The suspended draft shows that a suspension
// overrides the stage: it cannot be continued, unlike a plain draft.
it.each([
  ["a draft", { stage: "draft" }, ["继续写", "改稿重跑", "放弃"]],
  ["a plan", { stage: "brief", briefContent: { goal: "靠岸" } }, ["继续写", "打回规划环", "放弃"]],
  ["a run of an older version", { stage: "verdict" }, ["继续写", "放弃"]],
  [
    "a chapter that was not begun",
    { stage: "draft", researchSuspension: { kind: "verify_exhausted", rounds: 2 } },
    ["改稿重跑", "放弃"],
  ],
  ["a revision without a report", { stage: "revision-guard" }, ["强行放行", "改指令", "取消", "放弃"]],
] as const)("can always be decided: %s", (_what, review, expected) => {
  pause(review);
  expect(buttons()).toEqual(expected);
});

it("shows a plan as its author would tell it", () => {
  // The element right after the header is the body of the panel.
  const shown = () => document.querySelector("header + *")?.textContent;
  // The expected text holds the card's title, the goal's label and the goal; the scene id and the
  // readiness must not leak into it.
  pause({ stage: "brief", briefContent: { goal: "靠岸", plotPoints: [{ sceneId: "s1" }], readiness: "ready" } });
  expect(shown()).toBe("本章任务卡目标靠岸");
  pause({ stage: "brief", briefContent: "船靠岸" });
  expect(shown()).toBe("船靠岸");
});

it("counts a draft's characters as the other views of it do", () => {
  // Four characters and five, punctuation included, make 9; the two line breaks are not counted.
  pause({ stage: "draft", draftContent: "灯灭了。\n\n船靠了岸。" });
  expect(document.body.textContent).toContain("9 字");
});

it("keeps a chapter whose revision the author does not want", async () => {
  pause({ stage: "revision-guard", draftContent: "灯灭了。", revisionGuard: { summary: "多了一句", findings: [] } });
  // The same button goes to the draft and back to the report. Neither press may send a decision.
  await press("改指令");
  expect(document.querySelector("[aria-readonly]")?.textContent).toBe("灯灭了。");
  await press("改指令");
  expect(document.body.textContent).toContain("多了一句");
  expect(decisions).toEqual([]);
  // Cancelling the revision is sent as a plain continue.
  await press("取消");
  expect(decisions).toEqual([{ action: "continue" }]);
});

it("has a finding revised as soon as one is to be, and takes the picked choice back on a second press", async () => {
  const finding = { severity: "warn", location: "第一段", explanation: "重复" } as const;
  const items = [
    { ...finding, quote: "灯" },
    { ...finding, quote: "船" },
  ];
  useAppStore.setState({ escalateFindingsBySession: { [sessionId]: { route: "", items, at: 0 } } });
  act(() => root.render(<EscalateAdjudicationCard sessionId={sessionId} />));
  // The second press on the same choice clears it, so both counts are back at 0 and the submit
  // button is disabled: its click records nothing.
  await press("修订");
  await press("修订");
  await press("按勾选提交（接受 0 条 · 修订 0 条）");
  expect(decisions).toEqual([]);
  // The lap started by the submission below fails, yet the card must still take another choice
  // afterwards.
  await press("接受为真相");
  await press("按勾选提交（接受 1 条 · 修订 0 条）");
  expect(decisions).toEqual([{ action: "accept", feedback: "#1 [灯] 接受为真相" }]);
  // Replaces the earlier acceptance of the same finding, so one is revised and none accepted.
  await press("修订");
  // The author has looked something up on another page.
  act(() => root.render(null));
  // A fresh mount finds the pick again, which proves that it lives in the store and not in the
  // component.
  act(() => root.render(<EscalateAdjudicationCard sessionId={sessionId} />));
  await press("按勾选提交（接受 0 条 · 修订 1 条）");
  expect(decisions.at(-1)).toEqual({ action: "redo", feedback: "#1 [灯] 修订" });
});

it("tells what the lint has left in the final text in the language of the window", () => {
  const lintReport = '去味终态：2 条命中（high 1 / medium 0 / low 1）。\n  · [high] 套话："不禁"';
  const review: PausedReview = { type: "chapter_review", stage: "final", resumeOptions: [], lintReport };
  // Bound to English although the store is set to Chinese, so the result depends on the lookup
  // passed in.
  const t: Lookup = (key, values) => translate("en-US", key, values);
  act(() => root.render(<SelfReviewSummary review={review} t={t} />));
  act(() => document.querySelector<HTMLElement>("[aria-expanded]")?.click());
  // The summary line is translated, while the line of the finding stays as the report has it.
  expect(document.querySelector("pre")?.textContent).toBe(
    'Prose check: 2 hits (high 1 / medium 0 / low 1)\n  · [high] 套话："不禁"',
  );
});
