/*
 * Drives the review actions of a real app store against a desktop stub and checks what a resumed
 * chapter run leaves behind: toasts, the review card, pending patches and findings. Calls to
 * resume a run are recorded in `sent` and stay open until a test answers them, so a test can
 * change the selection or the project in between. `kept` plays the disk for the author's
 * corrections. Store, records and toasts are set up anew before each test, because the toast store
 * is shared by the whole module.
 */
import type { BrimelDesktop, ResumeChapterChainInput, ResumedChapterRun } from "@tessary/shared-contracts";
import { beforeEach, expect, it, vi } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { rememberSessionProject } from "../../agent-panel/events/session-memory";
import type { ChainRunState, PausedReview } from "../../agent-panel/records";
import { type AppStore, createAppStore } from "../app-store";
import { flushPendingEditorContent } from "../file-tabs/editor-flush";
import { runProjectResets } from "../project-reset";
import { whenSavesAnswered } from "../saves-under-way";
import { useToastStore } from "../toasts";

type Answer = Partial<ResumedChapterRun> | Error;

let store: AppStore;
let sent: ResumeChapterChainInput[];
/**
 * One entry for each resumed run, in the order of the calls; `answer` takes the oldest first.
 */
let answers: ((answer: Answer) => void)[];
/** The author's texts as they are on disk; nothing in place of them refuses the next one. */
let kept: string[] | null;

beforeEach(() => {
  installLocalStorage();
  [sent, answers, kept] = [[], [], []];
  // Stands in for a run, which takes minutes of several models' work.
  const desktop = {
    keepReviewedDraft: async (_path: string, { text }: { text: string }) => {
      // The method is async, so this throw reaches the caller as a rejected promise, as a refused
      // write would.
      if (!kept) throw new Error("disk full");
      kept.push(text);
    },
    listAgentSessions: async () => ({ sessions: [] }),
    listWaitingChapters: async () => [],
    resumeChapterChain: (input: ResumeChapterChainInput) =>
      new Promise((resolve, reject) => {
        sent.push(input);
        answers.push((answer) => (answer instanceof Error ? reject(answer) : resolve(answer)));
      }),
  };
  store = createAppStore(desktop as unknown as BrimelDesktop);
  store.setState({ currentProject: { path: "/a", name: "长夜", type: "novel" }, agentSessionId: "s1" });
  store.setState({ resolvedLocale: "zh-CN" });
  rememberSessionProject("s1", "/a");
  // `state` and `paused` are constants declared further down. That works because this callback
  // runs only after the whole module has been evaluated.
  state().setPausedReview("s1", paused);
  useToastStore.setState({ toasts: [] });
});

const paused: PausedReview = { type: "chapter_review", stage: "draft", resumeOptions: ["continue"], chapterId: "c1" };
const finding = { severity: "block", quote: "他", location: "第一段", explanation: "视角" };
const candidate = { content: "雨下了一夜。" };
const accepted = { chapterId: "c1", runId: "run-1", candidate };

const state = () => store.getState();
const toasts = () => useToastStore.getState().toasts.map(({ level, message }) => `${level} ${message}`);
/**
 * The timeout lets the promise callbacks that follow the answer run before the test looks at the
 * store. Without it, the toasts and the card would be checked too early.
 */
const answer = async (answered: Answer) => {
  answers.shift()?.(answered);
  await new Promise((resolve) => setTimeout(resolve));
};

// Each row holds the test's name, the action, the run's answer, the toasts expected in that order,
// and whether the review card is still there afterwards.
it.each<[string, keyof typeof actions, Answer, string[], boolean]>([
  ["an abort says nothing", "abort", { status: "aborted" }, [], false],
  ["an abort that fails", "abort", new Error("pipe closed"), ["error 没能接着写下去：pipe closed"], false],
  [
    "a stopped redo keeps the card",
    "redo",
    { status: "error", errors: ["no key", "no model"] },
    ["warning 链段续跑被中断（no key; no model）——审阅卡已保留，可重新继续/改稿重跑（重跑起点为上次审阅时的快照）"],
    true,
  ],
  [
    "a text that was decided on elsewhere leaves no card",
    "continue",
    { status: "error", errors: ["no paused chain to resume (chainSnapshot absent)"] },
    ["error 没能接着写下去：这次写作已经结束了。写好的稿子如果还没有采纳，会在写作页等你审"],
    false,
  ],
  [
    "a busy project keeps the card",
    "redo",
    { status: "error", errors: ["chain_run_active|heldBy=chain-run:tessary:9"] },
    ["warning 本项目写章链正在运行，请等待完成后再试"],
    true,
  ],
  [
    "an accepted chapter waits among the patches",
    "accept",
    { status: "completed", chapter_accept: accepted, draftTitle: "雨夜" },
    ["info 终稿已接受：《雨夜》——章节候选待审阅后落盘（见审核卡）"],
    false,
  ],
  [
    "an accepted chapter lies in its file",
    "accept",
    { status: "completed", chapterPersisted: true, storySyncLanded: { note: "第一章", fields: ["scene_graph"] } },
    ["success 终稿已接受：《本章》已写入稿件", "success 正文反哺（第一章）：场景图已自动写入"],
    false,
  ],
  [
    "an acceptance without a chapter",
    "accept",
    { status: "completed" },
    ["warning 终稿接受已提交，但链未返回章节候选也未确认落盘——请到写作页产物区核对章节是否落盘"],
    false,
  ],
  [
    "a run that goes on to its end",
    "continue",
    {
      status: "completed",
      chapter_accept: accepted,
      draftWordCount: 3000,
      routeDecision: { decision: "", reason: "" },
    },
    ["info 写章完成：本章（3000 字）——等你在写作页审过，就写进稿件"],
    false,
  ],
])("%s", async (_, action, answered, told, isKept) => {
  // Not awaited, since the run is answered only on the next line and waiting here would hang the
  // test.
  void actions[action]();
  await answer(answered);
  expect(toasts()).toEqual(told);
  expect(state().pausedReviewBySession).toEqual(isKept ? { s1: paused } : {});
  expect(state().reviewResumingBySession).toEqual({});
  // An answer with `chapter_accept` leaves a patch waiting, whichever action led to it: both the
  // accept row and the continue row expect one. The other rows must leave none.
  const waits = !(answered instanceof Error) && answered.chapter_accept !== undefined;
  expect(state().pendingPatchBySession.s1?.patch.patches[0]?.data).toEqual(waits ? accepted : undefined);
});

