/** The offset itself, or one unit earlier where a cut would tear an emoji or a rare Han character into two broken halves. */
export function characterBoundary(text: string, offset: number): number {
  const insidePair = /^[\uD800-\uDBFF][\uDC00-\uDFFF]/.test(text.slice(Math.max(0, offset - 1), offset + 1));
  return insidePair ? offset - 1 : offset;
}
