import { createHash } from "node:crypto";
import { mkdirSync, renameSync, rmSync, statSync } from "node:fs";
import { createConnection, createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { InstanceLock } from "./app-lifecycle";

/** Longer than an application that is leaving needs to end its browser and to finish its last work. */
const PATIENCE_MS = 15_000;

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
        server = await listen(address, (caller) => {
          caller.on("error", () => caller.destroy());
          // A caller who only looks says nothing.
          caller.once("data", () => onSecondStart(() => caller.end("here")));
        });
        if (server) return "first";
        const name = nameTag(address);
        const holder = await callHolder(address);
        if (holder === "answers") return "already-running";
        if (holder === "gone") removeName(address, name);
      }
    },
    async isHeldElsewhere() {
      if (server) return false;
      const line = createConnection(address);
      return new Promise((resolve) => {
        line.once("connect", () => resolve(true)).once("error", () => resolve(false));
      }).finally(() => line.destroy()) as Promise<boolean>;
    },
  };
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

/** "left" means that the holder was there and ended without showing a window. */
function callHolder(address: string): Promise<"answers" | "left" | "gone"> {
  return new Promise((resolve) => {
    const line = createConnection(address);
    let reached = false;
    const settle = (answer: "answers" | "left" | "gone") => {
      resolve(answer);
      line.destroy();
    };
    line.setTimeout(PATIENCE_MS, () => settle("answers"));
    line.once("connect", () => {
      reached = true;
      line.write("show");
    });
    line.once("data", () => settle("answers"));
    line.once("error", () => settle(reached ? "left" : "gone"));
    line.once("close", () => settle("left"));
  });
}

/** Tells one socket's name from a later one at the same place, which may well get the same file number. */
function nameTag(address: string): string | undefined {
  const found = statSync(address, { throwIfNoEntry: false, bigint: true });
  return found && `${found.ino} ${found.mtimeNs}`;
}

/**
 * Two starts can find the same dead name at once. Moving it aside first shows the slower one that it has caught the
 * quicker one's new lock, and it puts that back.
 */
function removeName(address: string, deadName: string | undefined): void {
  const aside = `${address}.${process.pid}`;
  try {
    renameSync(address, aside);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return; // The other start was quicker.
    throw error;
  }
  if (nameTag(aside) === deadName) rmSync(aside, { force: true });
  else renameSync(aside, address);
}
