/*
 * Drives the event handler with hand-made events against a real store under a fake clock, and
 * checks what the shown message list becomes. `tell` sends an event as the leader's conversation
 * unless told otherwise, `piece`, `answer` and `child` build the events, and `flush` lets the
 * buffered pieces reach the list. The store, the leader's id, the change counter and the stored
 * messages are renewed before each test. The stream buffers live at module level and outlast a
 * store, so each test also ends its run afterwards.
 */
import type { AgentStreamEvent, BrimelDesktop, ChildInnerEvent, StreamedPiece } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { type AppStore, createAppStore } from "../../store/app-store";
import type { AgentMessage } from "../records";
import { handleAgentStreamEvent } from "./apply-event";
import { childTagPrefix, parseChildTag } from "./child-tag";

let store: AppStore;
/** Another in each test: the events of deleted and ended conversations are remembered. */
let leader: string;
/** How often the page was drawn anew. */
let changes: number;
/**
 * The fake desktop reads this variable when it is asked, so a test may assign it after the store
 * has been made.
 */
let stored: Partial<AgentMessage>[];

beforeEach(() => {
  vi.useFakeTimers();
  installLocalStorage();
  leader = crypto.randomUUID();
  stored = [];
  const desktop = { getAgentSession: async () => ({ id: leader, messages: stored }) };
  store = createAppStore(desktop as unknown as BrimelDesktop);
  store.setState({ currentProject: { path: "/长夜", name: "长夜", type: "novel" }, agentSessionId: leader });
  changes = 0;
  // Compares the lists by identity: a flush that hands back the same array does not count, even
  // though its timer ran.
  store.subscribe(({ agentMessages }, before) => {
    if (agentMessages !== before.agentMessages) changes += 1;
  });
});
// Ends the run while the fake clock is still in place, since the buffers and their timer are
// shared by the tests.
afterEach(() => {
  tell({ type: "done", data: { status: "completed" } });
  vi.useRealTimers();
});

type Payload = { type: string; data: unknown };

const tell = (event: Payload, sessionId = leader, more: Partial<AgentStreamEvent> = {}) =>
  handleAgentStreamEvent(store, { ...event, sessionId, ...more } as AgentStreamEvent);
const piece = (messageId: string, delta: string, more: Partial<StreamedPiece> = {}): Payload => ({
  type: "delta",
  data: { messageId, channel: "text", delta, ...more },
});
const answer = (id: string, content: string): Payload => ({ type: "assistant", data: { id, content } });
/**
 * The outer event goes out under the leader's id, while `data.sessionId` names the child. The
 * buffer keys the stream by both the tag and that child id, so leader and child can write side by
 * side.
 */
const child = (event: Payload, role = "researcher-agent", sessionId = "child-1"): Payload => ({
  type: "child",
  data: { source: "subagent", role, depth: 1, sessionId, event: event as ChildInnerEvent },
});
const shown = () => store.getState().agentMessages;
const texts = () => shown().map(({ content }) => content);
const flush = () => vi.advanceTimersByTime(250);

