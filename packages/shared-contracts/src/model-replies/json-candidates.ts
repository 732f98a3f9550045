/** The contents of the fenced code blocks of a model's reply that are unlabelled or labelled "json", in order. */
export function fencedJsonBlocks(reply: string): string[] {
  const blocks: string[] = [];
  let open = reply.indexOf("```");
  while (open !== -1) {
    const close = reply.indexOf("```", open + 3);
    if (close === -1) break;
    const inside = reply.slice(open + 3, close);
    const label = /^[A-Za-z0-9_-]*/.exec(inside)?.[0] ?? "";
    if (label === "" || label.toLowerCase() === "json") blocks.push(inside.slice(label.length).trim());
    open = reply.indexOf("```", close + 3);
  }
  return blocks;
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
