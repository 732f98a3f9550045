/*
 * Drives the agent channels as a page would, against an application held in memory and a scripted
 * model server. Each test starts with a fresh home folder, one configured model and one project,
 * and everything is taken down afterwards. The tests cover who may work in a project, how failures
 * reach the page, which settings and folders are accepted, and how work ends when a project is
 * deleted or left.
 */
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createSession, getBgTaskRegistry } from "@tessary/desktop-agent";
import type { BehaviorMode, ParticipationGear, PermissionMode } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";

let home: string;
let project: string;
let application: ApplicationInMemory;
let server: ModelServer;
/**
 * Looks up `application` at the time of each call, because a new one is started before every test.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);

beforeEach(async () => {
  // The temporary folder can lie behind a symbolic link, as on macOS; the real path keeps later
  // comparisons of paths from failing on spelling.
  home = realpathSync(mkdtempSync(join(tmpdir(), "agent-channels-")));
  server = await startModelServer();
  application = await startApplicationInMemory(home);
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // The models are copied into a new array because `as const` made the original readonly.
  await ask("config:save-model", { keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  project = await ask("project:create-directory", undefined, "长夜");
});
afterEach(async () => {
  application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

const newSession = async () => (await ask("agent:create-session", { agentName: "writer", projectPath: project })).id;
/**
 * The page hears events of every session on one channel, so they are picked out by session id, in
 * the order in which they arrived.
 */
const eventsOf = (sessionId: string) =>
  application.platform.page.heard.flatMap(({ channel, payload }) => {
    const event = payload as { sessionId: string; type: string };
    return channel === "agent:stream-event" && event.sessionId === sessionId ? [event] : [];
  });

it("lets one conversation at a time work in a project, until the author stops it", async () => {
  const [leader, other] = [await newSession(), await newSession()];
  // A model that stays silent keeps the leader's turn open while the other requests are tried.
  server.script({ connection: "silent" });
  const turn = ask("agent:stream-message", { sessionId: leader, content: "写一章。" });
  // Once the request has reached the model, the turn is surely under way, and the refusals below
  // do not depend on timing.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));

  const refusal = { status: "rejected", heldBySessionId: leader, projectPath: project };
  const message = { content: "还有一件事。" };
  // Both refusals name the leader as holder; the code tells whether the caller ran into its own
  // turn or into that of another conversation.
  expect(await ask("agent:stream-message", { ...message, sessionId: leader })).toEqual({
    ...refusal,
    code: "session_run_active",
  });
  const elsewhere = { ...refusal, code: "project_run_active" };
  expect(await ask("agent:stream-message", { ...message, sessionId: other })).toEqual(elsewhere);
  expect(await ask("agent:execute-skill", other, "outline")).toEqual(elsewhere);
  expect(await ask("agent:compact-session", other)).toEqual({ ok: false, error: "agent.compactBusy" });
  // The mode and the session both exist, so the refusal comes from the runtime while the leader's
  // turn is open.
  expect(await ask("agent:set-session-mode", leader, project, "auto")).toEqual({ ok: false });

  expect(await ask("agent:abort-run", leader)).toBe(true);
  expect(await turn).toMatchObject({ status: "aborted" });
  // With the turn over there is nothing left to stop, which the answer shows.
  expect(await ask("agent:abort-run", leader)).toBe(false);
  server.script("说吧。");
  // The other conversation was refused before and now completes, so the stopped turn has given the
  // project back.
  expect(await ask("agent:stream-message", { ...message, sessionId: other })).toEqual({ status: "completed" });
});

it("answers a message to a conversation that is gone with an error that the page also hears", async () => {
  const answer = await ask("agent:stream-message", { sessionId: "gone", content: "在吗？" });
  expect(answer).toEqual({ status: "error", message: "session not found" });
  // An exact list, so a second error event would fail here. An undefined projectPath on the event
  // would not, since toEqual ignores undefined keys.
  expect(eventsOf("gone")).toEqual([{ type: "error", data: { message: "session not found" }, sessionId: "gone" }]);
});

it("tells the page once why a model failed, beginning with a text of the page's own language", async () => {
  const sessionId = await newSession();
  server.answer(() => ({ status: 401, message: "Incorrect API key" }));
  const answer = await ask("agent:stream-message", { sessionId, content: "在吗？" });
  // The answer has the provider's plain message, while the event below puts a translation key in
  // front of it.
  expect(answer).toEqual({ status: "error", message: "[key_001/writer-large] Incorrect API key" });
  const failures = eventsOf(sessionId).filter(({ type }) => type === "error");
  const message = "agent.fallbackKindAuth: [key_001/writer-large] Incorrect API key";
  // For arrays toMatchObject also compares the length, so this proves that the failure was told
  // once.
  expect(failures).toMatchObject([{ data: { message } }]);
});

