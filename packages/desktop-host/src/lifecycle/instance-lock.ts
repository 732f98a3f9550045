import { createHash } from "node:crypto";
import { mkdirSync, rmSync, statSync } from "node:fs";
import { createConnection, createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { InstanceLock } from "./app-lifecycle";

/** Longer than an application that is leaving needs to end its browser and to finish its last work. */
const PATIENCE_MS = 15_000;

/** A start takes its turn for some milliseconds. One this old was left by a start that was killed meanwhile. */
const DEAD_TURN_MS = 5_000;

/**
 * The lock is a socket: the system drops it with the process that listens, so nobody has to guess whether a process
 * number in a file is still the right one. Only the socket's name can stay behind, and is then taken over.
 */
export function createInstanceLock(userDataDir: string): InstanceLock & { isOurs(): boolean } {
  const address = lockAddress(userDataDir);
  let server: Server | undefined;

  return {
    isOurs: () => server !== undefined,
    async take(onSecondStart) {
      mkdirSync(userDataDir, { recursive: true });
      for (;;) {
        server = await inTurn(join(userDataDir, "instance.turn"), async () => {
          if (await isHeld(address)) return undefined;
          // A killed process leaves its name behind, while a pipe goes with it.
          if (process.platform !== "win32") rmSync(address, { force: true });
          return listen(address, (caller) => {
            caller.on("error", () => caller.destroy());
            // A caller who only looks says nothing.
            caller.once("data", () => onSecondStart(() => caller.end("here")));
          });
        });
        if (server) return "first";
        if (await holderAnswers(address)) return "already-running";
      }
    },
    isHeldElsewhere: async () => server === undefined && isHeld(address),
  };
}

/**
 * Between the look at a dead name and the new lock in its place, another start could lose its own: it would be taken for
 * the dead one. So only one start at a time looks and takes.
 */
async function inTurn<T>(turn: string, take: () => Promise<T>): Promise<T> {
  while (!beginTurn(turn)) await delay(5);
  try {
    return await take();
  } finally {
    endTurn(turn);
  }
}

function beginTurn(turn: string): boolean {
  try {
    mkdirSync(turn);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    const begun = statSync(turn, { throwIfNoEntry: false })?.mtimeMs;
    // The clock may have been set back meanwhile.
    if (begun !== undefined && Math.abs(Date.now() - begun) > DEAD_TURN_MS) endTurn(turn);
    return false;
  }
}

const endTurn = (turn: string) => rmSync(turn, { recursive: true, force: true });

function isHeld(address: string): Promise<boolean> {
  const line = createConnection(address);
  return new Promise<boolean>((resolve) => {
    line.once("connect", () => resolve(true)).once("error", () => resolve(false));
  }).finally(() => line.destroy());
}

function lockAddress(userDataDir: string): string {
  const short = `tessary-${createHash("sha256").update(userDataDir).digest("hex").slice(0, 16)}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${short}`;
  const beside = join(userDataDir, "instance.lock");
  // The system cuts the names of sockets at about a hundred bytes.
  return Buffer.byteLength(beside) < 100 ? beside : join(tmpdir(), `${short}.lock`);
}

function listen(address: string, onCaller: (caller: Socket) => void): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer(onCaller);
    server.on("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(undefined) : reject(error),
    );
    server.listen(address, () => resolve(server.unref()));
  });
}

/** False where the holder ended without showing a window. */
function holderAnswers(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const line = createConnection(address);
    const settle = (answers: boolean) => {
      resolve(answers);
      line.destroy();
    };
    line.setTimeout(PATIENCE_MS, () => settle(true));
    line.once("connect", () => line.write("show"));
    line.once("data", () => settle(true));
    line.once("error", () => settle(false));
    line.once("close", () => settle(false));
  });
}
