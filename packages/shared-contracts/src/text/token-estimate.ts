/** Measured over Chinese and English prose together; no tokenizer is asked. */
export const TOKEN_ESTIMATE_CHARS_PER_TOKEN = 3.5;

/** About how many tokens a text costs in a prompt. Characters outside the basic plane count twice, as in `length`. */
export function estimateTextTokens(text: string | undefined): number {
  return Math.ceil((text?.length ?? 0) / TOKEN_ESTIMATE_CHARS_PER_TOKEN);
}
