/**
 * The contents of the fenced code blocks of a model's reply, in order, without their label. Anything but `label` stays
 * in the text, which then does not read as JSON. An open fence at the end begins no block.
 */
export function fencedJsonBlocks(reply: string, label = /^json/): string[] {
  return reply
    .split("```")
    .filter((_, place, pieces) => place % 2 === 1 && place < pieces.length - 1)
    .map((block) => block.replace(label, "").trim())
    .filter((block) => block !== "");
}

/** The span from the first opening bracket to the last closing one, both included; undefined without such a pair. */
export function bracketSpan(reply: string, opening: "{" | "[" = "{"): string | undefined {
  const start = reply.indexOf(opening);
  const end = reply.lastIndexOf(opening === "{" ? "}" : "]");
  return start === -1 || end < start ? undefined : reply.slice(start, end + 1);
}

/** The parsed value, or undefined where the text is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
