/*
 * Drives the text driver against an installed test agent that runs as real processes, and checks
 * which process gets which text, when a turn is repeated and how failures are classified. Each
 * test scripts the agent with `behave`, sends conversations through `ask`, and then compares the
 * answer with the turns and starts that the agent recorded. Deltas, metering attempts, warnings
 * and long timers are collected in shared variables, which are reset before each test together
 * with the driver and its folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type CliAttempt, classifyGenerationFailure, type GenerationDelta } from "@tessary/model-protocols";
import {
  errorMessage,
  type GenerationMessage,
  type ResolvedModel,
  type TextGenerationRequest,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../../../../../../tests/support/command-line-agent/install-agent";
import type { AgyPoolDeps } from "./processes/agent-process";
import { defaultAgyPoolDeps } from "./processes/spawn-agent";
import { createAntigravityCliDriver, type TextDriverOptions } from "./text-driver";

let folder: string;
let agent: CommandLineAgentInTest;
let driver: ReturnType<typeof createAntigravityCliDriver>;
let warnings: string[];
let attempts: CliAttempt[];
let deltas: GenerationDelta[];
/** How long the outer belt of each turn was, and how to let it run out. */
let belts: { ms: number; fire: () => void }[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "text-driver-"));
  agent = installCommandLineAgent(join(folder, "bin", "agy"));
  [warnings, attempts, deltas, belts] = [[], [], [], []];
  driver = createDriver();
});
afterEach(async () => {
  driver.dispose();
  // The folder holds the agent and its records, so it may go only after the last started process
  // has ended.
  await expect.poll(() => agent.starts().every(({ pid }) => !isAlive(pid))).toBe(true);
  rmSync(folder, { recursive: true });
});

function createDriver(options: TextDriverOptions = {}) {
  const real = defaultAgyPoolDeps();
  const deps: AgyPoolDeps = {
    ...real,
    warn: (message) => warnings.push(message),
    setTimer(fire, ms) {
      // Only the outer limits of a turn are longer than 100 seconds. They are still set for real,
      // but a test can also fire one by hand instead of waiting for minutes.
      if (ms > 100_000) belts.push({ ms, fire });
      return real.setTimer(fire, ms);
    },
  };
  return createAntigravityCliDriver(deps, options);
}