const actions = {
  abort: () => state().reviewAbort(),
  continue: () => state().reviewContinue(),
  redo: () => state().reviewRedo("更冷"),
  accept: () => state().reviewAcceptFinal(""),
};

it("remembers whose text was accepted, for the end of the run", async () => {
  const run = { sessionId: "s1", status: "completed", draftTitle: "灯油" } as ChainRunState;
  store.setState({ chainRunBySession: { s1: run } });
  actions.accept();
  await answer({ status: "completed", chapterPersisted: true, draftTitle: "" });
  // The run record gains the chapter's id from the review and keeps the title that it had, which
  // the toast names as well.
  expect(state().chainRunBySession.s1).toMatchObject({ status: "completed", chapterId: "c1", draftTitle: "灯油" });
  expect(toasts()).toEqual(["success 终稿已接受：《灯油》已写入稿件"]);
});

it("sends a decision once, with what belongs to it", async () => {
  state().setReviewSelection("s1", { text: "雨", from: 0, to: 1 });
  void state().reviewAcceptFinal("", undefined, "好");
  state().setReviewSelection("s1", { text: "夜", from: 4, to: 5 });
  // The first decision is still unanswered here, so this one must not reach the main process:
  // `sent` holds a single entry, with the first call's feedback.
  void state().reviewAcceptFinal("第二次");
  expect(sent).toEqual([
    { projectPath: "/a", sessionId: "s1", chapterId: "c1", action: "accept", feedback: "好", editedDraft: "" },
  ]);
  // The selection made after the decision was sent belongs to the author's next step and stays.
  expect(state().reviewSelectionBySession).toEqual({ s1: { text: "夜", from: 4, to: 5 } });
});

it("brings the author's corrections to the disk before a decision and with every save, until the disk takes them", async () => {
  state().setPausedReview("s1", { ...paused, stage: "final", draftTitle: "靠岸", draftContent: "船靠了岸。" });
  // From here the disk refuses every text, until `kept` is a list again.
  kept = null;
  state().setReviewedText("s1", "船没有靠岸。");
  flushPendingEditorContent();
  // The text differs from the review's `draftContent`, so the flush tries to save it. The failed
  // save is listed under the draft's title.
  expect(await whenSavesAnswered()).toEqual(["靠岸"]);
  // The redo tries the save again and, as it fails, sends nothing: a run started now would work
  // without the corrections.
  await state().reviewRedo("更冷");
  expect([sent, toasts()]).toEqual([[], ["error 保存失败：靠岸"]]);
  useToastStore.setState({ toasts: [] });
  kept = [];
  void state().reviewRedo("更冷");
  // The redo goes out only after the save has been answered, so `sent` is not filled at once.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(kept).toEqual(["船没有靠岸。"]);
  flushPendingEditorContent();
  expect(await whenSavesAnswered()).toEqual([]);
  // The text equals the one already kept for this review, so the second flush sends nothing and
  // the count stays at one.
  expect(kept).toHaveLength(1);

  // A new pause brings a new draft. The author's text for the former one is dropped from the
  // window, and the toast names the file that holds it.
  await answer({ status: "paused", pausedStage: "final", draftContent: "船又靠了岸。", correctedDraft: "draft-v2.md" });
  expect(state().reviewedTextBySession).toEqual({});
  expect(toasts()).toEqual(["info 你改过的那一稿留在 draft-v2.md"]);
});

it("keeps what a run answers after its project was left, without a word to the author", async () => {
  // Older findings of the same session, which the answer has to replace.
  store.setState({ escalateFindingsBySession: { s1: { route: "", items: [], at: 1 } } });
  void state().reviewRedo("更冷");
  // The project changes while the run is still open, so its answer arrives when another one is on
  // screen.
  store.setState({ currentProject: { path: "/b", name: "晴日", type: "novel" } });
  runProjectResets();
  const draft = { status: "paused", pausedStage: "final", draftContent: "新稿" } as const;
  await answer({ ...draft, planEscalate: {}, escalateFindings: [finding], lintReport: "无" });
  // `chapterId` comes from the former review, as the answer names none. The findings are not part
  // of the card; they go to their own record, checked below.
  expect(state().pausedReviewBySession.s1).toEqual({
    type: "chapter_review",
    stage: "final",
    chapterId: "c1",
    draftContent: "新稿",
    lintReport: "无",
    resumeOptions: ["accept", "redo", "abort"],
  });
  const findings = { source: "plan-review", route: "escalate", chapterId: "c1", items: [finding] };
  expect(state().escalateFindingsBySession.s1).toMatchObject(findings);
  expect(toasts()).toEqual([]);
});

it("asks about research before it goes on", async () => {
  void state().reviewContinue();
  // An empty object is enough here: that a suspension is present takes "continue" out of the
  // options, leaving redo and abort.
  await answer({ status: "paused", researchSuspension: {} as never });
  expect(state().pausedReviewBySession.s1).toMatchObject({ stage: "draft", resumeOptions: ["redo", "abort"] });
});
