/** What travels between a page and the main process, always as JSON. */
export type FromPage =
  | { kind: "request"; id: number; channel: string; args: SentArguments }
  | { kind: "send"; channel: string; args: SentArguments }
  | { kind: "askPaths"; id: number; count: number }
  | { kind: "frameChanged" }
  | { kind: "navigationRefused"; url: string };

/** The next items of a list within a reply that is still to come. */
export interface ItemsAhead {
  /** The names that lead to the list. */
  place: readonly string[];
  items: unknown[];
}

export type ToPage =
  | ({ kind: "items"; id: number } & ItemsAhead)
  /** The next piece of a text whose last one is the reply. */
  | { kind: "text"; id: number; text: string }
  | { kind: "reply"; id: number; value: unknown }
  | { kind: "failure"; id: number; message: string }
  | { kind: "push"; channel: string; payload: unknown }
  | { kind: "paths"; id: number; paths: string[] };

/** Puts what came ahead of a reply into its lists. Pages get this function's source, so it uses nothing from outside. */
export function addItems(reply: unknown, ahead: readonly ItemsAhead[]): void {
  for (const { place, items } of ahead) {
    let list = reply as Record<string, unknown>;
    for (const name of place) list = list[name] as Record<string, unknown>;
    for (const item of items) (list as unknown as unknown[]).push(item);
  }
}

/** An argument that was left out stays absent this way; in a JSON list it would arrive as null. */
export type SentArguments = ArrayLike<unknown>;

/** The browser's time for one text grows faster than its length, and one of 110 MB ends it. */
export const PART_LENGTH = 64_000;

/** A page cannot answer its author while the browser takes a part from it: a few milliseconds for this many characters. */
export const PAGE_PART_LENGTH = 16_000;

/**
 * Cuts a long text for the way through the browser, never inside a character. Pages get this function's source, so it
 * uses nothing from outside.
 */
export function cutIntoParts(text: string, length: number): string[] {
  const parts: string[] = [];
  let from = 0;
  while (text.length - from > length) {
    const last = text.charCodeAt(from + length - 1);
    const to = from + length - (last >= 0xd800 && last < 0xdc00 ? 1 : 0);
    parts.push(text.slice(from, to));
    from = to;
  }
  parts.push(text.slice(from));
  return parts;
}
