/** A node's answer as the author reads it while it is still being written. */
export interface ChainDraftView {
  /** "raw": no envelope around it. "pending": the prose is not complete, or has not begun. */
  kind: "raw" | "pending" | "closed";
  text: string;
}

const TEXT_ANCHOR_RE = /"text"\s*:\s*"/;

const ESCAPES: ReadonlyMap<string, string> = new Map([
  ["n", "\n"],
  ["t", "\t"],
  ["r", "\r"],
  ["b", "\b"],
  ["f", "\f"],
  ['"', '"'],
  ["\\", "\\"],
  ["/", "/"],
]);

/** The writing node answers with JSON whose "text" holds the prose. This reads as much of it as has arrived. */
export function extractChainDraftView(streamed: string): ChainDraftView {
  const raw: ChainDraftView = { kind: "raw", text: streamed };
  if (!looksLikeEnvelopeHead(streamed)) return raw;
  const anchor = TEXT_ANCHOR_RE.exec(streamed);
  if (!anchor) return { kind: "pending", text: "" };

  let text = "";
  let at = anchor.index + anchor[0].length;
  while (at < streamed.length) {
    const special = nextSpecial(streamed, at);
    text += streamed.slice(at, special);
    at = special;
    if (at >= streamed.length) break;
    if (streamed[at] === '"') return { kind: "closed", text };

    const letter = streamed[at + 1];
    if (letter === undefined) break;
    if (letter === "u") {
      const digits = streamed.slice(at + 2, at + 6);
      if (digits.length < 4) break;
      if (!/^[\da-f]{4}$/i.test(digits)) return raw;
      text += String.fromCharCode(Number.parseInt(digits, 16));
      at += 6;
      continue;
    }
    const character = ESCAPES.get(letter);
    if (character === undefined) return raw;
    text += character;
    at += 2;
  }
  return { kind: "pending", text };
}

/** An object or a fence around one, or too little yet to tell. */
export function looksLikeEnvelopeHead(text: string): boolean {
  const head = text.trimStart();
  return head.startsWith("{") || head.startsWith("```") || "```".startsWith(head);
}

/** The next quotation mark or backslash, or the end. */
function nextSpecial(text: string, from: number): number {
  for (let at = from; at < text.length; at += 1) {
    const character = text[at];
    if (character === '"' || character === "\\") return at;
  }
  return text.length;
}
