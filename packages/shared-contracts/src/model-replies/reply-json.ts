import { bracketSpan, fencedJsonBlocks, parseJson } from "./json-candidates";

/**
 * Finds the payload of a model's reply, which may have remarks around it: in one of the fenced blocks, else in the part
 * that `locate` points out, else in the reply as a whole. The first candidate that `read` makes something of wins.
 */
export function findInReply<Payload>(
  reply: string,
  locate: (reply: string) => string | undefined,
  read: (candidate: string) => Payload | undefined,
): Payload | undefined {
  const text = reply.trim();
  for (const candidate of [...fencedJsonBlocks(text), locate(text), text]) {
    const payload = candidate ? read(candidate) : undefined;
    if (payload !== undefined) return payload;
  }
  return undefined;
}

/** An empty list is no find: a later candidate may hold more. */
export function filledList<Item>(items: Item[] | undefined): Item[] | undefined {
  return items && items.length > 0 ? items : undefined;
}

/** Parses the outermost list or object of a text, whichever opens first; undefined where that is not JSON. */
export function parseBracketedJson(text: string): unknown {
  const list = text.indexOf("[");
  const object = text.indexOf("{");
  if (list !== -1 && (object === -1 || list < object)) return parseReplyJson(bracketSpan(text, "[") ?? "");
  return parseReplyJson(bracketSpan(text, "{") ?? text.trim());
}

const parseReplyJson = (text: string): unknown => parseJson(text) ?? parseJson(withoutTrailingCommas(text));

/** A comma before a closing bracket is what models slip on most. Those inside texts stay. */
export function withoutTrailingCommas(json: string): string {
  const textOrComma = /"[^"\\]*(?:\\.[^"\\]*)*"|,(?=\s*[}\]])/gs;
  return json.replace(textOrComma, (found) => (found === "," ? "" : found));
}

/**
 * The object that the last `"key"` stands in, from the nearest brace before the key to the brace that balances it.
 * Braces inside texts count too, so that an object with an odd one is not found here.
 */
export function objectAroundLastKey(reply: string, key: string): string | undefined {
  const keyAt = reply.lastIndexOf(`"${key}"`);
  const start = keyAt === -1 ? -1 : reply.lastIndexOf("{", keyAt);
  if (start === -1) return undefined;
  let depth = 0;
  for (let at = start; at < reply.length; at++) {
    if (reply[at] === "{") depth++;
    else if (reply[at] === "}" && --depth === 0) return reply.slice(start, at + 1);
  }
  return undefined;
}

/**
 * The text from a balanced object that holds `word` to the last closing brace, sought from the end. Where other objects
 * follow that one, the text spans them all and does not read as JSON.
 */
export function lastObjectsHolding(reply: string, word: string): string | undefined {
  const end = reply.lastIndexOf("}") + 1;
  const wordAt = reply.slice(0, end).lastIndexOf(word);
  let depth = 0;
  for (let at = end - 1; at >= 0; at--) {
    if (reply[at] === "}") depth++;
    else if (reply[at] === "{" && --depth === 0 && at <= wordAt) return reply.slice(at, end);
  }
  return undefined;
}
