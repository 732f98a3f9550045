import type { SetTimer } from "../turn/turn-session";

/** A running program of the agent. Receivers are called in the order in which they were added. */
export interface AgentProcess {
  /** Done when the pipe has taken the line and its line feed. */
  writeLine(line: string): Promise<void>;
  endStdin(): void;
  /** Ends the program and everything that it started. */
  kill(): void;
  onStdoutLine(receiver: (line: string) => void): void;
  onStderrData(receiver: (chunk: string) => void): void;
  /** Called once, or at once when the program has gone. One that was ended by a signal, or never started, has no code. */
  onExit(receiver: (exitCode: number | undefined) => void): void;
  hasExited(): boolean;
}

export interface SpawnOptions {
  cwd: string;
  /** Laid over the environment of this process. */
  env?: Readonly<Record<string, string>>;
}

/** What the pool needs of the machine. */
export interface AgyPoolDeps {
  spawn(executable: string, args: readonly string[], options: SpawnOptions): AgentProcess;
  /** Makes an empty folder whose name begins with the prefix, and answers its path. */
  mkdtemp(prefix: string): Promise<string>;
  removeDir(dir: string): Promise<void>;
  /** Milliseconds. */
  now(): number;
  setTimer: SetTimer;
  warn?: (message: string) => void;
  info?: (message: string) => void;
  onCommitSeenHashes?: (hashes: readonly string[]) => void;
}
