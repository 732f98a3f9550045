// @vitest-environment jsdom
import type { DeconJobStatus, DeconProductsInput, DeconStartInput } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { useAppStore } from "../../store/use-app-store";
import { DeconJobPanel } from "./job-panel";

/** The main process, as the page sees it. */
const main = vi.hoisted(() => {
  // Tests change these fields while the panel is mounted. The bridge below looks them up at call
  // time, so a new value holds from the next request on.
  const main = {
    jobs: { a: "running", b: "capped", c: "done", d: "paused" } as Record<string, DeconJobStatus>,
    spentTokens: 5,
    // Awaited before `deconGet` answers, so a promise left open here keeps a job on its way.
    read: async (_jobId: string): Promise<void> => undefined,
    start: async (_input: DeconStartInput): Promise<unknown> => undefined,
    findingsOf: async (_pass?: string): Promise<object[]> => [],
    freshReason: undefined as "stale" | undefined,
  };
  // The window's store takes it over when it is loaded.
  const brimelDesktop = {
    // Reads `main` only after the wait, so status and cost are those of the moment of the answer,
    // not of the request.
    async deconGet({ jobId }: { jobId: string }) {
      await main.read(jobId);
      const job = {
        jobId,
        status: main.jobs[jobId],
        tier: "deep",
        cost: { totalTokens: main.spentTokens },
        materialRef: "",
        error: null,
        dimensions: ["fubi", "huoke"],
        ...(jobId === "d" && { waitsFor: "craft" }),
      };
      // Every job has an undecided review, but only `d` also names it in `waitsFor`. The panel
      // asks the question for `d` alone.
      const reviews = [{ checkpoint: jobId === "d" ? "craft" : "dictionary", status: "pending" }];
      const found = { canon: [], entities: [], dictionary: null };
      return { freshReason: main.freshReason, job, reviews, passStates: [], chapterLabels: {}, ...found };
    },
    // Wrapped rather than handed over as `main.start`, which would fix the function that stood
    // there at the start and miss the one a test puts in later.
    deconStart: (input: DeconStartInput) => main.start(input),
    deconList: async () => [],
    // Only passes that begin with "p4:" ask `findingsOf`. The others get one product without
    // findings.
    async deconProducts({ pass }: DeconProductsInput) {
      const findings = pass?.startsWith("p4:") ? await main.findingsOf(pass) : [];
      return { products: [{ pass, unit: "ch:0", payload: { findings, synthesis: "" } }] };
    },
    // Without a `kind` only the list is of use. With one, the text names job and kind, such as "c
    // book_reading", so that a test can tell which report is open.
    deconReports: async ({ jobId, kind }: { jobId: string; kind?: string }) => ({
      list: [{ kind: "book_reading", unit: "all" }],
      report: kind ? { contentMd: `${jobId} ${kind}`, anchors: [] } : null,
    }),
    craftCardList: async () => [],
  };
  // Hoisted code runs before the imports, so the bridge is on the window by the time the store
  // module is evaluated.
  Object.assign(window, { brimelDesktop });
  return main;
});

const EVIDENCE = { quote: "灯灭了。", paraRange: { start: 3, end: 4 } };

let root: Root;
const select = (jobId: string) => act(async () => useAppStore.getState().selectDeconJob(jobId));
/**
 * Labels in page order, so `toEqual` checks the order of the buttons as well as which are there.
 */
const actions = () => [...document.querySelectorAll("header button")].map((button) => button.textContent);
/**
 * Takes the first button whose whole text matches. If there is none, nothing is clicked, and only
 * a later expectation shows it. The async `act` lets the promises that the click started settle
 * and render.
 */
const press = (name: string) =>
  act(async () => {
    const all = [...document.querySelectorAll<HTMLElement>("button")];
    all.find(({ textContent }) => textContent === name)?.click();
  });

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // jsdom has no `scrollIntoView`, so a call from the page would throw.
  Element.prototype.scrollIntoView = vi.fn();
  // The tests find buttons and texts by their Chinese wording, so the locale must not depend on
  // the machine.
  useAppStore.setState({ resolvedLocale: "zh-CN", activePage: "decon" });
  root = createRoot(document.body.appendChild(document.createElement("div")));
  act(() => root.render(<DeconJobPanel materialNames={{}} />));
});
afterEach(() => {
  // What else a test changes in `main`, such as `spentTokens`, carries over to the next one.
  main.read = async () => undefined;
  main.freshReason = undefined;
  act(() => root.unmount());
  // The store outlives the panel. With a job still selected, the next test would mount with it.
  useAppStore.getState().selectDeconJob(null);
});

it("offers nothing but the deletion of a job that has not come yet", async () => {
  await select("a");
  expect(actions()).toEqual(["暂停", "取消拆解", "删除"]);
  const reading = answeredLater<[string], void>();
  // From here on the detail of a job stays out until the test answers it.
  main.read = reading.request;
  await select("b");
  // The store may still hold the detail of `a`. Its pause button must not show under the id of
  // `b`.
  expect(actions()).toEqual(["删除"]);
  expect(document.body.textContent).toContain("加载中…");
  await act(async () => reading.asked[0]?.answer());
  expect(actions()).toEqual(["继续", "调预算续跑", "删除"]);
});

