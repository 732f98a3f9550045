const KEPT_CHARS = 200_000;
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
  let pieces: string[] = [];
  let length = 0;
  const text = () => {
    const kept = pieces.join("").slice(-KEPT_CHARS);
    pieces = [kept];
    length = kept.length;
    return kept;
  };
  const excerpt = () => text().slice(-EXCERPT_CHARS);
  return {
    append(chunk) {
      pieces.push(chunk);
      length += chunk.length;
      // Cut seldom, lest a noisy process has everything copied at each piece.
      if (length > 2 * KEPT_CHARS) text();
    },
    excerpt,
    lastLine: () =>
      excerpt()
        .split("\n")
        .map((line) => line.trim())
        .findLast((line) => line && !line.startsWith(TOOL_SERVER_LABEL)),
  };
}