describe("an answer that is being written", () => {
  it("shows at once, grows by one change for all pieces, and keeps its place and time when it is finished", () => {
    // The first piece puts an empty placeholder into the list at once; its text waits in the
    // buffer, hence the content "" here.
    tell(piece("m1", "灯"));
    expect(shown()).toMatchObject([{ id: "m1", content: "", streaming: true }]);
    tell(piece("m1", "亮了"));
    tell(piece("m1", "想一想", { channel: "reasoning" }));
    tell(child(piece("c1", "查到了")));
    // The two placeholders have already been counted, so the counter starts again to measure the
    // flush alone.
    changes = 0;
    flush();
    expect(changes).toBe(1);
    expect(shown()).toMatchObject([
      { content: "灯亮了", reasoning: "想一想" },
      { content: "[subagent:researcher-agent] 查到了" },
    ]);
    // Nothing has arrived since, so each stream finds its content unchanged and the list keeps its
    // identity.
    flush();
    expect(changes).toBe(1);

    const { createdAt } = shown()[0] as AgentMessage;
    // Moves the clock on, so that a `createdAt` taken at settling would differ from the
    // placeholder's and fail the check.
    vi.advanceTimersByTime(1000);
    tell(answer("m1", "灯亮了。"));
    expect(shown()[0]).toMatchObject({ content: "灯亮了。", streaming: false, createdAt });
    // Settling removes the leader's stream alone; the child has its own key and goes on.
    expect(shown()[1]).toMatchObject({ streaming: true });
  });

  it("names the tool that it prepares, tells after a minute that nothing comes, and takes that back", () => {
    tell(piece("m1", "", { channel: "tool", toolName: "write_file" }));
    expect(shown()[0]).toMatchObject({ streamingToolName: "write_file" });
    // The limit is 60,000 ms after the last piece. At 59,900 no flush can find the stream stalled;
    // 400 ms later, at 60,300, one has run past the limit.
    vi.advanceTimersByTime(59_900);
    expect(shown()[0]).not.toHaveProperty("stalled");
    vi.advanceTimersByTime(400);
    expect(shown()[0]).toMatchObject({ stalled: true });
    tell(piece("m1", "好"));
    flush();
    expect(shown()[0]).not.toHaveProperty("stalled");
  });

  it("gives way to the speaker's next one, and goes with the end of the run", () => {
    tell(piece("m1", "半句"));
    tell(piece("m2", "整句"));
    // A started child gets a placeholder under a made-up message id. Its first real piece has the
    // same speaker but another id, so `c1` replaces it.
    tell(child({ type: "started", data: {} }));
    expect(shown().map(({ id }) => id)).toEqual(["m2", "child-start:child-1"]);
    tell(child(piece("c1", "查")));
    expect(shown().map(({ id }) => id)).toEqual(["m2", "c1"]);
    tell({ type: "error", data: { message: "no route" } });
    // Flushes after the error to show that no stream is left that could bring its message back.
    flush();
    expect(shown()).toEqual([]);
    expect(store.getState()).toMatchObject({ agentError: "no route", runOutcomeBySession: { [leader]: "error" } });
  });

  it("stays below the calls that the command-line agent makes in the middle of it", () => {
    const calls = [{ id: "1", name: "list_files", arguments: "{}" }];
    tell(piece("m1", "先看看。"));
    tell(piece("m1", "", { channel: "tool", toolName: "list_files" }));
    // The call has no content and another id than `m1`, which already has text. So the stream is
    // kept, its placeholder is taken out, and the next flush appends it again below the call and
    // its result.
    tell({ type: "assistant", data: { id: "call-1", content: "", toolCalls: calls } });
    tell({ type: "tool", data: { id: "result-1", results: [] } });
    flush();
    tell(piece("m1", "看过了。"));
    flush();
    expect(shown()).toMatchObject([{ id: "call-1" }, { id: "result-1" }, { id: "m1", content: "先看看。看过了。" }]);
    // Settling the call clears the stream's tool name, so the revived message comes back without
    // it.
    expect(shown()[2]).not.toHaveProperty("streamingToolName");
    tell(answer("m1", "先看看。看过了。"));
    expect(shown()).toHaveLength(3);
  });

  it("has no hole when the author looks elsewhere meanwhile", () => {
    tell(piece("m1", "雨下了"));
    store.setState({ agentSessionId: "other", agentMessages: [] });
    // These pieces go into the buffer although the list in view is another's. Back in the
    // conversation, the flush finds neither message in the emptied list and appends both, the
    // leader's first because its stream was begun first.
    tell(piece("m1", "一整夜，"));
    tell(child(piece("c1", "资料")));
    flush();
    expect(shown()).toEqual([]);
    store.setState({ agentSessionId: leader, agentMessages: [] });
    tell(piece("m1", "才停。"));
    flush();
    expect(texts()).toEqual(["雨下了一整夜，才停。", "[subagent:researcher-agent] 资料"]);
  });

  it("stays away from a conversation of the same name in another project", () => {
    tell(piece("m1", "别处"), leader, { projectPath: "/晴日" });
    flush();
    expect(shown()).toEqual([]);
    // The run is still recorded under its own project path, though its text stays out of the list.
    expect(store.getState().agentRunStates[leader]).toMatchObject({ phase: "running", projectPath: "/晴日" });
  });
});

describe("the stored conversation after a run", () => {
  const line = (id: string, more: Partial<AgentMessage>) => ({ id, role: "assistant", createdAt: 1, ...more }) as const;

  it("comes in without drawing anew what it leaves as it was", async () => {
    const earlier = line("a0", { content: "从前", settledHistory: true }) as AgentMessage;
    const own = line("own", { role: "user", content: "写吧", references: [{ type: "chapter", id: "1", label: "一" }] });
    store.setState({ agentMessages: [earlier, own as AgentMessage] });
    tell(answer("a1", "写好了"));
    stored = [
      line("a0", { content: "从前" }),
      line("u1", { role: "user", content: "[引用章节: 一] (chapterId: 1)\n---\n写吧" }),
      line("n1", { role: "user", kind: "session_state_note", content: "…" }),
      line("a1", { content: "写好了", generatedBy: { keyId: "k", modelId: "m" } }),
    ];
    tell({ type: "done", data: { status: "completed" } });
    await vi.advanceTimersByTimeAsync(0);
    // `toBe` asks for the very same object: the stored `a0` lacks `settledHistory`, and still the
    // shown one must not be replaced.
    expect(shown()[0]).toBe(earlier);
    expect(shown().slice(1)).toMatchObject([
      { id: "u1", content: "写吧", references: [{ id: "1" }] },
      { id: "n1" },
      { id: "a1", generatedBy: { modelId: "m" } },
    ]);
  });

  it("is ignored when the author has spoken again", async () => {
    stored = [line("a1", { content: "一" }), line("a2", { content: "二" }), line("a3", { content: "三" })];
    tell({ type: "done", data: { status: "completed" } });
    // The new message lands after the run's end but before the awaited read of the stored messages
    // resolves, so that read comes too late to apply.
    store.setState({ agentMessages: [line("next", { role: "user", content: "还有" }) as AgentMessage] });
    await vi.advanceTimersByTimeAsync(0);
    expect(texts()).toEqual(["还有"]);
  });
});

it("reads back the tag that it writes, and no other text", () => {
  const scopes = [
    { source: "skill", role: "outline", depth: 2 },
    { source: "subagent", role: "route-agent", depth: 1 },
  ] as const;
  // Two spaces stand before the rest, so the parser must strip more than one. The depths 2 and 1
  // must both survive, although depth 1 is not written in the tag.
  for (const scope of scopes) expect(parseChildTag(`${childTagPrefix(scope)}  好`)).toEqual({ ...scope, rest: "好" });
  expect(childTagPrefix(scopes[1])).toBe("[subagent:route-agent]");
  // In turn: no tag, a tag that does not stand at the very start, a third part that is no depth,
  // and an unknown source.
  for (const other of ["", " [skill:a] x", "[skill:a:b] x", "[agent:a] x"])
    expect(parseChildTag(other)).toBeUndefined();
});
