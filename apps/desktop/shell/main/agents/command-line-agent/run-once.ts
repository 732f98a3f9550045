import { type ChildProcess, execFile } from "node:child_process";
import { programCall } from "./program-call";

export interface FinishedRun {
  stdout: string;
  stderr: string;
  /** Absent when the program ended by itself with exit code 0. */
  failure?: {
    message: string;
    /** The exit code, or the system's word for why the program could not be started, such as "ENOENT". */
    code?: string | number;
    /** The limit ran out, or somebody ended it. */
    wasKilled: boolean;
    hasTimedOut: boolean;
  };
}

/** One short run of a program. It never fails; how the run ended is told in the answer. */
export function runOnce(program: string, args: readonly string[], limitMs: number, cwd?: string): Promise<FinishedRun> {
  return new Promise((resolve) => {
    let hasTimedOut = false;
    try {
      const { file, args: given, ...quoting } = programCall(program, args);
      const child = execFile(file, given, { cwd, windowsHide: true, ...quoting }, (error, stdout, stderr) => {
        clearTimeout(limit);
        process.off("exit", endWithThisProcess);
        if (!error) return resolve({ stdout, stderr });
        const { message, code, killed, signal } = error;
        const wasKilled = Boolean(killed || signal || hasTimedOut);
        resolve({ stdout, stderr, failure: { message, code: code ?? undefined, wasKilled, hasTimedOut } });
      });
      const endWithThisProcess = () => child.kill("SIGKILL");
      process.on("exit", endWithThisProcess);
      const limit = setTimeout(() => {
        hasTimedOut = true;
        endForGood(child);
      }, limitMs);
      // A program that reads its input to the end would otherwise run into the limit.
      child.stdin?.on("error", () => undefined).end();
    } catch (error) {
      // A file that is no program, or a path that no system takes, is refused before anything starts.
      const { message, code } = error as NodeJS.ErrnoException;
      resolve({ stdout: "", stderr: "", failure: { message, code, wasKilled: false, hasTimedOut } });
    }
  });
}

/** Also a program that ignores polite signals, or left something running that holds its pipes. */
function endForGood(child: ChildProcess): void {
  child.stdout?.destroy();
  child.stderr?.destroy();
  if (process.platform === "win32") endWindowsTree(child);
  else child.kill("SIGKILL");
}

export function endWindowsTree(child: ChildProcess): void {
  const args = ["/PID", String(child.pid), "/T", "/F"];
  execFile("taskkill", args, { windowsHide: true }, (error) => error && child.kill());
}
