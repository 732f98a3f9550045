export type TokenClass = "cjk" | "word" | "space" | "punct" | "other";

export interface Token {
  text: string;
  class: TokenClass;
}

export interface TokenDiff {
  kind: "equal" | "add" | "remove";
  token: Token;
}

/** Longer runs of Han characters, in UTF-16 units, are compared as a whole. */
export const REFINE_CJK_MAX_LEN = 256;

const TOKENS = /\p{Script=Han}+|[A-Za-z0-9]+|\s+|./gsu;

/** What changed inside a line: word by word, and Han characters one by one. */
export function diffLineWords(oldLine: string, newLine: string): TokenDiff[] {
  return refineCjkPairs(diffTokens(tokenize(oldLine), tokenize(newLine)));
}

/** Chinese has no blanks between words: a run of Han characters is one token. */
export function tokenize(text: string): Token[] {
  return Array.from(text.matchAll(TOKENS), ([token]) => ({ text: token, class: classifyCodePoint(token) }));
}

/** The class of a text's first character. */
export function classifyCodePoint(text: string): TokenClass {
  if (/^\p{Script=Han}/u.test(text)) return "cjk";
  if (/^[A-Za-z0-9]/.test(text)) return "word";
  if (/^\s/.test(text)) return "space";
  return /^[\p{P}\p{S}]/u.test(text) ? "punct" : "other";
}

/** The longest common subsequence of both lists; where two ways are equally long, the removal comes first. */
export function diffTokens(oldTokens: readonly Token[], newTokens: readonly Token[]): TokenDiff[] {
  const diff: TokenDiff[] = [];
  const same = commonBeginning(oldTokens, newTokens);
  for (const token of oldTokens.slice(0, same)) diff.push({ kind: "equal", token });

  const before = oldTokens.slice(same);
  const after = newTokens.slice(same);
  const removalIsBest = bestSteps(before, after);
  let i = 0;
  let j = 0;
  for (;;) {
    const old = before[i];
    const fresh = after[j];
    if (old && fresh && old.text === fresh.text) {
      diff.push({ kind: "equal", token: old });
      i++;
      j++;
    } else if (old && (!fresh || removalIsBest(i, j))) {
      diff.push({ kind: "remove", token: old });
      i++;
    } else if (fresh) {
      diff.push({ kind: "add", token: fresh });
      j++;
    } else {
      return diff;
    }
  }
}

/** Only the beginning can be set aside: cutting a common end would change which of two equal ways is taken. */
function commonBeginning(before: readonly Token[], after: readonly Token[]): number {
  const shorter = Math.min(before.length, after.length);
  let length = 0;
  while (length < shorter && before[length]?.text === after[length]?.text) length++;
  return length;
}

/**
 * Tells for each pair of positions whether removing the old token keeps at least as much in common as adding the new
 * one. One bit a pair: a paragraph of 4,000 tokens on either side needs 2 MB.
 */
function bestSteps(before: readonly Token[], after: readonly Token[]): (i: number, j: number) => boolean {
  const numbers = new Map<string, number>();
  const numberOf = ({ text }: Token) => {
    const known = numbers.get(text) ?? numbers.size;
    numbers.set(text, known);
    return known;
  };
  const old = Uint32Array.from(before, numberOf);
  const fresh = Uint32Array.from(after, numberOf);
  const width = fresh.length;
  const rowBytes = Math.ceil(width / 8);
  const removals = new Uint8Array(old.length * rowBytes);

  // `common[j]` is the common length from position j on: of the row below until the row in hand has passed it.
  const common = new Uint32Array(width + 1);
  for (let i = old.length - 1; i >= 0; i--) {
    const token = old[i];
    let diagonal = 0;
    let right = 0;
    for (let j = width - 1; j >= 0; j--) {
      const below = common[j] ?? 0;
      if (token === fresh[j]) {
        right = diagonal + 1;
      } else if (below >= right) {
        const byte = i * rowBytes + (j >> 3);
        removals[byte] = (removals[byte] ?? 0) | (1 << (j & 7));
        right = below;
      }
      common[j] = right;
      diagonal = below;
    }
  }
  return (i, j) => ((removals[i * rowBytes + (j >> 3)] ?? 0) & (1 << (j & 7))) !== 0;
}

/** Looks inside each pair of changed Han runs that stand side by side. */
export function refineCjkPairs(diff: readonly TokenDiff[]): TokenDiff[] {
  const refined: TokenDiff[] = [];
  for (let at = 0; at < diff.length; at++) {
    const entry = diff[at];
    const next = diff[at + 1];
    if (!entry) continue;
    if (next && isChangedHan(entry) && isChangedHan(next) && entry.kind !== next.kind) {
      const [old, fresh] = entry.kind === "remove" ? [entry, next] : [next, entry];
      refined.push(...diffCjkChars(old.token.text, fresh.token.text));
      at++;
    } else {
      refined.push(entry);
    }
  }
  return refined;
}

function isChangedHan({ kind, token }: TokenDiff): boolean {
  return kind !== "equal" && token.class === "cjk";
}

/** Compares two runs of Han characters one by one and joins neighbours of the same kind. */
export function diffCjkChars(oldRun: string, newRun: string): TokenDiff[] {
  if (Math.max(oldRun.length, newRun.length) > REFINE_CJK_MAX_LEN) {
    return [hanEntry("remove", oldRun), hanEntry("add", newRun)];
  }
  const joined: TokenDiff[] = [];
  for (const { kind, token } of diffTokens(hanCharacters(oldRun), hanCharacters(newRun))) {
    const last = joined.at(-1);
    if (last?.kind === kind) last.token.text += token.text;
    else joined.push(hanEntry(kind, token.text));
  }
  return joined;
}

function hanCharacters(run: string): Token[] {
  return Array.from(run, (text) => ({ text, class: "cjk" }));
}

function hanEntry(kind: TokenDiff["kind"], text: string): TokenDiff {
  return { kind, token: { text, class: "cjk" } };
}
