/*
 * Carries tool calls over a local socket, one JSON object per line, and matches results to calls
 * by id. The first use connects and sends the token; whatever is asked before the welcome waits in
 * a queue and goes out in order afterwards. However the connection ends, `forgetPipe` settles both
 * the calls already sent and those still queued, so that no promise is left hanging, and
 * `shutDown` receives a code for the reason.
 */
import { connect, type Socket } from "node:net";
import { errorMessage, isRecord, parseJson } from "@tessary/shared-contracts";
import { readLines } from "../shell/main/agents/command-line-agent/read-lines";

export interface CallResult {
  ok: boolean;
  output?: unknown;
  error?: unknown;
}

export interface PipeClientOptions {
  /** Without a path nothing is ever connected, and every call fails. */
  pipePath: string | undefined;
  token: string | undefined;
  welcomeTimeoutMs: number;
  log(...parts: unknown[]): void;
  /** The connection has gone, and with it the reason to run. */
  shutDown(exitCode: number): void;
}

export const EXIT_CODES = { inputEnded: 0, refused: 4, pipeClosed: 5, noWelcome: 6 } as const;

/** The way to the application, which runs the tools. It is opened by the first call, and never a second time. */
export function createPipeClient({ pipePath, token, welcomeTimeoutMs, log, shutDown }: PipeClientOptions) {
  let connection: Socket | undefined;
  let isGreeted = false;
  // Never reset: from here on `ensurePipe` opens nothing and each further call fails at once.
  let isOver = false;
  let welcomeTimer: NodeJS.Timeout | undefined;
  let lastCallId = 0;
  // Calls that have been sent, by id. Those that still wait for the welcome are in `readyQueue`
  // and have no id yet.
  const waitingCalls = new Map<unknown, (result: CallResult) => void>();
  let readyQueue: ((isReady: boolean) => void)[] = [];

  const send = (frame: object) => connection?.write(`${JSON.stringify(frame)}\n`);

  function ensurePipe(): void {
    if (connection || isOver || !pipePath) return;
    try {
      connection = connect(pipePath);
    } catch (error) {
      log("pipe connect failed:", errorMessage(error));
      return;
    }
    connection
      .on("connect", () => {
        send({ op: "hello", token });
        welcomeTimer = setTimeout(() => {
          log("bridge pipe welcome timeout after", `${welcomeTimeoutMs}ms`);
          forgetPipe();
          // The socket destroyed above will still emit "close", which calls `shutDown` again with
          // another code. The receiver has to keep the first one.
          shutDown(EXIT_CODES.noWelcome);
        }, welcomeTimeoutMs);
      })
      .on("data", readLines(takeFrame).push)
      .on("error", (error) => {
        log("pipe error:", errorMessage(error));
        // No exit is asked for here, because "close" follows an error and does that.
        forgetPipe();
      })
      .on("close", () => {
        forgetPipe();
        shutDown(EXIT_CODES.pipeClosed);
      });
  }

  function takeFrame(line: string): void {
    const frame = parseJson(line);
    if (!isRecord(frame)) return;
    if (frame.op === "welcome") takeWelcome(frame.ok === true);
    if (frame.op === "result") {
      const settle = waitingCalls.get(frame.id);
      // Removed before it is settled, so a repeated result finds nothing and is ignored, as is one
      // with an unknown id.
      waitingCalls.delete(frame.id);
      settle?.({ ok: frame.ok === true, output: frame.output, error: frame.error });
    }
  }

  function takeWelcome(isWelcome: boolean): void {
    clearTimeout(welcomeTimer);
    isGreeted = isWelcome;
    if (isWelcome) {
      callBack(true);
    } else {
      log("bridge rejected handshake");
      forgetPipe();
      shutDown(EXIT_CODES.refused);
    }
  }

  function callBack(isReady: boolean): void {
    // The queue is swapped out before the callbacks run, so one that queues again lands in the new
    // list and not in this loop.
    const callbacks = readyQueue;
    readyQueue = [];
    for (const callback of callbacks) callback(isReady);
  }

  function forgetPipe(): void {
    clearTimeout(welcomeTimer);
    connection?.destroy();
    connection = undefined;
    isGreeted = false;
    // Set before anybody is told, so that a caller who reacts by calling again cannot open a new
    // connection.
    isOver = true;
    // This may run twice, on "error" and then on "close"; the second time both collections are
    // empty and nobody is settled again.
    const calls = [...waitingCalls.values()];
    waitingCalls.clear();
    for (const settle of calls) settle({ ok: false, error: "bridge pipe closed" });
    callBack(false);
  }

  function whenPipeReady(callback: (isReady: boolean) => void): void {
    ensurePipe();
    if (!connection) callback(false);
    else if (isGreeted) callback(true);
    else readyQueue.push(callback);
  }

  return {
    /** There is no time limit: a chapter may take half an hour to write. */
    pipeCall: (toolId: string, args: unknown): Promise<CallResult> =>
      new Promise((resolve) => {
        whenPipeReady((isReady) => {
          if (!isReady) return resolve({ ok: false, error: "bridge pipe unavailable" });
          const id = ++lastCallId;
          waitingCalls.set(id, resolve);
          send({ op: "call", id, toolId, arguments: args });
        });
      }),
    /** Dropped when the application cannot be reached. */
    notify: (frame: object) => whenPipeReady((isReady) => void (isReady && send(frame))),
    // The waiting calls are not settled here but by the "close" event that follows.
    destroy: () => void connection?.destroy(),
  };
}
