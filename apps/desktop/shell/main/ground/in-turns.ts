import { setImmediate as nextTurn } from "node:timers/promises";

/** A step of the author's own may have to wait this long. */
const TURN_MS = 10;

/** Goes through what a long book has by the thousand, and lets the window work in between. */
export async function mapInTurns<Item, Result>(items: Iterable<Item>, work: (item: Item) => Result): Promise<Result[]> {
  const results: Result[] = [];
  let begin = performance.now();
  for (const item of items) {
    results.push(work(item));
    if (performance.now() - begin < TURN_MS) continue;
    await nextTurn();
    begin = performance.now();
  }
  return results;
}
