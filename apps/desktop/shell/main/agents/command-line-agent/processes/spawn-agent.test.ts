/*
 * Runs real Node processes through `spawnRealCli` and checks what the returned process promises:
 * lines in both directions, one remembered exit, the end of a whole process tree, and a reason
 * when a start fails. `run` starts the Node executable with a script given as text, in a temporary
 * folder that each test gets anew. The last test starts nothing: it hands recording functions to
 * `treeKillDispatch`, so one machine can run the branches of several platforms.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { AgentProcess } from "./agent-process";
import { spawnRealCli, treeKillDispatch } from "./spawn-agent";

let cwd: string;

beforeEach(() => {
  cwd = mkdtempSync(join(tmpdir(), "spawn-agent-"));
});
afterEach(() => rmSync(cwd, { recursive: true }));

const run = (code: string, env?: Record<string, string>) => spawnRealCli(process.execPath, ["-e", code], { cwd, env });
const exitOf = (program: AgentProcess) => new Promise<number | undefined>((resolve) => program.onExit(resolve));

it("passes lines both ways and reports the exit to whoever asks, whenever", async () => {
  const program = run("process.stdin.pipe(process.stdout); process.stdout.write(process.env.GREETING)", {
    GREETING: "雾\r\n",
  });
  const lines: string[] = [];
  program.onStdoutLine((line) => lines.push(line));
  // Each sign takes three bytes in UTF-8, so the line is 900,000 bytes: more than a pipe holds,
  // and it comes back in pieces that must be joined.
  const long = "长".repeat(300_000);
  await program.writeLine(long);
  await program.writeLine("尾");
  program.endStdin();
  expect(await exitOf(program)).toBe(0);
  expect(lines).toEqual(["雾\r", long, "尾"]);
  expect(program.hasExited()).toBe(true);
  // The exit has passed by now, so `onExit` answers at once from the stored code.
  expect(await exitOf(program)).toBe(0);
  program.kill();
  await expect(program.writeLine("too late")).rejects.toThrow();
});

it("ends the program with everything that it started", async () => {
  const child = "setInterval(() => require('fs').appendFileSync('beats', '.'), 5)";
  const program = run(
    `require("child_process").spawn(process.execPath, ["-e", ${JSON.stringify(child)}], { stdio: "inherit" })`,
  );
  const beats = () => readFileSync(join(cwd, "beats")).length;
  await expect.poll(beats).toBeGreaterThan(0);
  program.kill();
  program.kill();
  expect(await exitOf(program)).toBeUndefined();
  const beatsWithin = async (ms: number) => {
    const before = beats();
    await delay(ms);
    return beats() - before;
  };
  // A living program would add about 20 beats in 100 ms. Polling allows for a last beat written
  // after the first process is gone.
  await expect.poll(() => beatsWithin(100)).toBe(0);
});

it("reports the exit of a program that left something running with its pipes", async () => {
  // The program left behind inherits the pipes, so "close" comes only after the spawner destroys
  // its own ends, 2000 ms after "exit".
  const program = run(`
    const left = require("child_process").spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "inherit" });
    console.log(left.pid);
    left.unref();
    process.exitCode = 4;
  `);
  const lines: string[] = [];
  program.onStdoutLine((line) => lines.push(line));
  expect(await exitOf(program)).toBe(4);
  // What was left goes on until it is ended here.
  expect(process.kill(Number(lines[0]))).toBe(true);
});

it("refuses a line only after the exit that tells why", async () => {
  const program = run("process.exit(3)");
  const events: string[] = [];
  program.onExit((exitCode) => events.push(`exit ${exitCode}`));
  await program.writeLine("长".repeat(300_000)).catch(() => events.push("refused"));
  expect(events).toEqual(["exit 3", "refused"]);

  // It closes its input but lives on, so no exit can trigger the refusal; the timer of 3000 ms
  // does.
  const deaf = run("require('fs').closeSync(0); setTimeout(() => {}, 60_000)");
  await expect(deaf.writeLine("长".repeat(300_000))).rejects.toThrow("EPIPE");
  expect(deaf.hasExited()).toBe(false);
  deaf.kill();
});

it("reports a program that cannot start as an exit without a code, after the reason", async () => {
  writeFileSync(join(cwd, "not-allowed"), "", { mode: 0o644 });
  // A name with a null character makes `spawn` throw at once, while the other two fail through the
  // "error" event. Both ways must tell the reason first.
  for (const name of ["missing", "not-allowed", "nul\0"]) {
    const program = spawnRealCli(join(cwd, name), [], { cwd });
    const events: unknown[] = [];
    program.onStderrData((chunk) => events.push(chunk));
    expect(await exitOf(program)).toBeUndefined();
    expect(events, name).toEqual([expect.stringMatching(/^spawn .* failed: ./s)]);
  }
});

// In the "darwin" row the group signal throws, so the plain kill follows. Without a pid there is
// no group to address.
it.each([
  ["linux", 7, false, ["group 7"]],
  ["darwin", 7, true, ["group 7", "plain"]],
  ["win32", 7, false, ["taskkill 7"]],
  ["linux", undefined, false, ["plain"]],
] as const)("ends a process tree on %s (pid %s, refused: %s)", (platform, pid, isRefused, expected) => {
  const done: string[] = [];
  const attempt = (name: string) => {
    done.push(name);
    if (isRefused) throw new Error("ESRCH");
  };
  treeKillDispatch({
    platform,
    pid,
    taskkill: (id) => attempt(`taskkill ${id}`),
    groupKill: (id) => attempt(`group ${id}`),
    plainKill: () => void done.push("plain"),
  });
  expect(done).toEqual(expected);
});
