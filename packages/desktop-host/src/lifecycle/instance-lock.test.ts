/*
 * Runs the lock over real sockets or pipes, with a fresh folder for each test. Several locks
 * within one process stand for several starts, and child processes play holders that are killed or
 * about to end.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createInstanceLock } from "./instance-lock";

let userDataDir: string;
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), "tessary-lock-"));
});
afterEach(() => rmSync(userDataDir, { recursive: true }));

test("a second start shows itself to the first, a mere look does not", async () => {
  const first = createInstanceLock(userDataDir);
  const second = createInstanceLock(userDataDir);
  const onSecondStart = vi.fn((answer: () => void) => answer());
  expect(await second.isHeldElsewhere()).toBe(false);
  expect(await first.take(onSecondStart)).toBe("first");

  // The first lock answers false because it holds the socket itself; the second one connects and
  // hangs up without a word, which is why nobody is told.
  expect([await first.isHeldElsewhere(), await second.isHeldElsewhere()]).toEqual([false, true]);
  expect(onSecondStart).not.toHaveBeenCalled();
  expect(await second.take(vi.fn())).toBe("already-running");
  expect(onSecondStart).toHaveBeenCalledOnce();
});

test.skipIf(process.platform === "win32")("several starts after a killed one agree on who is first", async () => {
  const address = join(userDataDir, "instance.lock");
  // SIGKILL leaves the process no chance to remove its socket, so the name stays in the folder
  // with nobody listening.
  const killed = `require("net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))`;
  spawnSync(process.execPath, ["-e", killed, address]);
  expect(existsSync(address)).toBe(true);
  const turnOfAnother = join(userDataDir, "instance.turn");
  mkdirSync(turnOfAnother);
  // Dated to 1970, the turn is far past its five seconds, so the starts clear it away instead of
  // waiting for it.
  utimesSync(turnOfAnother, 0, 0);

  const starts = Array.from({ length: 5 }, () => createInstanceLock(userDataDir).take((answer) => answer()));
  expect((await Promise.all(starts)).sort()).toEqual([...Array(4).fill("already-running"), "first"]);
});

test("a start during the last moments of the first waits and takes over", async () => {
  // This holder accepts callers but never answers, and exits 300 ms after the first one. The
  // waiting start sees its line close without data, tries again and finds the lock free.
  const script = `
    const server = require("net").createServer((caller) => setTimeout(() => process.exit(), 300));
    server.listen(process.argv[1], () => console.log("ready"));
  `;
  const leaving = spawn(process.execPath, ["-e", script, join(userDataDir, "instance.lock")]);
  // Listened for early, since the exit comes before `take` returns and would otherwise be missed.
  const gone = once(leaving, "exit");
  await once(leaving.stdout, "data");
  expect(await createInstanceLock(userDataDir).take(vi.fn())).toBe("first");
  await gone;
});