function isAlive(pid: number): boolean {
  try {
    // Signal 0 ends nothing; it only asks whether the process exists, and throws if it does not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** The pieces together: how many there are depends on the machine. */
const told = () => deltas.map(({ delta }) => delta).join("");

const user = (content: string): GenerationMessage => ({ role: "user", content });
const assistant = (content: string): GenerationMessage => ({ role: "assistant", content });

interface Asked extends Partial<TextGenerationRequest> {
  executable?: string;
  signal?: AbortSignal;
  onDelta?: (delta: GenerationDelta) => void;
}

function ask(messages: GenerationMessage[], { executable = agent.executable, signal, onDelta, ...more }: Asked = {}) {
  const model: ResolvedModel = {
    keyId: "k",
    modelId: "m",
    protocol: "antigravity-cli",
    baseUrl: "",
    apiKey: "",
    capability: "text",
    cliExecutable: executable,
  };
  const onMeteringAttempt = (attempt: CliAttempt) => void attempts.push(attempt);
  const collect = (delta: GenerationDelta) => void deltas.push(delta);
  // Without an `onDelta` of its own a test gets the collector, so `told()` stays empty for tests
  // that pass one.
  return driver.generateText(
    model,
    { model: "m", messages, ...more },
    { signal, onMeteringAttempt },
    onDelta ?? collect,
  );
}

/**
 * An answer that succeeds leaves `error` undefined, so the expected kind and message are compared
 * with whatever that is classified as, and the test does not stop here.
 */
const failureOf = async (answer: Promise<unknown>) => {
  const error = await answer.then(
    () => undefined,
    (thrown: unknown) => thrown,
  );
  return { kind: classifyGenerationFailure(error).kind, message: errorMessage(error) };
};

it("tells a conversation's process only what is new, and begins anew where the past has changed", async () => {
  agent.behave({ replies: [[{ text: "雾" }, { text: "起了。" }, { usage: { input: 7, output: 2 } }]] });
  const past = [user("开场")];
  const options: Asked = { sessionKey: "dialogue:1", lane: "dialogue", thinking: { level: "medium" } };
  expect(await ask(past, options)).toEqual({
    model: "m",
    text: "雾起了。",
    finishReason: "stop",
    usage: { promptTokens: 7, completionTokens: 2 },
  });
  expect(told()).toBe("雾起了。");

  past.push(assistant("雾起了。"), user("继续"));
  await ask(past, options);
  const [first, second] = agent.turns();
  expect(first?.content).toMatch(/^【输出要求】\n[^\n]+\n\n【用户】\n开场$/);
  // The same process already knows the opening, so it gets only its own last answer and the new
  // question.
  expect(second).toEqual({ pid: first?.pid, content: "【助手】\n雾起了。\n\n【用户】\n继续" });

  // A system message in front changes the past that the process was told. The whole transcript
  // therefore goes to a new process, and the old one must be gone by the time the answer is there.
  await ask([{ role: "system", content: "你是编剧。" }, ...past], options);
  const third = agent.turns()[2];
  expect(third?.pid).not.toBe(first?.pid);
  expect(third?.content).toMatch(/^【系统指令】\n你是编剧。[\s\S]*开场[\s\S]*继续$/);
  expect(isAlive(first?.pid ?? 0), "the replaced process has ended").toBe(false);

  const [start] = agent.starts();
  expect(start?.args?.join(" ")).toMatch(/--model m --print-timeout 3m --effort medium$/);
  expect(start?.cwdEntries).toEqual([]);
  // The agent is given three minutes by its own argument, and the outer timer 240,000 ms, one
  // minute more. Each of the three turns sets its own.
  expect(belts.filter(({ ms }) => ms === 240_000)).toHaveLength(3);
});

it("runs a call without a conversation on a process of its own, without the tools that it cannot use", async () => {
  const tools = ["read_file", "write_file"].map((name) => ({
    type: "function" as const,
    function: { name, parameters: {} },
  }));
  // A consumer that throws costs a warning, not the answer.
  const onDelta = () => {
    throw new Error("window gone");
  };
  expect((await ask([user("写")], { tools, onDelta, lane: "background" })).text).toBe("好的。");
  expect(warnings).toEqual([
    expect.stringContaining("carried 2 tool definition(s) [read_file, write_file]"),
    expect.stringContaining("onDelta consumer threw"),
  ]);
  const [start] = agent.starts();
  expect(start?.args).toContain("12m");
  await expect.poll(() => isAlive(start?.pid ?? 0)).toBe(false);
});

it("repeats a turn that succeeds without a word, once and on a fresh process", async () => {
  // Blank text counts as no answer, although the turn reports success and usage.
  const empty = [{ usage: { input: 5 } }, { text: "  " }];
  agent.behave({ replies: [empty, [{ text: "有了。" }]] });
  expect((await ask([user("写")], { sessionKey: "s" })).text).toBe("有了。");
  // Both processes got identical text, so the set holds one entry: the fresh process has no past
  // and needs all of it.
  expect(new Set(agent.turns().map(({ content }) => content)).size, "the whole transcript again").toBe(1);
  expect(agent.starts()).toHaveLength(2);
  // The metering callback hears only of the try that was given up, not of the one whose answer is
  // returned.
  expect(attempts).toMatchObject([{ success: false, errorKind: "cli-empty-success", usage: { promptTokens: 5 } }]);

  agent.behave({ replies: [empty] });
  expect(await failureOf(ask([user("再写")]))).toEqual({
    kind: "server",
    message: expect.stringContaining("no response text"),
  });
  // Only one more attempt is told; the failure that ends the call reaches the caller as the error.
  expect(attempts).toHaveLength(2);

  agent.behave({ replies: [[{ stderr: "Error: not logged in\n" }, { pauseMs: 1000 }]] });
  expect(await failureOf(ask([user("写")]))).toEqual({
    kind: "auth",
    message: expect.stringContaining("interactive login"),
  });
  expect(attempts, "a missing login is not tried again").toHaveLength(2);
});

it("goes on without the text agent once that used a tool of its own", async () => {
  driver = createDriver({ resolveTextAgent: () => "tessary-text" });
  agent.behave({ replies: [[{ ownTool: "run_command" }, { text: "先查。" }], [{ text: "直接答。" }]] });
  const past = [user("写")];
  expect((await ask(past, { sessionKey: "s" })).text).toBe("直接答。");
  await ask([...past, assistant("直接答。"), user("再写")], { sessionKey: "s" });
  // Three turns but two starts: the rerun drops the text agent, and the next question of the
  // session stays on that second process.
  expect(agent.starts().map(({ args }) => args?.includes("tessary-text"))).toEqual([true, false]);
  // The first run counts as a success, since it did produce an answer, even though the rerun
  // replaced it.
  expect(attempts).toMatchObject([{ success: true }]);
  expect(warnings).toContainEqual(
    expect.stringMatching(/^\[antigravity-cli\] text agent 'tessary-text'.*built-in tool step/),
  );

  // A rerun that fails leaves what the first run said.
  agent.behave({ replies: [[{ ownTool: "run_command" }, { text: "先查。" }], [{ exit: 3 }]] });
  expect((await ask(past)).text).toBe("先查。");
  // The failed rerun is visible only here, as an attempt, because the call itself succeeds with
  // the first text.
  expect(attempts.slice(1)).toMatchObject([{ success: false, errorKind: "server" }]);
});

it("says why a turn failed, and answers the next one", async () => {
  // Half a sentence and then nothing: the turn stays open until something outside ends it.
  const silent = [{ text: "半句" }, { isSilent: true }];
  const cases: [steps: object[], failure: { kind: string; message: string | RegExp }][] = [
    [
      [{ stderr: "fatal: config unreadable\n" }, { exit: 2 }],
      { kind: "server", message: /code 2\).*: fatal: config unreadable$/ },
    ],
    [[{ result: { status: "CANCELED" } }], { kind: "abort", message: /aborted/ }],
    [[{ result: { status: "ERROR", response: "model quota used up" } }], { kind: "quota", message: /used up/ }],
    [[{ result: { status: "WAITING" } }], { kind: "server", message: /status WAITING/ }],
  ];
  for (const [steps, { kind, message }] of cases) {
    agent.behave({ replies: [steps, [{ text: "好。" }]] });
    const failure = await failureOf(ask([user("写")], { sessionKey: "s" }));
    expect(failure).toEqual({ kind, message: expect.stringMatching(message) });
    // The same session key is used again, so a failed turn must not leave its session unusable.
    expect((await ask([user("再来")], { sessionKey: "s" })).text).toBe("好。");
  }

  const stop = new AbortController();
  agent.behave({ replies: [silent, [{ text: "好。" }]] });
  // Aborting from the first delta makes sure that the turn is already running when the signal
  // comes.
  const stopped = failureOf(ask([user("写")], { sessionKey: "s", signal: stop.signal, onDelta: () => stop.abort() }));
  expect(await stopped).toEqual({ kind: "abort", message: "antigravity-cli generation aborted" });
  expect((await ask([user("写")], { sessionKey: "s" })).text).toBe("好。");

  agent.behave({ replies: [silent] });
  // The newest timer belongs to this turn. Firing it by hand spares the wait of 360,000 ms that
  // the message names.
  const late = failureOf(ask([user("写")], { onDelta: () => belts.at(-1)?.fire() }));
  expect(await late).toEqual({ kind: "timeout", message: expect.stringContaining("exceeded 360000ms") });

  // A path that does not exist, a path below a file, and a folder in place of a program each give
  // their own system code.
  const notThere: [executable: string, code: string][] = [
    [join(folder, "moved", "agy"), "ENOENT"],
    [join(agent.executable, "agy"), "ENOTDIR"],
    [folder, "EACCES"],
  ];
  for (const [executable, code] of notThere) {
    // The message is 600,000 bytes long, so writing it fails as well. The error must still name
    // the failed start, not the broken pipe.
    const { kind, message } = await failureOf(ask([user("写".repeat(200_000))], { executable }));
    expect(kind).toBe("server");
    expect(message).toMatch(new RegExp(`code null\\).*spawn ${executable} failed: .*${code}`));
  }
  expect((await failureOf(ask([user("写")], { executable: "" }))).message).toContain("resolved without cliExecutable");

  // The cleanup after the test disposes the driver again, so a second call has to be harmless.
  driver.dispose();
  expect((await failureOf(ask([user("写")]))).message).toContain("session pool disposed");
});

it("ends an agent that never stops writing, and keeps what it has written", async () => {
  const page = { text: "山".repeat(100_000) };
  // Ten pages make exactly 1,000,000 characters, so the eleventh crosses the limit. The agent then
  // falls silent without ending, which leaves it to the driver to end it.
  agent.behave({ replies: [[...new Array<typeof page>(11).fill(page), { isSilent: true }]] });
  const { message } = await failureOf(ask([user("写")], { sessionKey: "s" }));
  expect(message).toContain("The answer is longer than 1000000 characters");
  // The piece that crossed the limit was still passed on, so the reader keeps more than the limit
  // itself.
  expect(told().length).toBeGreaterThan(1_000_000);
  await expect.poll(() => isAlive(agent.starts()[0]?.pid ?? 0)).toBe(false);
});
