// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useAppStore } from "../../store/use-app-store";
import type { AgentMessage, ChainRunState } from "../records";
import { AgentConfirmCard } from "./confirm-card";
import { AgentMessages } from "./message-list";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

let root: Root;

// The stubs must stand before the first render, because the list scrolls to its end as soon as it
// is mounted. The timers are faked first as well, so that a test can move a run's clock by hand.
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("matchMedia", () => Object.assign(new EventTarget(), { matches: true }));
  Element.prototype.scrollTo = vi.fn();
  vi.useFakeTimers();
  useAppStore.setState({ resolvedLocale: "zh-CN", agentSessionId: "s", agentViewReadonly: false });
  root = createRoot(document.body.appendChild(document.createElement("div")));
});
// Unmounting empties the container, though its div stays in the body. text() and buttons() read
// the whole body and would otherwise find what an earlier test had drawn.
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

/**
 * The content serves as the id, and ids become React keys, so two messages of one conversation
 * need different contents.
 */
const says = (role: AgentMessage["role"], content: string, more: Partial<AgentMessage> = {}): AgentMessage => ({
  id: content,
  role,
  content,
  createdAt: 1,
  settledHistory: true,
  ...more,
});
const show = (messages: AgentMessage[], loading = false) =>
  act(() => root.render(<AgentMessages messages={messages} loading={loading} error={null} />));
const text = () => document.body.textContent ?? "";
/**
 * A label for screen readers goes before the text, so a button is found by its label wherever it
 * has one.
 */
const buttons = () => [...document.querySelectorAll("button")].map((one) => one.ariaLabel ?? one.textContent);

it("shows the question of a closed batch, not the empty result behind it", () => {
  const batch = { batchId: "b" };
  const call = { toolCallId: "c", toolName: "present_result", output: "已呈现。" };
  // The last two messages share a batch id and become one batch group, whose last message has no
  // content of its own.
  show([
    says("user", "写前三场"),
    says("assistant", "第一场从谁的眼睛看？", batch),
    says("tool", "", { ...batch, toolResults: [call] }),
  ]);
  expect(text()).toContain("第一场从谁的眼睛看？");
});

it("shows nothing that the system says in the author's name, and offers no cut in a child agent's report", () => {
  const messages = [
    says("user", "查灯制"),
    says("assistant", "查到了。"),
    says("user", "Continue from where you left off. …"),
  ];
  show(messages);
  expect(text()).not.toContain("Continue");
  // No message here comes from a tool, so the cut is offered from the first group on. The
  // read-only view moves that start behind the last group.
  expect(buttons().join()).toContain("从此处截断");
  act(() => useAppStore.setState({ agentViewReadonly: true }));
  expect(buttons().join()).not.toContain("从此处截断");
});

it("tells of a run that is silent, and offers a message that nobody answered once more", () => {
  const messages = [says("user", "查灯制")];
  show(messages, true);
  // The two steps add up to 62 seconds: after 58 nothing may be said yet, after 62 it must be.
  act(() => vi.advanceTimersByTime(58_000));
  expect(text()).not.toContain("停滞");
  act(() => vi.advanceTimersByTime(4000));
  expect(text()).toContain("停滞");
  expect(buttons().join()).not.toContain("重试");
  // The same messages without a run at work: the author's message is still the last thing said, so
  // it counts as unanswered until the reply below is added.
  show(messages);
  expect(buttons().join()).toContain("重试");
  show([...messages, says("assistant", "查到了。")]);
  expect(buttons().join()).not.toContain("重试");
});

it("offers to write a stopped chapter again only until the author asks for something else", () => {
  // The run was last updated at 5. The first request dates from 1 and the later one from 9, so
  // they lie on either side of it.
  const stopped = { sessionId: "s", status: "aborted", completedNodes: [], updatedAt: 5 } as unknown as ChainRunState;
  act(() => useAppStore.setState({ chainRunBySession: { s: stopped } }));
  const messages = [says("user", "写第十章"), says("assistant", "没写完。")];
  show(messages);
  expect(buttons().join()).toContain("重试");
  show([...messages, says("user", "加一张卡", { createdAt: 9 }), says("assistant", "加好了。")]);
  expect(text()).toContain("写章链运行");
  expect(buttons().join()).not.toContain("重试");
  // The setup before each test does not touch the chain runs, so this one would stay in the store
  // for the tests that follow.
  act(() => useAppStore.setState({ chainRunBySession: {} }));
});

it("draws a line where the leader's summary ends, and keeps what stands above it", () => {
  // The summary ends at a note that is never shown. The line therefore has to stand below the last
  // visible message before it, the assistant's reply.
  const note = says("user", "现状", { kind: "session_state_note" });
  act(() => useAppStore.setState({ agentSummarizedThrough: note.id }));
  show([says("user", "查灯制"), says("assistant", "查到了。"), note, says("user", "接着查")]);
  expect(text()).toMatch(/查灯制.*查到了。.*摘要.*接着查/s);
});

it("puts a skill's question in words", () => {
  const confirm = { sessionId: "s", callId: "c", name: "ask_user", createdAt: 1 };
  const input = { question: "用哪一个？", choices: ["雨", "雪"] };
  useAppStore.setState({ pendingToolConfirmBySession: { s: { ...confirm, input } } });
  act(() => root.render(<AgentConfirmCard />));
  // The values are joined without their parameter names, and each choice gets a line with a dot.
  // The label of the accept button follows at once, since textContent puts nothing between
  // elements.
  expect(text()).toContain("确认: 技能的提问用哪一个？\n· 雨\n· 雪接受");
});
