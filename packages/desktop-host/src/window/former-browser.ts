import { execFile } from "node:child_process";
import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import { textEncoding } from "../text-encoding";

/** On a busy machine a browser needs seconds to end after the application that started it was killed. */
const PATIENCE_MS = 10_000;
const LOOK_EVERY_MS = 50;

/**
 * Waits until no browser uses the profile any more. One that is still ending would take our start over and end with it, or
 * write its own state into the profile after we have prepared it. Whoever comes here owns the profile.
 */
export async function formerBrowserEnded(profileDir: string, signal?: AbortSignal): Promise<void> {
  if (!hasLock(profileDir)) return;
  const env = { ...process.env, ...textEncoding() };
  const giveUp = Date.now() + PATIENCE_MS;
  for (;;) {
    const browsers = await browsersOn(profileDir, env);
    if (browsers.length === 0) return;
    if (Date.now() > giveUp) for (const pid of browsers) killIfThere(pid);
    await delay(LOOK_EVERY_MS, undefined, { signal });
  }
}

/** After a good end there is none. Windows has another kind of lock, which ends with its browser. */
function hasLock(profileDir: string): boolean {
  try {
    return readlinkSync(join(profileDir, "SingletonLock")) !== "";
  } catch {
    return false;
  }
}

/** The browser and its helpers, which all name their profile. */
async function browsersOn(profileDir: string, env: NodeJS.ProcessEnv): Promise<number[]> {
  const columns = ["-A", "-ww", "-o", "pid=,stat=,command="];
  const options = { env, maxBuffer: 64 * 1024 * 1024 };
  // A system without the program cannot tell us, and the start is tried as it is.
  const { stdout } = await promisify(execFile)("ps", columns, options).catch(() => ({ stdout: "" }));
  return stdout.split("\n").flatMap((line) => {
    const [, pid, state = ""] = /^\s*(\d+)\s+(\S+)/.exec(line) ?? [];
    const isDead = state.startsWith("Z");
    return !isDead && `${line} `.includes(` --user-data-dir=${profileDir} `) ? [Number(pid)] : [];
  });
}

function killIfThere(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has just ended.
  }
}
