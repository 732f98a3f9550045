/*
 * Runs the store's conversation actions against an application in memory, a scripted model server
 * and a temporary home folder. Most tests open a project, let `say` complete a turn, and compare
 * the store with what the desktop API reads back. Where the order or the failure of an answer
 * matters, a test puts its own function into `changed`, which the store's desktop API consults
 * first. Home, server and window are built anew for each test; the toasts and the session memory
 * live in modules outside the window.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentMessageAnswer, BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../tests/support/model-server";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { handleAgentStreamEvent } from "../../agent-panel/events/apply-event";
import { getSessionProject, isSessionDeleted } from "../../agent-panel/events/session-memory";
import type { ProjectRecord } from "../project/project-record";
import { installProjectSubscription } from "../project/project-subscription";
import { useToastStore } from "../toasts";

let home: string;
let server: ModelServer;
let window: StoreInMemory;
/** Members that a test lays over the desktop API. */
let changed: Partial<{ -readonly [Member in keyof BrimelDesktop]: BrimelDesktop[Member] }>;

beforeEach(async () => {
  // A temporary folder can lie behind a symbolic link, as on macOS. The resolved path gives one
  // spelling to all paths that are compared later.
  home = realpathSync(mkdtempSync(join(tmpdir(), "conversation-")));
  server = await startModelServer();
  changed = {};
  window = await startStoreInMemory(home, (desktop) => ({
    // `changed` is looked up at each call, so a test can replace a member, or restore it with an
    // empty object, long after the store was built.
    getAgentSession: (...args) => (changed.getAgentSession ?? desktop.getAgentSession)(...args),
    listAgentSessions: (...args) => (changed.listAgentSessions ?? desktop.listAgentSessions)(...args),
    streamAgentMessage: (...args) => (changed.streamAgentMessage ?? desktop.streamAgentMessage)(...args),
    deleteAgentSession: (...args) => (changed.deleteAgentSession ?? desktop.deleteAgentSession)(...args),
  }));
  installProjectSubscription(window.store);
  // The expected toasts are Chinese texts, so the language is fixed.
  window.store.setState({ resolvedLocale: "zh-CN" });
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // `as const` made the model list readonly; the spread hands over a mutable copy.
  await window.desktop.saveModelConfig({ keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  // The toast store is shared by the tests of this module and would still hold the toasts of the
  // one before.
  useToastStore.setState({ toasts: [] });
});
afterEach(async () => {
  // The project is closed while application and server still run; the folder goes last, when
  // nothing should be using it any more.
  await state().closeProject();
  window.application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

/**
 * Read afresh at each use, because a state object taken earlier does not show later changes.
 */
const state = () => window.store.getState();
const messages = () => useToastStore.getState().toasts.map(({ message }) => message);
/**
 * Entries with a `kind` are left out, so that just the plain messages of author and leader are
 * compared.
 */
const texts = () => state().agentMessages.flatMap(({ kind, content }) => (kind ? [] : content));
const phaseOf = (sessionId: string) => state().agentRunStates[sessionId]?.phase;
/**
 * Asks the main process rather than the store, and gives an empty list when the session is not
 * found.
 */
const readBack = async (sessionId: string) =>
  (await window.desktop.getAgentSession(sessionId, state().currentProject?.path ?? ""))?.messages ?? [];

/**
 * The path follows from the name, so opening the same name again returns to the same folder and
 * its conversations.
 */
async function openProject(name: string): Promise<ProjectRecord> {
  const project: ProjectRecord = { path: join(home, "Documents", "Tessary", name), name, type: "novel" };
  mkdirSync(project.path, { recursive: true });
  await state().openProject(project);
  return project;
}

/** Sends a message and waits for the end of the leader's turn. */
async function say(content: string, reply: string): Promise<string> {
  // The reply has to be ready before the message goes out. The send resolves before the turn is
  // over, which is why the phase is polled afterwards.
  server.script(reply);
  expect(await state().sendAgentMessage(content)).toBe(true);
  const sessionId = state().agentSessionId ?? "";
  await expect.poll(() => phaseOf(sessionId)).toBe("idle");
  return sessionId;
}

it("begins a conversation with its first message, and finds it again when the project opens again", async () => {
  const project = await openProject("长夜");
  // These modes are set before any session exists; the session that the first message creates has
  // to carry them.
  state().setAgentMode("auto");
  state().setAgentParticipationGear("balanced", { balancedAskCategories: ["direction_turn"] });
  state().newAgentSession();
  state().addAttachment({ type: "chapter", id: "c1", label: "第一章" });
  const sessionId = await say("写一章。", "好的。");

  // Sending empties the composer: the attachment moves from the pending ones into the references
  // of the message.
  expect(state()).toMatchObject({ draftSession: false, activeSessionRunning: false, pendingAttachments: [] });
  expect(state().agentMessages[0]).toMatchObject({ content: "写一章。", references: [{ id: "c1" }] });
  expect(await window.desktop.getAgentSession(sessionId, project.path)).toMatchObject({
    permissionMode: "auto",
    participationGear: "balanced",
    balancedAskCategories: ["direction_turn"],
  });

  await openProject("晴日");
  expect(state()).toMatchObject({ agentSessionId: null, agentMessages: [], agentSessions: [], agentMode: "auto" });
  // The window now stands on "readonly", so the "auto" expected after reopening can come only from
  // the stored session.
  state().setAgentMode("readonly");
  await state().openProject(project);
  await expect.poll(() => state().agentSessionId).toBe(sessionId);
  expect(state()).toMatchObject({ agentMode: "auto", agentBalancedAskCategories: ["direction_turn"] });
  // The author's stored message need only contain what was typed, whereas the reply must match
  // exactly.
  expect(texts()).toEqual([expect.stringContaining("写一章。"), "好的。"]);
  expect(state().agentMessages.every(({ settledHistory }) => settledHistory)).toBe(true);
});

it("puts on the disk what the author sees before the leader reads it", async () => {
  const file = join((await openProject("长夜")).path, "a.md");
  state().openFile(file, "a.md", "");
  state().updateFileContent(file, "刚写的。");
  let found = "";
  // The fake reads the file at the moment the request arrives, so the expected text proves that
  // saving came first.
  changed.streamAgentMessage = async () => {
    found = readFileSync(file, "utf8");
    return { status: "completed" };
  };
  await state().sendAgentMessage("看看这一段。");
  await expect.poll(() => found).toBe("刚写的。");
});

it("gives the leader a copy of what was typed into files that the author saves by hand", async () => {
  const { path } = await openProject("长夜");
  const file = join(path, "a.md");
  writeFileSync(file, "存过的。");
  // With automatic saving off, the file must keep its old text, and the new one has to reach the
  // main process another way.
  state().setPreferences({ autoSaveEnabled: false });
  state().openFile(file, "a.md", "存过的。");
  state().updateFileContent(file, "刚写的。");
  let found: unknown;
  changed.streamAgentMessage = async () => {
    // Both are read while the request is being answered: the file still says what was saved, and
    // the list holds the typed text under a path relative to the project.
    found = [readFileSync(file, "utf8"), await window.desktop.listUnsavedTexts(path)];
    return { status: "completed" };
  };
  await state().sendAgentMessage("看看这一段。");
  await expect.poll(() => found).toEqual(["存过的。", [{ path: "/a.md", text: "刚写的。", isFileUntouched: true }]]);
});

it("resumes nothing when the author speaks first", async () => {
  const project = await openProject("长夜");
  const earlier = await say("写一章。", "好的。");
  await openProject("晴日");

  // Holds the list back after it was fetched, until the test calls the stored function. This
  // leaves room for the author to act between opening and resuming.
  const lists: (() => void)[] = [];
  changed.listAgentSessions = async (path) => {
    const list = await window.application.ask("agent:list-sessions", path);
    // Asked of the application directly, since the desktop member is the one being replaced here.
    await new Promise<void>((resolve) => lists.push(resolve));
    return list;
  };
  await state().openProject(project);
  // The new draft comes while the list is still on its way. When the list arrives, it fills the
  // overview of sessions but must not select the earlier one.
  state().newAgentSession();
  await expect.poll(() => lists).toHaveLength(1);
  lists[0]?.();
  await expect.poll(() => state().agentSessions).toMatchObject([{ id: earlier }]);
  expect(state()).toMatchObject({ agentSessionId: null, draftSession: true, sessionSwitching: false });
});

it("shows the conversation that was asked for last, whichever answer comes last", async () => {
  await openProject("长夜");
  const first = await say("一", "壹");
  state().newAgentSession();
  const second = await say("二", "贰");
  const answers: Record<string, () => void> = {};
  // Each answer waits under its session id, so the test decides the order in which they arrive.
  changed.getAgentSession = async (id, path) => {
    const session = await window.application.ask("agent:get-session", id, path);
    await new Promise<void>((resolve) => {
      answers[id] = resolve;
    });
    return session;
  };
  // `second` is asked for before `first`, but `first` is answered before `second`. The late answer
  // to the older request must not replace the conversation shown.
  const switches = [state().switchAgentSession(second), state().switchAgentSession(first)];
  await expect.poll(() => Object.keys(answers)).toHaveLength(2);
  answers[first]?.();
  await switches[1];
  answers[second]?.();
  await switches[0];
  expect(state()).toMatchObject({ agentSessionId: first, sessionSwitching: false, agentError: null });

  changed = {};
  // An id that is not found leaves the shown conversation in place, reports an error and ends the
  // switching state.
  await state().switchAgentSession("gone");
  expect(state()).toMatchObject({ agentSessionId: first, agentError: "agent.sessionGone", sessionSwitching: false });
});

it("cuts a conversation at the author's own message, which the main process knows by another id", async () => {
  await openProject("长夜");
  const sessionId = await say("一", "壹");
  state().addAttachment({ type: "chapter", id: "c1", label: "第一章" });
  await say("二", "贰");
  await say("三", "叁");
  // As events bring them: answers come with the ids under which they are stored.
  const answers = (await readBack(sessionId)).filter(({ role }) => role === "assistant");
  const own = state().agentMessages;
  // Puts each stored answer behind the message of its turn: 一, 壹, 二, 贰, 三, 叁. The author's
  // messages keep the ids that the window gave them.
  window.store.setState({ agentMessages: own.flatMap((message, turn) => [message, answers[turn] ?? []].flat()) });

  // `own[1]` is 二. The cut takes this message and all after it, so the first turn remains, in the
  // window and in the stored session alike.
  expect(await state().truncateAgentMessages(own[1]?.id ?? "")).toMatchObject({ ok: true });
  expect(texts()).toEqual(["一", "壹"]);
  expect((await readBack(sessionId)).filter(({ kind }) => !kind).map(({ content }) => content)).toEqual(["一", "壹"]);
});

it("lets nobody else speak while a conversation of the project works, and stops it on request", async () => {
  await openProject("长夜");
  const busy = await say("一", "壹");
  // The server accepts the request but does not answer, which keeps the second turn at work.
  server.script({ connection: "silent" });
  await state().sendAgentMessage("二");
  // One request belongs to 一 and one to 二. Waiting for both makes sure that the run has started
  // before another conversation tries to speak.
  await vi.waitFor(() => expect(server.requests).toHaveLength(2));

  state().newAgentSession();
  state().addAttachment({ type: "chapter", id: "c1", label: "第一章" });
  expect(await state().sendAgentMessage("三")).toBe(false);
  // The refusal creates no session and shows no message; the attachment stays in the composer for
  // another attempt.
  expect(state()).toMatchObject({ agentSessionId: null, activeSessionRunning: false, agentMessages: [] });
  expect(state().pendingAttachments).toHaveLength(1);
  expect(messages()).toEqual(["该项目另一会话正在运行，请先停止或等待其完成"]);
  // The toast's button is the way to the session that holds the project.
  useToastStore.getState().toasts[0]?.action?.onClick();
  await expect.poll(() => state().agentSessionId).toBe(busy);
  expect(state().activeSessionRunning).toBe(true);

  state().cancelAgent();
  expect(state()).toMatchObject({ activeSessionRunning: false, runOutcomeBySession: { [busy]: "aborted" } });
  // Stopping shows at once, but storing takes longer. The first turn left two messages, so more
  // than two means that part of the stopped turn was stored as well.
  await expect.poll(async () => (await readBack(busy)).length).toBeGreaterThan(2);
  expect(phaseOf(busy)).toBe("idle");
});

it("leaves a conversation open to the author while the chapter that they accepted there is read", async () => {
  await openProject("长夜");
  const sessionId = await say("一", "壹");
  const event = { sessionId, projectPath: state().currentProject?.path ?? "" };
  const read = { nodeId: "event-extractor-physical", status: "done" } as const;
  // This event alone marks the session as running, without a message having been sent to the
  // leader.
  handleAgentStreamEvent(window.store, { ...event, type: "chain-node-done", data: read });
  state().newAgentSession();
  await state().switchAgentSession(sessionId);
  // The phase still says that work is going on, while `activeSessionRunning`, which would block
  // the author, stays false after switching back.
  expect([phaseOf(sessionId), state().activeSessionRunning]).toEqual(["running", false]);
});

// A row holds a name, the answer or error, the phase expected afterwards, the toasts and the error
// text. The phase stays "running" where the session itself has a run, returns to "idle" where a
// chapter run blocks it, and becomes "error" on a failed request.
it.each<[string, AgentMessageAnswer | Error, string, string[], string | null]>([
  [
    "this conversation works already",
    { status: "rejected", code: "session_run_active", heldBySessionId: "", projectPath: "" },
    "running",
    ["该会话已有任务在运行中，请稍候"],
    null,
  ],
  [
    "a chapter run has the project",
    { status: "rejected", code: "project_run_active", heldBySessionId: "chain-run:tessary", projectPath: "" },
    "idle",
    ["本项目写章链正在运行，请等待完成后再试"],
    null,
  ],
  ["the request fails", new Error("pipe closed"), "error", [], "pipe closed"],
])("takes a refusal back into the window: %s", async (_, answer, phase, toasts, agentError) => {
  const project = await openProject("长夜");
  const sessionId = await say("一", "壹");
  const answers: (() => void)[] = [];
  // Both requests of this test stay open until the test settles them, the first with its project
  // in view and the second after it was left.
  changed.streamAgentMessage = () =>
    new Promise((resolve, reject) => {
      answers.push(() => (answer instanceof Error ? reject(answer) : resolve(answer)));
    });
  await state().sendAgentMessage("二");
  answers[0]?.();
  await expect.poll(() => state().activeSessionRunning).toBe(false);
  expect(phaseOf(sessionId)).toBe(phase);
  expect(state().agentError).toBe(agentError);
  expect(messages()).toEqual(toasts);
  // What was refused has reached nobody: it goes back to the composer.
  const isRefused = !(answer instanceof Error);
  expect(state().draftPreset).toBe(isRefused ? "二" : null);
  // A refused message leaves the conversation, and its text returns as the draft. After a failed
  // request it stays in the conversation and no draft is set.
  expect(state().agentMessages.some(({ content }) => content === "二")).toBe(!isRefused);

  // The same while another project is open: the conversation must not count as at work for ever.
  await state().sendAgentMessage("三");
  // The project changes before the second answer arrives. The phase must still settle, but neither
  // a toast nor an error may appear in the other project.
  await openProject("晴日");
  useToastStore.setState({ toasts: [] });
  answers[1]?.();
  await expect.poll(() => phaseOf(sessionId)).toBe(phase);
  expect(messages()).toEqual([]);
  expect(state().agentError).toBeNull();
  // The late answer must not tie the session to the project that is open now.
  expect(getSessionProject(sessionId)).toBe(project.path);
});

it("forgets a deleted conversation whole, and nothing when it was not deleted", async () => {
  await openProject("长夜");
  const sessionId = await say("一", "壹");
  await state().loadAgentSessions();
  // Entries for this session stand beside entries for another one, so the test can tell a precise
  // removal from a cleared map.
  window.store.setState({
    runOutcomeBySession: { [sessionId]: "ok", other: "ok" },
    chainRunAnchorByProject: { "/a": sessionId, "/b": "other" },
    pendingDiffsBySession: { [sessionId]: [{}] as never },
    bgTasksByChildSession: { child: { parentSessionId: sessionId, childSessionId: "child" } as never },
  });
  // `false` means that the main process deleted nothing, so the conversation has to stay both open
  // and listed.
  changed.deleteAgentSession = async () => false;
  await state().deleteAgentSession(sessionId);
  expect(state()).toMatchObject({ agentSessionId: sessionId, agentSessions: [{ id: sessionId }] });

  changed = {};
  await state().deleteAgentSession(sessionId);
  // The background task is stored under its child's id and goes because its `parentSessionId`
  // names the deleted session. The entries of `other` remain.
  expect(state()).toMatchObject({
    agentSessionId: null,
    agentMessages: [],
    agentSessions: [],
    agentRunStates: {},
    runOutcomeBySession: { other: "ok" },
    chainRunAnchorByProject: { "/b": "other" },
    pendingDiffsBySession: {},
    bgTasksByChildSession: {},
  });
  // The deletion is remembered outside the store, in the module that tracks sessions.
  expect(isSessionDeleted(sessionId)).toBe(true);
});

it("shows a conversation that was deleted in a copy of its project", async () => {
  const project = await openProject("长夜");
  const sessionId = await say("一", "壹");
  await state().closeProject();
  // Copying the folder copies the stored conversation with its id, so two projects now hold a
  // session of the same id.
  cpSync(project.path, join(home, "Documents", "Tessary", "副本"), { recursive: true });
  await openProject("副本");
  await expect.poll(() => state().agentSessionId).toBe(sessionId);
  await state().deleteAgentSession(sessionId);
  // The list is loaded again to show that the session is gone from the main process too, not just
  // from the window.
  await state().loadAgentSessions();
  expect(state().agentSessions).toEqual([]);

  // The id counts as deleted for the copy. That must not keep the original project from resuming
  // and showing its own conversation.
  await openProject("长夜");
  await expect.poll(() => state().agentSessionId).toBe(sessionId);
  expect(texts()).toEqual(["一", "壹"]);
});
