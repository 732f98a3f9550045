import type { PageWire } from "../../page-wire";
import type { addItems, cutIntoParts, FromPage, ItemsAhead, ToPage } from "../wire-messages";

export interface PageEnd {
  wire: Omit<PageWire, "pathForFile">;
  /** Whether the page would hear a push. */
  isListening(): boolean;
  post(message: FromPage): void;
  /** The absolute paths of these files, in their order. */
  askPaths(files: File[]): Promise<string[]>;
  /** The main process hands its messages over here, cut into parts. */
  receive(part: string, isLast: boolean): void;
  /** The main process fetches the files whose paths it was asked for. */
  fileAsked(id: number, index: number): File | undefined;
}

/**
 * The page's end of the wire to the main process. It runs inside the page, ahead of the page's own code: only its source
 * gets there, so it uses nothing from outside but its parameters.
 */
export function openWire(
  hand: (text: string) => void,
  cut: typeof cutIntoParts,
  partLength: number,
  add: typeof addItems,
  platform: string,
): PageEnd {
  // Page code may replace these later; the wire keeps the real ones.
  const { parse, stringify } = JSON;
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  /** By the request that they answer. */
  const itemsAhead = new Map<number, ItemsAhead[]>();
  const textsAhead = new Map<number, string>();
  const filesAsked = new Map<number, { files: File[]; resolve(paths: string[]): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  /** What came for page code that is still being loaded, by channel. */
  const early = new Map<string, unknown[]>();
  addEventListener("load", () => early.clear(), { once: true });
  let lastId = 0;
  let begun: string[] = [];

  /** Parts of long messages, and whatever was sent after them. The author can type between two of them. */
  const waiting: string[] = [];
  const turn = new MessageChannel();
  const handNext = () => {
    const part = waiting.shift();
    if (part !== undefined) hand(part);
    if (waiting.length > 0) turn.port2.postMessage(undefined);
  };
  turn.port1.onmessage = handNext;
  addEventListener("pagehide", () => {
    for (const part of waiting.splice(0)) hand(part);
  });

  const post = (message: FromPage) => {
    const parts = cut(stringify(message), partLength);
    const last = parts.pop();
    const isFirst = waiting.length === 0;
    waiting.push(...parts.map((part) => `+${part}`), `.${last}`);
    if (isFirst) handNext();
  };

  const tell = (listener: (payload: unknown) => void, payload: unknown) => {
    try {
      listener(payload);
    } catch (error) {
      reportError(error);
    }
  };

  const take = (message: ToPage) => {
    if (message.kind === "push") {
      const { channel, payload } = message;
      const heard = listeners.get(channel);
      if (!heard && document.readyState !== "complete") early.set(channel, [...(early.get(channel) ?? []), payload]);
      for (const listener of [...(heard ?? [])]) tell(listener, payload);
    } else if (message.kind === "paths") {
      filesAsked.get(message.id)?.resolve(message.paths);
      filesAsked.delete(message.id);
    } else if (message.kind === "items") {
      const ahead = itemsAhead.get(message.id) ?? [];
      ahead.push(message);
      itemsAhead.set(message.id, ahead);
    } else if (message.kind === "text") {
      textsAhead.set(message.id, (textsAhead.get(message.id) ?? "") + message.text);
    } else {
      const call = calls.get(message.id);
      calls.delete(message.id);
      if (message.kind === "reply") add(message.value, itemsAhead.get(message.id) ?? []);
      itemsAhead.delete(message.id);
      const text = textsAhead.get(message.id);
      textsAhead.delete(message.id);
      if (message.kind === "reply") call?.resolve(text === undefined ? message.value : text + message.value);
      else call?.reject(new Error(message.message));
    }
  };

  return {
    wire: {
      platform,
      request: (channel, args) =>
        new Promise((resolve, reject) => {
          const id = ++lastId;
          post({ kind: "request", id, channel, args: { ...args, length: args.length } });
          calls.set(id, { resolve, reject });
        }),
      send: (channel, args) => post({ kind: "send", channel, args: { ...args, length: args.length } }),
      on(channel, listener) {
        const heard = (payload: unknown) => listener(payload);
        const all = listeners.get(channel) ?? new Set();
        listeners.set(channel, all.add(heard));
        const missed = early.get(channel) ?? [];
        early.delete(channel);
        // Once the code that asked has got ready for them.
        queueMicrotask(() => {
          for (const payload of missed) if (all.has(heard)) tell(heard, payload);
        });
        return () => void all.delete(heard);
      },
    },
    isListening: () => [...listeners.values()].some((heard) => heard.size > 0),
    post,
    askPaths: (files) =>
      new Promise((resolve) => {
        const id = ++lastId;
        filesAsked.set(id, { files, resolve });
        post({ kind: "askPaths", id, count: files.length });
      }),
    receive(part, isLast) {
      begun.push(part);
      if (!isLast) return;
      const text = begun.join("");
      begun = [];
      for (const message of parse(text)) take(message);
    },
    fileAsked: (id, index) => filesAsked.get(id)?.files[index],
  };
}
