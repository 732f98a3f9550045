/** The lines between two "---" lines at the top of a Markdown file, and what follows. Line feeds alone end lines. */
export function splitFrontMatter(text: string): { header: string; body: string } {
  const end = text.startsWith("---\n") ? text.indexOf("\n---\n", 3) : -1;
  return end < 0 ? { header: "", body: text } : { header: text.slice(4, end), body: text.slice(end + 5) };
}

/** The text after `key:` on its line, without quotes around it. The headers are not full YAML. */
export function extractField(header: string, key: string): string | undefined {
  const text = inlineText(header, key);
  return text && unquote(text);
}

/** Written as `key: [a, b]`, as `key: a, b`, or as indented "- " lines below the key. */
export function extractStringList(header: string, key: string): string[] | undefined {
  const items = inlineText(header, key)
    ?.replace(/^\[(.*)\]$/, "$1")
    .split(",");
  return (items ?? itemsBelow(header, key))?.map((item) => unquote(item.trim())).filter((item) => item !== "");
}

function inlineText(header: string, key: string): string | undefined {
  return header
    .split("\n")
    .filter((line) => line.startsWith(`${key}:`))
    .map((line) => line.slice(key.length + 1).trim())
    .find((text) => text !== "");
}

function itemsBelow(header: string, key: string): string[] | undefined {
  const lines = header.split("\n");
  const keyLine = lines.findIndex((line) => line.trimEnd() === `${key}:`);
  if (keyLine < 0) return undefined;
  const items: string[] = [];
  for (const line of lines.slice(keyLine + 1)) {
    const item = /^\s+-\s+(\S.*)$/.exec(line)?.[1];
    if (item === undefined) break;
    items.push(item);
  }
  return items.length > 0 ? items : undefined;
}

function unquote(text: string): string {
  return text.replace(/^["']/, "").replace(/["']$/, "");
}
