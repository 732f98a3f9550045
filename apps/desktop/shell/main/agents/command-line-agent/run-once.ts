import { execFile } from "node:child_process";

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
  };
}

/** One short run of a program, without a shell. It never fails; how the run ended is told in the answer. */
export function runOnce(file: string, args: readonly string[], limitMs: number, cwd?: string): Promise<FinishedRun> {
  return new Promise((resolve) => {
    const options = { cwd, timeout: limitMs, windowsHide: true };
    try {
      const child = execFile(file, args, options, (error, stdout, stderr) => {
        if (!error) return resolve({ stdout, stderr });
        const { message, code, killed, signal } = error;
        resolve({
          stdout,
          stderr,
          failure: { message, code: code ?? undefined, wasKilled: Boolean(killed || signal) },
        });
      });
      // A program that reads its input to the end would otherwise run into the limit.
      child.stdin?.on("error", () => undefined).end();
    } catch (error) {
      // A file that is no program, or a path that no system takes, is refused before anything starts.
      const { message, code } = error as NodeJS.ErrnoException;
      resolve({ stdout: "", stderr: "", failure: { message, code, wasKilled: false } });
    }
  });
}
