/** One process of the agent, lent to a turn. What is set or written here concerns the process of the moment. */
export interface TurnSession {
  /** Hashes of the segments that the process has been told already. */
  readonly seenHashes: readonly string[];
  readonly exited: boolean;
  /** Puts a fresh process in the place of this one. */
  restart(): Promise<void>;
  writeLine(line: string): Promise<void>;
  /** Lines that arrive while nobody listens are dropped. */
  setLineTap(tap: ((line: string) => void) | undefined): void;
  setStderrTap(tap: ((chunk: string) => void) | undefined): void;
  /** Called at once when the process has already gone. A process that was ended by a signal has no exit code. */
  setExitObserver(observer: ((exitCode: number | undefined) => void) | undefined): void;
  commitSeenHashes(hashes: readonly string[]): void;
  /** Ends the process; the next turn of the conversation gets a fresh one. */
  invalidate(reason: string): void;
}

export interface Timer {
  clear(): void;
}
export type SetTimer = (fire: () => void, ms: number) => Timer;
