const EXCERPT_CHARS = 2_000;
/** Our own tool server speaks through the agent, and says goodbye after it. */
const TOOL_SERVER_LABEL = "[agy-bridge-mcp]";

/** What the process said on standard error during a turn. */
export interface ErrorOutput {
  append(chunk: string): void;
  excerpt(): string;
  /** The last thing the agent itself said, which is mostly why it ended. */
  lastLine(): string | undefined;
}

export function keepErrorOutput(): ErrorOutput {
  const pieces: string[] = [];
  let length = 0;
  const excerpt = () => pieces.join("").slice(-EXCERPT_CHARS);
  return {
    append(chunk) {
      pieces.push(chunk);
      length += chunk.length;
      for (let [oldest = ""] = pieces; length - oldest.length >= EXCERPT_CHARS; [oldest = ""] = pieces) {
        pieces.shift();
        length -= oldest.length;
      }
    },
    excerpt,
    lastLine: () =>
      excerpt()
        .split("\n")
        .map((line) => line.trim())
        .findLast((line) => line && !line.startsWith(TOOL_SERVER_LABEL)),
  };
}
