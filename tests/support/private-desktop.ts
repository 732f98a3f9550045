import { type ChildProcessByStdio, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { onTestFinished, vi } from "vitest";

/** For the title of a skipped test: what this machine lacks for it, or nothing. */
export function missingPrograms(...programs: string[]): string {
  const missing = programs.filter((program) => spawnSync("which", [program]).status !== 0);
  return missing.length > 0 ? ` (not installed: ${missing.join(", ")})` : "";
}

/** Until the test ends, programs find an empty home folder in place of the real one. */
export async function usePrivateHome(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), "tessary-home-"));
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await rm(home, { recursive: true, force: true, maxRetries: 5 });
  });
  for (const name of ["HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"]) {
    vi.stubEnv(name, home);
  }
  return home;
}

/** A message bus that only the test's own programs are on. */
export async function usePrivateBus(): Promise<void> {
  const bus = startForTest("dbus-run-session", ["--", "sh", "-c", 'echo "$DBUS_SESSION_BUS_ADDRESS"; exec sleep 600']);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", await firstOutput(bus));
}

/** A screen that nobody sees. */
export async function usePrivateScreen(): Promise<void> {
  const screen = startForTest("Xvfb", ["-displayfd", "1", "-screen", "0", "1280x900x24", "-nolisten", "tcp"]);
  vi.stubEnv("DISPLAY", `:${await firstOutput(screen)}`);
}

/** Runs until the test ends. */
export function startForTest(program: string, args: string[]): ChildProcessByStdio<Writable, Readable, null> {
  const child = spawn(program, args, { stdio: ["pipe", "pipe", "ignore"], detached: true });
  onTestFinished(async () => {
    if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
    process.kill(-child.pid, "SIGKILL"); // with all that it started
    await once(child, "exit");
  });
  return child;
}

export async function firstOutput(child: { stdout: Readable }): Promise<string> {
  const [chunk] = await once(child.stdout, "data");
  return String(chunk).trim();
}
