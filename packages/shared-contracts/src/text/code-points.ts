/** The characters as a reader counts them: an emoji or a rare Han character is one, though it takes two units. */
export function countCodePoints(text: string): number {
  return text.length - (text.match(/[\uD800-\uDBFF][\uDC00-\uDFFF]/g)?.length ?? 0);
}
