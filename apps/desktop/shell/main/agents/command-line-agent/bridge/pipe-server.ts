import { randomUUID } from "node:crypto";
import { createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { posix } from "node:path";
import { isRecord, parseJson } from "@tessary/shared-contracts";
import { readLines } from "../read-lines";

/** The most bytes that the path of a socket has on every platform. Longer ones are cut without a word. */
const LONGEST_SOCKET_PATH = 103;

/** Where the tool server of one session finds the application. Nobody can guess it. */
export function bridgePipeName(platform: NodeJS.Platform = process.platform, temporaryFolder = tmpdir()): string {
  const name = `brimel-agy-bridge-${randomUUID()}`;
  if (platform === "win32") return `\\\\.\\pipe\\${name}`;
  const path = posix.join(temporaryFolder, `${name}.sock`);
  return Buffer.byteLength(path) > LONGEST_SOCKET_PATH ? `/tmp/${name}.sock` : path;
}

export type Frame = Record<string, unknown> & { op: string };
export type SendFrame = (frame: object) => void;

export interface PipeTalk {
  token: string;
  warn(message: string): void;
  onHello(): void;
  /** Only from a connection that has shown the token. */
  onFrame(frame: Frame, send: SendFrame): void;
}

/** Listens to nobody yet. */
export function createPipeServer(talk: PipeTalk): Server {
  return createServer((connection) => serveConnection(connection, talk));
}

function serveConnection(connection: Socket, { token, warn, onHello, onFrame }: PipeTalk): void {
  let isGreeted = false;
  let isClosed = false;
  const send: SendFrame = (frame) => {
    if (connection.writable) connection.write(`${JSON.stringify(frame)}\n`);
  };

  function takeLine(line: string): void {
    if (isClosed || !line.trim()) return;
    const frame = parseJson(line);
    if (frame === undefined) warn("坏管道帧忽略");
    if (!isFrame(frame)) return;
    if (frame.op === "hello" && frame.token === token) {
      isGreeted = true;
      onHello();
      send({ op: "welcome", ok: true });
    } else if (frame.op === "hello") {
      isClosed = true;
      send({ op: "welcome", ok: false, error: "token mismatch" });
      connection.end();
    } else if (isGreeted) {
      onFrame(frame, send);
    } else {
      isClosed = true;
      connection.destroy();
    }
  }

  // The other end may go at any time, which its calls survive.
  const lines = readLines(takeLine, () => connection.destroy());
  connection.on("data", lines.push).on("error", () => undefined);
}

function isFrame(value: unknown): value is Frame {
  return isRecord(value) && typeof value.op === "string";
}

/** Done when the pipe can be reached. */
export function listen(server: Server, pipeName: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject).once("close", () => reject(new Error("the pipe was closed")));
    server.listen(pipeName, resolve);
  });
}
