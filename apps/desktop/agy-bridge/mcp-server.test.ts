/*
 * Runs the built tool server as a child process and checks the answers on its standard output, the
 * frames it sends over the pipe and its exit code. Requests go in as JSON lines on standard input,
 * while a small socket server inside the test process plays the application. A test that needs the
 * pipe opens it before it starts the child, because the path enters the child through its
 * environment. `server` and `application` hold what was started last, so that the hooks can end
 * it.
 */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { buildToolServer } from "../../../scripts/build/tool-server.mjs";
import { readLines } from "../shell/main/agents/command-line-agent/read-lines";

type Message = Record<string, unknown>;

let folder: string;
let server: ChildProcessWithoutNullStreams;
/**
 * Stays undefined in a test that opens no pipe, hence the optional calls wherever it is closed.
 */
let application: Server | undefined;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "tool-server-"));
  await buildToolServer(join(folder, "built"));
  // As it stands beside the application.
  writeFileSync(join(folder, "package.json"), '{"type":"module"}');
  // The null has to come back unchanged from tools/list, and the search for a tool by name has to
  // step over it.
  writeFileSync(join(folder, "tools.json"), JSON.stringify([{ name: "search" }, null, { name: "write_chapter" }]));
});
afterEach(() => {
  // In a passing test the process has already exited and this does nothing. It matters when an
  // expectation fails early and leaves the process running.
  server.kill();
  application?.close();
  application = undefined;
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The child sees just these variables, not those of the test process, so a pipe path set outside
 * cannot reach it. Without BRIMEL_BRIDGE_PIPE it has nowhere to connect to.
 */
function startToolServer(environment: Record<string, string> = {}) {
  server = spawn(process.execPath, [join(folder, "built", "mcpServer.js")], {
    env: { BRIMEL_BRIDGE_TOOLS_JSON: join(folder, "tools.json"), BRIMEL_BRIDGE_TOKEN: "t", ...environment },
  });
  const answers: Message[] = [];
  // Anything but JSON on standard output makes the parse throw.
  server.stdout.on("data", readLines((line) => answers.push(JSON.parse(line))).push);
  // "close" comes after the output streams have ended, unlike "exit", so once this resolves every
  // answer has been read.
  const exit = new Promise((resolve) => server.on("close", resolve));
  // All messages leave in a single write, so the server may find several lines in one chunk and
  // has to split them itself.
  const send = (...messages: Message[]) =>
    server.stdin.write(messages.map((message) => `${JSON.stringify(message)}\n`).join(""));
  return { answers, exit, send };
}

const call = (id: number, name: string, args?: unknown): Message => ({
  id,
  method: "tools/call",
  params: { name, arguments: args },
});
const text = (id: number, answer: string, isError?: true) => ({
  jsonrpc: "2.0",
  id,
  result: { content: [{ type: "text", text: answer }], ...(isError && { isError }) },
});

/** Stands in for the application's end of the pipe. */
async function serveFrames(
  answer: (frame: Message) => Message[] | "close",
): Promise<{ path: string; frames: Message[] }> {
  // Windows keeps named pipes in a namespace of their own; elsewhere the socket is a file in the
  // temporary folder.
  const path = process.platform === "win32" ? `\\\\.\\pipe\\${folder}` : join(folder, "pipe.sock");
  const frames: Message[] = [];
  application = createServer((connection) => {
    const take = (line: string) => {
      const frame = JSON.parse(line);
      frames.push(frame);
      // Each reply is written behind the line `half`, which is no JSON: the client has to skip it
      // and still take the frame that follows.
      const replies = answer(frame);
      if (replies === "close") return void connection.destroy();
      for (const reply of replies) connection.write(`half\n${JSON.stringify(reply)}\n`);
    };
    // A child that exits may reset the connection, and an "error" event without a listener would
    // throw in the test process.
    connection.on("data", readLines(take).push).on("error", () => undefined);
  });
  await new Promise<void>((resolve) => application?.listen(path, resolve));
  return { path, frames };
}

it("introduces itself and its tools, and needs nobody for that", async () => {
  const { answers, exit, send } = startToolServer();
  // None of these lines may be answered, nor may they stop the server from reading on.
  server.stdin.write("no json\n\n[]\n");
  send(
    { id: 0, method: "server/discover" },
    { id: "a", method: "initialize", params: { protocolVersion: "2025-06-18" } },
    { method: "notifications/initialized" },
    { id: 1, method: "initialize", params: [] },
    { id: 2, method: "tools/list" },
    call(3, "git_push"),
    call(4, "present_result", { awaiting_intent_confirmation: "true", summary: "写完了" }),
    call(5, "present_result", { awaiting_intent_confirmation: true }),
    call(6, "search", {}),
  );
  // Nine messages go out, but the notification carries no id, so eight answers come back.
  await expect.poll(() => answers).toHaveLength(8);
  // A protocol version that the client names is returned as it is, and the default steps in where
  // none is given. Only the boolean true counts as awaiting: the string "true" for id 4 still
  // yields the finished state. `present_result` succeeds without a pipe, while `search` fails.
  expect(answers).toEqual([
    { jsonrpc: "2.0", id: 0, error: { code: -32601, message: "Method not found: server/discover" } },
    expect.objectContaining({ id: "a", result: expect.objectContaining({ protocolVersion: "2025-06-18" }) }),
    expect.objectContaining({ id: 1, result: expect.objectContaining({ protocolVersion: "2025-11-25" }) }),
    { jsonrpc: "2.0", id: 2, result: { tools: [{ name: "search" }, null, { name: "write_chapter" }] } },
    text(3, "工具 git_push 不存在", true),
    text(4, "已呈现（本轮完成）：写完了"),
    text(5, "已呈现（等用户确认意图）。"),
    text(6, "工具执行失败：bridge pipe unavailable", true),
  ]);
  server.stdin.end();
  expect(await exit).toBe(0);
});

it("hands calls to the application once it is welcome, and answers each when it is done", async () => {
  // The first call is held back until the second arrives, which is answered ahead of it. The frame
  // of `present_result` then ends the connection.
  const { path, frames } = await serveFrames(({ op, id }) => {
    if (op === "hello") return [{ op: "welcome", ok: true }];
    if (id === 1) return [];
    if (id === 2)
      return [
        { op: "result", id: 2, ok: true },
        { op: "result", id: 1, ok: false, error: "没有这一章" },
      ];
    return "close";
  });
  const { answers, exit, send } = startToolServer({ BRIMEL_BRIDGE_PIPE: path });
  send(call(10, "write_chapter", { chapter: 3 }), call(11, "search"), call(12, "present_result", {}));
  await expect.poll(() => answers).toHaveLength(3);
  // 12 comes first because it does not wait for the pipe. Then 11 and 10 follow in the order of
  // their results, not of their requests; a result without output becomes an empty text.
  expect(answers).toEqual([text(12, "已呈现（本轮完成）。"), text(11, ""), text(10, "工具执行失败：没有这一章", true)]);
  // The pipe counts its calls from 1, whatever ids the agent used: 10 travels as 1 and 11 as 2.
  // Arguments and a summary that are undefined drop out of the JSON.
  expect(frames).toEqual([
    { op: "hello", token: "t" },
    { op: "call", id: 1, toolId: "write_chapter", arguments: { chapter: 3 } },
    { op: "call", id: 2, toolId: "search" },
    { op: "present_result", awaiting: false },
  ]);
  expect(await exit, "the application has gone").toBe(5);
});

it("fails the calls that wait, and ends, when it cannot reach the application", async () => {
  // Accepts the connection and reads the hello, but never sends a welcome.
  const silent = await serveFrames(() => []);
  // The first path has no listener, so connecting fails and the closed socket gives 5. The second
  // connects, and the timer of 50 ms runs out, which gives 6.
  const cases = [
    { pipe: join(folder, "nobody.sock"), exitCode: 5 },
    { pipe: silent.path, exitCode: 6 },
  ];
  for (const { pipe, exitCode } of cases) {
    const { answers, exit, send } = startToolServer({
      BRIMEL_BRIDGE_PIPE: pipe,
      BRIMEL_BRIDGE_WELCOME_TIMEOUT_MS: "50",
    });
    send(call(1, "search"));
    expect(await exit).toBe(exitCode);
    expect(answers).toEqual([text(1, "工具执行失败：bridge pipe unavailable", true)]);
  }
  // The next server listens on the same path, so this one has to give it up first.
  application?.close();
  const { path } = await serveFrames(() => [{ op: "welcome", ok: false, error: "token mismatch" }]);
  const { answers, exit, send } = startToolServer({ BRIMEL_BRIDGE_PIPE: path });
  send(call(1, "search"), call(2, "search"));
  expect(await exit).toBe(4);
  // Both calls were still queued for the welcome, and a refusal must answer each of them before
  // the process ends.
  expect(answers).toHaveLength(2);
});
