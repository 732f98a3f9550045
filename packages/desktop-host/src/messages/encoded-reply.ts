import { cutIntoParts, PART_LENGTH } from "../window/wire-messages";

/**
 * A long reply that another thread has made ready for the page, so that the main process goes on with its other work. Its
 * handler answers it in place of the value.
 */
export class EncodedReply {
  /** `parts` come from `encodeReply`. */
  constructor(readonly parts: readonly Uint8Array[]) {}

  decode(): unknown {
    const sources = this.parts.map((part) => JSON.parse(`"${Buffer.from(part)}"`) as string);
    return JSON.parse(sources.map((source) => source.slice(1, -1).replace(/\\(.)/g, "$1")).join(""));
  }
}

export const encodeReply = (value: unknown): Uint8Array[] => encodeJson(JSON.stringify(value));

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