it("changes a conversation's settings only to values that exist", async () => {
  const id = await newSession();
  const setGear = (gear: string, options?: object) =>
    ask("agent:set-session-participation-gear", id, project, gear as ParticipationGear, options);

  // The casts let values through that the types forbid, to reach the checks made at run time.
  expect(await ask("agent:set-session-mode", id, project, "everything" as PermissionMode)).toEqual({ ok: false });
  // "auto" is a permission mode but no behavior mode, so the two settings must be checked by
  // different schemas.
  expect(await ask("agent:set-session-behavior-mode", id, project, "auto" as BehaviorMode)).toEqual({ ok: false });
  expect(await setGear("often")).toEqual({ ok: false });
  // The gear itself is valid; it is the empty list of categories that is refused. With one
  // category, the same gear is accepted below.
  expect(await setGear("balanced", { balancedAskCategories: [] })).toEqual({ ok: false });
  expect(await ask("agent:set-session-mode", "gone", project, "auto")).toEqual({ ok: false });

  expect(await ask("agent:set-session-mode", id, project, "readonly")).toEqual({ ok: true });
  expect(await setGear("balanced", { balancedAskCategories: ["information_gap"] })).toEqual({ ok: true });
  // behaviorMode is still "normal", so the refused change left no trace.
  expect(await ask("agent:get-session", id, project)).toMatchObject({
    permissionMode: "readonly",
    behaviorMode: "normal",
    participationGear: "balanced",
    balancedAskCategories: ["information_gap"],
  });
});

it("lists the author's own conversations, and reaches no folder outside the author's projects", async () => {
  const id = await newSession();
  // These sessions are created directly in the library, not over the channel, to give the list one
  // of each kind that it must tell apart.
  createSession({ agentName: "researcher", projectPath: project, parentId: id, sessionRole: "child" });
  createSession({ agentName: "chapter-reextract", projectPath: project });
  const fork = createSession({ agentName: "writer", projectPath: project, parentId: id, sessionRole: "fork" });

  const { sessions } = await ask("agent:list-sessions", project);
  // Of four sessions two remain: the child goes by its role, chapter-reextract by its agent name.
  // Sorting keeps the order of the list out of the test.
  expect(sessions.map((session) => session.id).sort()).toEqual([id, fork.id].sort());
  expect((await ask("agent:list-sessions", project, { includeAllRoles: true })).sessions).toHaveLength(4);
  // The home folder exists, but is not one of the author's projects.
  for (const refused of [
    ask("agent:list-sessions", home),
    ask("agent:get-session", id, home),
    ask("agent:create-session", { agentName: "writer", projectPath: home }),
  ]) {
    await expect(refused).rejects.toThrow("Path outside allowed scope");
  }
});

/** Work beside the conversation that takes a while to wind down once it is told to stop. */
function startBackgroundTask(parentSessionId: string, onStop?: () => void): void {
  getBgTaskRegistry().dispatchBg({
    parentSessionId,
    projectPath: project,
    role: "researcher",
    prompt: "查一查灯会。",
    notify: "silent",
    // The outcome settles only on the abort signal, and then 60 ms later, so a task that has been
    // told to stop is not yet one that has ended.
    start: ({ signal }) => {
      const outcome = new Promise<{ status: "aborted" }>((end) => {
        signal.addEventListener("abort", () => {
          // Runs at the moment of the signal, before the winding down, so a caller can record how
          // things stood then.
          onStop?.();
          setTimeout(end, 60, { status: "aborted" });
        });
      });
      return { childSessionId: "child", outcome };
    },
  });
}

it("ends all work in a project before the project goes to the trash", async () => {
  const work = { name: "长夜", type: "novel" } as const;
  const { projectId } = await ask("project:ensure-registration", { ...work, localFingerprint: project });
  await ask("project:save-meta", project, { ...work, projectId });
  const id = await newSession();
  server.script({ connection: "silent" });
  const turn = ask("agent:stream-message", { sessionId: id, content: "写一章。" });
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  // Stays undefined until the task hears the stop, so the later comparison with 0 also proves that
  // the task was stopped at all.
  let trashedAtEnd: number | undefined;
  startBackgroundTask(id, () => {
    trashedAtEnd = application.platform.author.trashed.length;
  });

  expect(await ask("project:delete", project)).toEqual({ ok: true });
  // Nothing was in the trash when the stop arrived: the work was told to end first, and the folder
  // moved afterwards.
  expect(trashedAtEnd).toBe(0);
  expect(application.platform.author.trashed).toEqual([project]);
  expect(await turn).toMatchObject({ status: "aborted" });
});

it("ends the background work of a project that the author leaves", async () => {
  startBackgroundTask(await newSession());
  // Opening the project and closing it again is how the page leaves it.
  await ask("project:watch", project);
  await ask("project:unwatch");
  // The task needs its 60 ms to wind down, so its status is polled until it changes.
  await vi.waitFor(async () => {
    expect((await ask("agent:bg-tasks", project)).tasks).toMatchObject([{ status: "aborted" }]);
  });
});
