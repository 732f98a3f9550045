import { cutIntoParts, PART_LENGTH } from "../window/wire-messages";

/**
 * A long reply that another thread has made ready for the page, so that the main process goes on with its other work. Its
 * handler answers it in place of the value.
 */
export class EncodedReply {
  /** `parts` come from `encodeReply`. */
  constructor(readonly parts: readonly string[]) {}

  decode(): unknown {
    return JSON.parse(this.parts.map((part) => part.slice(1, -1).replace(/\\(.)/g, "$1")).join(""));
  }
}

/** The parts of the value's JSON, each as a text in the source of a script. */
export function encodeReply(value: unknown): string[] {
  return cutIntoParts(JSON.stringify(value), PART_LENGTH).map(inSource);
}

/** In single quotes, since every second sign of JSON is a double one. */
export function inSource(json: string): string {
  return `'${json.replace(/[\\']/g, "\\$&")}'`;
}
