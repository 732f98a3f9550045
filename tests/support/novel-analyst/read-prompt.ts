export interface Paragraph {
  number: number;
  text: string;
}

/** The paragraphs that a prompt marks with 【P12】, in its order. */
export function paragraphsOf(material: string): Paragraph[] {
  const [, ...pieces] = material.split(/【P(\d+)】/);
  const paragraphs: Paragraph[] = [];
  for (let at = 0; at < pieces.length; at += 2) {
    // What follows the paragraph in the prompt comes after an empty line, or in brackets on the next one.
    const text = (pieces[at + 1] ?? "").split(/\n\s*\n|\n（/)[0] ?? "";
    paragraphs.push({ number: Number(pieces[at]), text });
  }
  return paragraphs;
}

/** Half-open, as every reply gives its ranges. */
export function rangeOf({ number }: Paragraph) {
  return { start: number, end: number + 1 };
}

const QUOTE_LENGTH = 30;

/** A short piece of one sentence, the one with `word` in it if there is one. */
export function quoteFrom(text: string, word = ""): string {
  const sentences = text
    .split(/(?<=[。！？][”」]?)(?![”」])|\n/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
  const sentence = sentences.find((candidate) => candidate.includes(word)) ?? sentences[0] ?? "";
  const from = Math.max(0, sentence.indexOf(word) + word.length - QUOTE_LENGTH);
  return sentence.slice(from, from + QUOTE_LENGTH);
}

/** Where a reply points to: one paragraph and a piece of it. */
export function anchor(paragraph: Paragraph, word?: string) {
  return { paraRange: rangeOf(paragraph), quote: quoteFrom(paragraph.text, word) };
}

/** At most `count` items, evenly apart, the first and the last among them. */
export function spread<Item>(items: readonly Item[], count: number): Item[] {
  if (items.length <= count) return [...items];
  const step = (items.length - 1) / Math.max(1, count - 1);
  return Array.from({ length: count }, (_, position) => items[Math.round(position * step)] as Item);
}

/** Takes its turn through a list, so that a book shows every value of a vocabulary. */
export function inTurn<Item>(items: readonly [Item, ...Item[]], turn: number): Item {
  return items[turn % items.length] ?? items[0];
}

/** The rest of the line that begins with `label`. */
export function lineAfter(material: string, label: string): string | undefined {
  const line = material.split("\n").find((candidate) => candidate.startsWith(label));
  return line?.slice(label.length).trim() || undefined;
}
