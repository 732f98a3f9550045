/*
 * Exercises the registry over real pipes, from the handshake to the closing of idle sessions.
 * `talkTo` plays the tool server's end, while the tests reach the same session from inside through
 * `getSession`. Time is a plain variable and the sweep is fired by hand, so nothing waits for the
 * idle limit. `executeCall` picks its behaviour by tool name, which lets one connection show slow,
 * failing and very long calls.
 */
import { existsSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { readLines } from "../read-lines";
import type { BridgeCallOutcome, BridgeSessionRequest } from "./bridge-session";
import { bridgePipeName } from "./pipe-server";
import { type AgyBridgeRegistry, BRIDGE_SESSION_IDLE_TTL_MS, createAgyBridgeRegistry } from "./registry";

let registry: AgyBridgeRegistry;
let warnings: string[];
let now: number;
/**
 * Holds the callback that was last given to `setTimer`. A sweep that leaves sessions open sets it
 * again, so it can be called repeatedly.
 */
let sweep: () => void;

const request: BridgeSessionRequest = {
  sessionId: "s",
  projectDir: "/novel",
  permissionMode: "auto",
  face: [{ name: "search", description: "", inputSchema: {} }],
};

beforeEach(() => {
  [warnings, now] = [[], 0];
  registry = createAgyBridgeRegistry({
    log: { warn: (message: unknown) => void warnings.push(String(message)) },
    now: () => now,
    setTimer(fire) {
      sweep = fire;
      return { clear: () => undefined };
    },
    // `slow` answers after 50 ms, `broken` throws, and `long` gives 200,000 characters. Other
    // names return their arguments as JSON, with `null` for a call that brought none.
    async executeCall(_, toolId, args): Promise<BridgeCallOutcome> {
      if (toolId === "slow") await pause(50);
      if (toolId === "broken") throw new Error("out of order");
      const output = toolId === "long" ? "字".repeat(200_000) : JSON.stringify(args ?? null);
      // The gate is here to be dropped: the frames expected below do not contain it.
      return { ok: true, output, gate: "self-review" };
    },
  });
});
afterEach(() => registry.disposeAll());

function talkTo(pipeName: string) {
  const frames: Record<string, unknown>[] = [];
  const socket: Socket = connect(pipeName).on("error", () => undefined);
  socket.on("data", readLines((line) => frames.push(JSON.parse(line))).push);
  // All frames go out in one write, so the server may receive them as one chunk and has to part
  // them by line.
  const send = (...sent: object[]) => socket.write(sent.map((frame) => `${JSON.stringify(frame)}\n`).join(""));
  return { frames, socket, send };
}

it("answers the calls of one connection as each finishes", async () => {
  const { pipeName, token } = await registry.openSession(request);
  const heard = vi.fn();
  const session = registry.getSession("s");
  if (session) session.callListener = heard;
  const { frames, socket, send } = talkTo(pipeName);
  // Three lines before the greeting, and none of them closes the connection. The first is not JSON
  // and brings a warning, the second is JSON but no frame, and the blank one is skipped.
  socket.write("no json\n[]\n\n");
  send(
    { op: "hello", token },
    { op: "call", id: 1, toolId: "slow", arguments: { a: 1 } },
    { op: "call", id: 2, toolId: "fast" },
    { op: "call", id: 3, toolId: "broken" },
    { op: "present_result", awaiting: "yes", summary: "写完了" },
  );
  // Five frames were sent and four come back, since `present_result` gets no reply.
  await expect.poll(() => frames).toHaveLength(4);
  expect(frames).toEqual([
    { op: "welcome", ok: true },
    { op: "result", id: 2, ok: true, output: "null" },
    { op: "result", id: 3, ok: false, error: "out of order" },
    { op: "result", id: 1, ok: true, output: '{"a":1}' },
  ]);
  // These ids are the registry's own, given as calls finish: `fast` is 1 and `slow` is 2, though
  // the connection numbered them 2 and 1. The failed call gets no id and is not heard.
  expect(heard.mock.calls.map(([{ id, toolId }]) => [id, toolId])).toEqual([
    [1, "fast"],
    [2, "slow"],
  ]);
  // Only a literal true counts as awaiting, so the string `yes` becomes false.
  expect(session?.presentResult).toMatchObject({ called: true, awaiting: false, summary: "写完了" });
  // One for the line that was no JSON, one for the broken tool.
  expect(warnings).toHaveLength(2);

  send({ op: "call", id: 4, toolId: "long" });
  await expect.poll(() => frames).toHaveLength(5);
  // The listener gets the whole reply, while the session's record of the same call is emptied.
  expect(heard.mock.lastCall?.[0].output).toHaveLength(200_000);
  expect(session?.callRecords.at(-1), "what nobody reads back is not kept").toMatchObject({
    toolId: "long",
    output: "",
  });
  socket.destroy();
});

it("talks only with those who know the token", async () => {
  const { pipeName } = await registry.openSession(request);
  const stranger = talkTo(pipeName);
  stranger.send({ op: "hello", token: "guess" }, { op: "call", id: 1, toolId: "search" });
  const silent = talkTo(pipeName);
  silent.send({ op: "call", id: 1, toolId: "search" });
  // The stranger is told why and then closed, while the silent one is cut off without a word. The
  // stranger's call came in the same write as its wrong token and is ignored.
  await expect.poll(() => [stranger.socket.closed, silent.socket.closed]).toEqual([true, true]);
  expect(stranger.frames).toEqual([{ op: "welcome", ok: false, error: "token mismatch" }]);
  expect(silent.frames).toEqual([]);
  expect(registry.getSession("s")?.callRecords).toEqual([]);
});

it("keeps a session's pipe until its settings change", async () => {
  const first = await registry.openSession(request);
  // Taken before the session is reopened, which puts a new controller on the same record.
  const stopped = registry.getSession("s")?.abortController.signal;
  expect(registry.abortBridgeSession("s")).toBe(true);
  expect(stopped?.aborted).toBe(true);
  // The clone has an equal face in another object, so settings are compared by content, not by
  // identity.
  expect(await registry.openSession(structuredClone(request))).toEqual(first);
  expect(registry.getSession("s")?.abortController.signal.aborted).toBe(false);

  const left = registry.getSession("s");
  const second = await registry.openSession({ ...request, face: [] });
  expect(second.token).not.toBe(first.token);
  expect(left?.abortController.signal.aborted).toBe(true);
  // Node removes the socket file when the server closes, which happens a little after the
  // revocation.
  await expect.poll(() => existsSync(first.pipeName)).toBe(false);
  expect(registry.getByToken(first.token)).toBeUndefined();
});

it("closes a session that nobody has used for longer than the limit", async () => {
  await registry.openSession(request);
  // The session was last used at 0. At exactly 1,800,000 ms it stays, and one millisecond later it
  // goes.
  now = BRIDGE_SESSION_IDLE_TTL_MS;
  sweep();
  expect(registry.activeSessions()).toHaveLength(1);
  now++;
  sweep();
  expect(registry.activeSessions()).toEqual([]);
});

it("says why when no pipe can be opened", async () => {
  // On POSIX systems `tmpdir` reads this variable. The resulting path has 75 bytes, short enough
  // to be used as it is, so listening fails on the folder that does not exist.
  vi.stubEnv("TMPDIR", "/nowhere/at/all");
  try {
    await expect(registry.openSession(request)).rejects.toMatchObject({
      message: expect.stringContaining("管道"),
      cause: { syscall: "listen" },
    });
  } finally {
    vi.unstubAllEnvs();
  }
  expect(registry.activeSessions()).toEqual([]);
  // The failed session was removed, so this starts a new one with a new path and does not wait on
  // the old failure.
  await registry.openSession(request);
});

it("names the pipe so that the system can open it", () => {
  expect(bridgePipeName("win32", "C:\\Temp")).toMatch(/^\\\\\.\\pipe\\brimel-agy-bridge-[0-9a-f-]{36}$/);
  expect(bridgePipeName("linux", "/var/tmp")).toMatch(/^\/var\/tmp\/brimel-agy-bridge-[0-9a-f-]{36}\.sock$/);
  // Each of the 20 characters takes three bytes, so the path would have 133 bytes and moves to
  // `/tmp`. Counted in characters it would be 93 and seem to fit.
  expect(bridgePipeName("darwin", `/var/folders/${"长".repeat(20)}`)).toMatch(/^\/tmp\/brimel-agy-bridge-/);
});
