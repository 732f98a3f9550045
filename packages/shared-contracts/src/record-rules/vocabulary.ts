/** A suggested value with its short Chinese explanation. Nothing limits a field to its vocabulary. */
export interface VocabularyEntry {
  readonly value: string;
  readonly gloss: string;
}
