// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useAppStore } from "../../store/use-app-store";
import type { AgentMessage } from "../records";
import { AgentMessageItem } from "./message-item";
import { nextRevealed } from "./use-smooth-reveal";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

let root: Root;

beforeEach(() => {
  // React warns about `act` unless this global tells it that the environment supports it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // jsdom has no `matchMedia`. This one answers false to every query and, as an EventTarget,
  // accepts change listeners.
  vi.stubGlobal("matchMedia", () => Object.assign(new EventTarget(), { matches: false }));
  // Set before anything is rendered, so that `Date.now` and the timers that components start
  // follow the test's clock.
  vi.useFakeTimers();
  root = createRoot(document.body.appendChild(document.createElement("div")));
});
afterEach(() => {
  // Unmounts while the fake clock still runs, so that effects clear their timers on the clock that
  // made them.
  act(() => root.unmount());
  vi.useRealTimers();
});

const reply = (more: Partial<AgentMessage>): AgentMessage => ({
  id: "m",
  role: "assistant",
  content: "",
  createdAt: 1,
  ...more,
});
/**
 * Renders into the same root each time, so a second call updates the mounted item and what its
 * hooks remember is kept.
 */
const show = (message: AgentMessage) => act(() => root.render(<AgentMessageItem message={message} isLatest />));
/** Frame by frame, as a screen draws. */
function wait(ms: number) {
  // Each step has its own `act`, so one frame's state is rendered before the next begins. Steps
  // are whole: `wait(300)` takes 19 of them, 304 ms.
  for (let waited = 0; waited < ms; waited += 16) act(() => vi.advanceTimersByTime(16));
}
/**
 * The last div directly in the article: the text of a plain reply, or the row of open calls where
 * there is one.
 */
const text = () => document.querySelector("article > div:last-of-type")?.textContent?.trim() ?? "";
/**
 * Only the skip button is a direct child of the article; the truncate button sits inside the
 * header's div.
 */
const skip = () => document.querySelector("article > button");

it("lets a reply flow while it grows, shows it whole on request, and never types it afterwards", () => {
  const content = "雨停了。".repeat(100);
  // Shown once as streaming, the item remembers it, and so the settled reply at the end is not
  // typed.
  show(reply({ streaming: true }));
  show(reply({ streaming: true, content }));
  wait(300);
  expect(content.startsWith(text())).toBe(true);
  expect(text().length).toBeGreaterThan(40);
  expect(text().length).toBeLessThan(300);
  act(() => useAppStore.getState().requestStreamReveal());
  expect(text()).toBe(content);
  show(reply({ content: `${content}**完**` }));
  expect(text()).toBe(`${content}完`);
  expect(skip()).toBeNull();
});

it("types a reply that comes whole, for half a second at most", () => {
  const content = "雨停了。".repeat(100);
  show(reply({ content }));
  wait(200);
  expect(text().length).toBeGreaterThan(2);
  expect(text().length).toBeLessThan(20);
  expect(skip()).not.toBeNull();
  // 208 ms have passed and 400 more follow, which goes beyond the 500 ms that typing may last.
  wait(400);
  expect(text()).toBe(content);
  expect(skip()).toBeNull();
});

it("never puts what the application tells the agent into the author's mouth", () => {
  const content = "[链完成事件 · 系统回注] 本条是系统事件，不是作者发言。\n\n完成事实：";
  show({ id: "e", role: "user", kind: "chain_completed_event", content, createdAt: 1 });
  const article = document.querySelector("article");
  // The pattern is tied to the end, so it also proves that the content is not drawn while the fold
  // is closed.
  expect(article?.textContent).toMatch(/Chapter run completed$/);
  act(() => article?.querySelector("button")?.click());
  expect(article?.textContent).toContain(content);
});

it("catches up fast and ends gently", () => {
  const framesFor = (backlog: number) => {
    let frames = 0;
    for (let revealed = 0; revealed < backlog; frames += 1) revealed = nextRevealed(revealed, backlog, 1000 / 60);
    return frames;
  };
  expect(framesFor(10)).toBe(10);
  // With 0 digits the tolerance is half a second: anything between 2.9 and 3.9 seconds passes.
  expect(framesFor(900) / 60).toBeCloseTo(3.4, 0);
});

it("asks nobody for a picture that a conversation names", () => {
  const picture = (dataUrl: string) => {
    const references = [{ type: "image", id: "i", label: "图", path: "a.png", b64hash: "", dataUrl }] as const;
    show({ id: dataUrl, role: "user", content: "看", createdAt: 1, references: [...references] });
    return document.querySelector("img")?.src;
  };
  expect(picture("data:image/png;base64,AA==")).toBe("data:image/png;base64,AA==");
  expect(picture("https://books.example/seen.png")).toBeUndefined();
});

it("tells in words what a child agent advises in JSON", () => {
  const options = ["只改码头那段", "留下正文"].map((label) => ({ label, reason: "照原计划走。" }));
  const advice = {
    analysis: "提前认出来了。",
    recommendation: "revise",
    recommendationReason: "下一章会落空。",
    options,
  };
  const content = `[subagent:adjudicator]${JSON.stringify(advice)}`;
  // The tag takes 22 of the 60 units. The 38 after it hold the whole analysis but break off inside
  // the next key, so the JSON can't be parsed yet.
  show(reply({ streaming: true, content: content.slice(0, 60) }));
  expect(document.body.textContent).not.toContain("analysis");
  show(reply({ content }));
  for (const words of ["提前认出来了。", "下一章会落空。", "留下正文"])
    expect(document.body.textContent).toContain(words);
  expect(document.body.textContent).not.toContain("analysis");
});

it("says of a call that the end of the program has cut off that it was interrupted", () => {
  const toolCalls = [{ id: "c", name: "write_chapter", arguments: "{}" }];
  // No resolved ids are passed, so the call is pending in both renders and only `settledHistory`
  // differs.
  show(reply({ toolCalls }));
  expect(text()).not.toContain("Interrupted");
  show(reply({ toolCalls, settledHistory: true }));
  expect(text()).toContain("Interrupted");
});
