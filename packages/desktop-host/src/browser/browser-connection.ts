import type { Readable, Writable } from "node:stream";
import type { Stop } from "../platform";
import type { ProtocolCalls, ProtocolEvents } from "./protocol";

/** One end of the conversation with the browser: the browser as a whole, or one of its pages. */
export interface BrowserSession {
  send<Method extends keyof ProtocolCalls>(
    method: Method,
    ...params: Parameters<ProtocolCalls[Method]>
  ): Promise<ReturnType<ProtocolCalls[Method]>>;
  /** Like `send`. In the message `inserted` takes the place of `INSERTED`: a text that was escaped elsewhere. */
  sendWith<Method extends keyof ProtocolCalls>(
    inserted: Uint8Array,
    method: Method,
    ...params: Parameters<ProtocolCalls[Method]>
  ): Promise<ReturnType<ProtocolCalls[Method]>>;
  on<Event extends keyof ProtocolEvents>(event: Event, listener: (params: ProtocolEvents[Event]) => void): Stop;
}

export const INSERTED = "<inserted>";

export interface BrowserConnection extends BrowserSession {
  attach(targetId: string): Promise<BrowserSession>;
  /** Settles when the browser has hung up; everything still under way has been rejected then. */
  readonly closed: Promise<void>;
}

/** The browser hangs up on a message of more than 100 MB. */
const LONGEST_MESSAGE_BYTES = 100 * 1024 * 1024;

interface PendingCall {
  method: string;
  sessionId: string | undefined;
  resolve(result: never): void;
  reject(error: Error): void;
}

interface IncomingMessage {
  id?: number;
  method?: string;
  sessionId?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
}

/** Speaks with a browser over its two pipes: JSON texts, each ended by a NUL byte. */
export function connectToBrowser(commands: Writable, answers: Readable): BrowserConnection {
  const calls = new Map<number, PendingCall>();
  const listeners = new Map<string, Set<(params: never) => void>>();
  let lastCall = 0;
  let isClosed = false;

  const transmit = (method: string, sessionId: string | undefined, message: (id: number) => string | Buffer) => {
    if (isClosed) return Promise.reject(hungUp(method));
    const id = ++lastCall;
    const text = message(id);
    if (text.length * 3 > LONGEST_MESSAGE_BYTES && Buffer.byteLength(text) >= LONGEST_MESSAGE_BYTES) {
      return Promise.reject(new Error(`${method}: too long for the browser`));
    }
    return new Promise<never>((resolve, reject) => {
      calls.set(id, { method, sessionId, resolve, reject });
      commands.write(text);
    });
  };

  const session = (sessionId?: string): BrowserSession => ({
    send: (method, ...[params]) =>
      transmit(method, sessionId, (id) => `${JSON.stringify({ id, method, params, sessionId })}\0`),
    sendWith: (inserted, method, ...[params]) =>
      transmit(method, sessionId, (id) => {
        const [before = "", after = ""] = JSON.stringify({ id, method, params, sessionId }).split(INSERTED);
        return Buffer.concat([Buffer.from(before), inserted, Buffer.from(`${after}\0`)]);
      }),
    on(event, listener) {
      const key = listenerKey(event, sessionId);
      const heard = listeners.get(key) ?? new Set();
      listeners.set(key, heard.add(listener));
      return () => heard.delete(listener);
    },
  });

  const rejectCalls = (concerned: (call: PendingCall) => boolean, reason: (method: string) => Error) => {
    for (const [id, call] of calls) {
      if (!concerned(call)) continue;
      calls.delete(id);
      call.reject(reason(call.method));
    }
  };

  const receive = (message: IncomingMessage) => {
    if (message.id !== undefined) {
      const call = calls.get(message.id);
      calls.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result as never);
      return;
    }
    // The browser leaves the calls to a page that is gone without an answer.
    const lostSession =
      message.method === "Inspector.targetCrashed"
        ? message.sessionId
        : message.method === "Target.detachedFromTarget" && message.params?.sessionId;
    if (lostSession) rejectCalls((call) => call.sessionId === lostSession, pageGone);
    for (const listener of [...(listeners.get(listenerKey(message.method ?? "", message.sessionId)) ?? [])]) {
      listener(message.params as never);
    }
  };

  const closed = new Promise<void>((resolve) => {
    const hangUp = () => {
      if (isClosed) return;
      isClosed = true;
      rejectCalls(() => true, hungUp);
      resolve();
    };
    for (const pipe of [commands, answers]) pipe.on("close", hangUp).on("error", hangUp);
    answers.on("end", hangUp);
  });
  answers.on(
    "data",
    splitAtNul((text) => receive(JSON.parse(text))),
  );

  return {
    ...session(),
    closed,
    async attach(targetId) {
      const { sessionId } = await session().send("Target.attachToTarget", { targetId, flatten: true });
      return session(sessionId);
    },
  };
}

/** Joins the pieces in which a pipe hands out its data; a long text is copied once. */
function splitAtNul(take: (text: string) => void): (chunk: Buffer) => void {
  let begun: Buffer[] = [];
  return (chunk) => {
    let from = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      const text = Buffer.concat([...begun, chunk.subarray(from, end)]).toString("utf8");
      begun = [];
      from = end + 1;
      take(text);
    }
    if (from < chunk.length) begun.push(chunk.subarray(from));
  };
}

const listenerKey = (event: string, sessionId = "") => `${sessionId} ${event}`;
const hungUp = (method: string) => new Error(`${method}: the browser has ended`);
const pageGone = (method: string) => new Error(`${method}: the page is gone`);
