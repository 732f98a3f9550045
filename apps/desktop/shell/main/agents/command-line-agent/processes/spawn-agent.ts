import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import { programCall } from "../program-call";
import { readLines } from "../read-lines";
import { endWindowsTree } from "../run-once";
import type { AgentProcess, AgyPoolDeps, SpawnOptions } from "./agent-process";

/** How long the pipes of a program that has gone may stay open, held by something that it left running. */
const OPEN_PIPES_MS = 2000;
/** Longer than that, so that an exit is always heard of first. */
const REFUSED_INPUT_MS = 3000;

/** It does not throw: a program that cannot start exits at once. */
export function spawnRealCli(executable: string, args: readonly string[], { cwd, env }: SpawnOptions): AgentProcess {
  const lineReceivers: ((line: string) => void)[] = [];
  const errorReceivers: ((chunk: string) => void)[] = [];
  const exitReceivers: ((exitCode: number | undefined) => void)[] = [];
  let exit: { code: number | undefined } | undefined;

  const reportExit = (code: number | undefined) => {
    if (exit) return;
    exit = { code };
    for (const receive of exitReceivers.splice(0)) receive(code);
  };
  const reportFailedStart = (error: unknown) => {
    if (exit) return;
    for (const receive of errorReceivers) receive(`spawn ${executable} failed: ${errorMessage(error)}`);
    reportExit(undefined);
  };

  const child = startProgram();
  if (child) listenTo(child);

  function startProgram(): ChildProcessWithoutNullStreams | undefined {
    try {
      const { file, args: given, ...quoting } = programCall(executable, args);
      return spawn(file, given, {
        ...quoting,
        cwd,
        env: env && { ...process.env, ...env },
        stdio: "pipe",
        windowsHide: true,
        // A group of its own, which one signal ends as a whole.
        detached: process.platform !== "win32",
      });
    } catch (error) {
      // A file that is no program is refused at once, but whoever wants to hear of it is not listening yet.
      setImmediate(reportFailedStart, error);
      return undefined;
    }
  }

  function listenTo(program: ChildProcessWithoutNullStreams): void {
    const { stdin, stdout, stderr } = program;
    const passOn = (line: string) => {
      for (const receive of lineReceivers) receive(line);
    };
    const lines = readLines(passOn, () => {
      for (const receive of errorReceivers) receive("The agent was ended: it wrote one line without an end.\n");
      kill();
    });
    stdout.on("data", lines.push).on("end", lines.end);
    stderr.setEncoding("utf8").on("data", (chunk: string) => {
      for (const receive of errorReceivers) receive(chunk);
    });
    // Writing to a program that has gone must not end this process.
    stdin.on("error", () => undefined);
    program.on("error", (error) => {
      if (program.pid === undefined) reportFailedStart(error);
    });
    program.on("exit", () => {
      const closePipes = () => {
        stdout.destroy();
        stderr.destroy();
      };
      setTimeout(closePipes, OPEN_PIPES_MS).unref();
    });
    program.on("close", (code) => reportExit(code ?? undefined));
  }

  const onExit: AgentProcess["onExit"] = (receiver) => {
    if (exit) receiver(exit.code);
    else exitReceivers.push(receiver);
  };
  const hasExited = () => !child || exit !== undefined || child.exitCode !== null || child.signalCode !== null;

  function kill(): void {
    if (!child || hasExited()) return;
    treeKillDispatch({
      platform: process.platform,
      pid: child.pid,
      taskkill: () => endWindowsTree(child),
      groupKill: (pid) => process.kill(-pid, "SIGTERM"),
      plainKill: () => child.kill(),
    });
  }

  return {
    writeLine: (line) =>
      new Promise((resolve, reject) => {
        // Later than the exit, which tells the reason. A program may also close its input and live on.
        const refuse = (error: Error) => {
          onExit(() => reject(error));
          setTimeout(() => reject(error), REFUSED_INPUT_MS).unref();
        };
        if (!child) return refuse(new Error("the program has not started"));
        const wasTaken = child.stdin.write(`${line}\n`, (error) => (error ? refuse(error) : resolve()));
        if (wasTaken) resolve();
      }),
    endStdin: () => void child?.stdin.end(),
    kill,
    onStdoutLine: (receiver) => void lineReceivers.push(receiver),
    onStderrData: (receiver) => void errorReceivers.push(receiver),
    onExit,
    hasExited,
  };
}

export interface TreeKill {
  platform: NodeJS.Platform;
  pid: number | undefined;
  taskkill(pid: number): void;
  groupKill(pid: number): void;
  plainKill(): void;
}

/** Ends a program together with what it started, as far as the platform can. */
export function treeKillDispatch({ platform, pid, taskkill, groupKill, plainKill }: TreeKill): void {
  try {
    if (pid === undefined) plainKill();
    else if (platform === "win32") taskkill(pid);
    else groupKill(pid);
  } catch {
    plainKill();
  }
}

export function defaultAgyPoolDeps(): AgyPoolDeps {
  return {
    spawn: spawnRealCli,
    mkdtemp: (prefix) => mkdtemp(join(tmpdir(), prefix)),
    removeDir: (dir) => rm(dir, { recursive: true, force: true }),
    now: Date.now,
    setTimer(fire, ms) {
      const timer = setTimeout(fire, ms).unref();
      return { clear: () => clearTimeout(timer) };
    },
    // The notice that the text agent fell back is read from the console, so warnings go there as one text.
    warn: (message) => console.warn(message),
    info(message) {
      if (process.env.BRIMEL_PROTOCOL_DEBUG) console.info(message);
    },
  };
}