it("keeps the form of a budget that was not sent", async () => {
  const starts = answeredLater<[DeconStartInput], unknown>();
  main.start = starts.request;
  await select("b");
  await press("调预算续跑");
  const field = document.querySelector("form input") as HTMLInputElement;
  const type = (text: string) =>
    act(() => {
      // React keeps its own record of the value on the element. Setting `field.value` would update
      // that record too, and the event would then pass as no change.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, text);
      field.dispatchEvent(new Event("input", { bubbles: true }));
    });
  for (const text of ["", "0", "-3", "30万"]) {
    type(text);
    await press("应用并续跑");
  }
  expect(starts.asked).toEqual([]);

  type("250,000");
  // This start stays unanswered, so the budget sent right after it must be held back and its form
  // kept.
  await press("继续");
  await press("应用并续跑");
  expect(document.querySelector("form")).not.toBeNull();
  await act(async () => starts.asked[0]?.fail("offline"));
  await press("应用并续跑");
  // Two requests in all: the press while the first was out sent nothing, and "250,000" went out as
  // a number.
  expect(starts.asked.map(({ args }) => args)).toEqual([
    [{ jobId: "b" }],
    [{ jobId: "b", budget: { totalTokens: 250_000 } }],
  ]);
  expect(document.querySelector("form")).toBeNull();
});

it("opens the first report of a finished job once", async () => {
  await select("c");
  expect(document.body.textContent).toContain("c book_reading");
  await press("读法");
  expect(document.body.textContent).not.toContain("c book_reading");
  // Loading the list again must not reopen a report that the reader has closed.
  await act(async () => useAppStore.getState().loadDeconReportMetas("c", true));
  expect(document.body.textContent).toContain("选一条读法，查看全文");
  await press("打开读法");
  expect(document.body.textContent).toContain("c book_reading");
});

it("follows a running job that says nothing while a question is out", async () => {
  // Before the selection, so that the interval for reading again and the clock are both under
  // control.
  vi.useFakeTimers();
  await select("a");
  const event = { jobId: "a", status: "running", pass: "p2", unit: "character", note: "第 3/12 问" } as const;
  async function seconds(count: number) {
    // One second at a time: each tick renders, and only the effect after that render sets the
    // timer for the next.
    for (let at = 0; at < count; at++) await act(() => vi.advanceTimersByTimeAsync(1000));
  }
  act(() => useAppStore.getState().handleDeconProgress({ ...event, elapsedMs: 60_000 }));
  await seconds(1);
  expect(document.body.textContent).toContain("正典装配·角色·已耗时 1m01s第 3/12 问");
  // Changed only after the event, whose new pass makes the panel read the job at once. The next
  // reading is due at 15 seconds: after 1 + 9 the old figure stands, after 5 more the new one.
  main.spentTokens = 90;
  await seconds(9);
  expect(document.body.textContent).toContain("已耗 5 tokens");
  await seconds(5);
  expect(document.body.textContent).toContain("已耗 90 tokens");
  expect(document.body.textContent).toContain("已耗时 1m15s");
  vi.useRealTimers();
});

it("shows the findings of a job that has any, and of a changed text says only that it has", async () => {
  main.findingsOf = async () => [{ insight: "灯先灭", elaboration: "后来才说。", evidence: [EVIDENCE] }];
  main.freshReason = "stale";
  await select("c");
  expect(actions()).toEqual(["确认重跑", "删除"]);
  expect(document.body.textContent).toContain("正文在拆解后改过");
  expect(document.body.textContent).toContain("c book_reading");
  const tab = [...document.querySelectorAll<HTMLElement>('[role="tab"]')].at(-1);
  await act(async () => tab?.focus());
  expect([tab?.textContent, document.body.textContent]).toEqual(["手艺发现", expect.stringContaining("1 条发现")]);
  // The chosen tab lives in the store, which `afterEach` does not put back.
  await act(async () => useAppStore.getState().setDeconOutputTab("reading"));
});

it("never says that nothing was found before all findings have come", async () => {
  const finding = { insight: "灯先灭", elaboration: "后来才说为什么。", evidence: [EVIDENCE] };
  main.findingsOf = async (pass) => {
    // One dimension fails while the other answers, so a finding and an error have to show side by
    // side.
    if (pass === "p4:huoke") throw new Error("offline");
    return [finding];
  };
  await select("d");
  expect(document.body.textContent).toContain("伏笔形态学（1 条发现）");
  expect(document.body.textContent).toContain("加载失败：offline");
  main.findingsOf = async () => [];
  // Drops the products already loaded, so that the finding from before cannot stand in for the
  // new, empty answers.
  act(() => useAppStore.setState({ deconProducts: {} }));
  await press("重试");
  expect(document.body.textContent).toContain("该维暂无发现");
});

it("does not take what a running job said for the state of a job that has ended", async () => {
  // The event says "running" but the job reads "done". Since the two differ, the event counts as a
  // left-over.
  const said = { jobId: "c", status: "running", pass: "p1b", unit: "3", note: "重试 1/1", heardAt: 0 } as const;
  useAppStore.setState({ deconProgress: { c: said } });
  await select("c");
  expect(document.body.textContent).toContain("拆解完成");
  expect(document.body.textContent).not.toContain("重试 1/1");
});
