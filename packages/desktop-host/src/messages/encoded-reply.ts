import { addItems, cutIntoParts, type ItemsAhead, PART_LENGTH } from "../window/wire-messages";

/** The page answers nobody while it reads a piece: some milliseconds for this many characters. */
const TEXT_PIECE_LENGTH = 400_000;

/** Some items of a long list. The page reads them by themselves, and does other things in between. */
export interface EncodedItems extends Pick<ItemsAhead, "place"> {
  /** The items come from `encodeReply`. */
  items: readonly Uint8Array[];
}

/**
 * A long reply that another thread has made ready for the page, so that the main process goes on with its other work. Its
 * handler answers it in place of the value.
 */
export class EncodedReply {
  /**
   * `parts` come from `encodeReply`. What travels `ahead` belongs to lists that are empty in them; then other messages may
   * reach the page before the reply, though they were sent later. `textAhead` is the beginning of a text that ends in
   * `parts`, and keeps its turn.
   */
  constructor(
    readonly parts: readonly Uint8Array[],
    readonly ahead: readonly EncodedItems[] = [],
    readonly textAhead: readonly (readonly Uint8Array[])[] = [],
  ) {}

  /** `pieces` come from `encodeText`. */
  static ofText(pieces: readonly (readonly Uint8Array[])[]): EncodedReply {
    return new EncodedReply(pieces.at(-1) ?? [], [], pieces.slice(0, -1));
  }

  decode(): unknown {
    const reply = decodeParts(this.parts);
    if (this.textAhead.length > 0) return [...this.textAhead.map(decodeParts), reply].join("");
    addItems(
      reply,
      this.ahead.map(({ place, items }) => ({ place, items: decodeParts(items) as unknown[] })),
    );
    return reply;
  }
}

function decodeParts(parts: readonly Uint8Array[]): unknown {
  const sources = parts.map((part) => JSON.parse(`"${Buffer.from(part)}"`) as string);
  return JSON.parse(sources.map((source) => source.slice(1, -1).replace(/\\(.)/g, "$1")).join(""));
}

export const encodeReply = (value: unknown): Uint8Array[] => encodeJson(JSON.stringify(value));

/** For a text that the page would read for too long in one go. */
export const encodeText = (text: string): Uint8Array[][] => cutIntoParts(text, TEXT_PIECE_LENGTH).map(encodeReply);

/**
 * The parts of a JSON text as they stand in a message to the browser: each as a text in the source of a script, in single
 * quotes since every second sign of JSON is a double one, and that source within a text of the message.
 */
export function encodeJson(json: string): Uint8Array[] {
  return cutIntoParts(json, PART_LENGTH).map((part) => {
    const source = `'${part.replace(/[\\']/g, "\\$&")}'`;
    return new TextEncoder().encode(JSON.stringify(source).slice(1, -1));
  });
}
