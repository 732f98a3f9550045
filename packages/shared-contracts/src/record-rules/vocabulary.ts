/** A suggested value with its short Chinese explanation. Nothing limits a field to its vocabulary. */
export interface VocabularyEntry {
  readonly value: string;
  readonly gloss: string;
}

/** The vocabulary as a prompt shows it, one entry a line. */
export function vocabularyLines(vocabulary: readonly VocabularyEntry[]): string {
  return vocabulary.map(({ value, gloss }) => `${value}：${gloss}`).join("\n");
}
