/**
 * How far apart the letters of `query` stand in `text`, in their order: 0 is best, -1 means that they are not all there.
 * Letter case does not count.
 */
export function fuzzyMatch(query: string, text: string): number {
  const wanted = query.toLowerCase();
  const searched = text.toLowerCase();
  let score = 0;
  let last = -1;
  for (const letter of wanted) {
    const place = searched.indexOf(letter, last + 1);
    if (place < 0) return -1;
    if (place - last > 1) score += place - last;
    last = place + letter.length - 1;
  }
  return score;
}
