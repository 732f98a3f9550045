/**
 * Whether a verdict in the model's own words accepts, by one of `words` in lower case. A refusal often holds the very
 * word that it denies ("不予通过", "not accepted"), so that one denied word speaks against all others.
 */
export function soundsAccepting(verdict: string, words: readonly string[]): boolean {
  const anyWord = `(?:${words.join("|")})`;
  return new RegExp(anyWord, "u").test(verdict) && !new RegExp(DENIAL + anyWord, "u").test(verdict);
}

/** Punctuation ends what a denial speaks of: "不错，通过" accepts. */
const DENIAL = [
  String.raw`(?:(?:不|未|没有|无法|拒绝)[^\p{P}]{0,2}`,
  "没",
  String.raw`(?:\bnot|\bcannot|n't)(?:[\s_-]+\w+){0,2}[\s_-]+`,
  String.raw`\bun)`,
].join("|");
