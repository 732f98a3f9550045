import { computeStyleStats } from "@tessary/shared-contracts";
import { measure } from "./measure";

// A long novel of made-up words, the common ones far more frequent than the rare: as in real prose, a small part of all
// pairs of characters makes up most of the text.
const LENGTH = 5_000_000;
const VOCABULARY = 30_000;
const marks = ["，", "，", "。", "！", "？", "……", "。\n", "。」\n「"];

let seed = 7;
const next = (below: number) => {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % below;
};
const characters = (count: number) =>
  Array.from({ length: count }, () => String.fromCharCode(0x4e00 + next(3_000))).join("");
const vocabulary = Array.from({ length: VOCABULARY }, () => characters(1 + next(3)));
const word = () => vocabulary[Math.floor(VOCABULARY ** (next(1_000_000) / 1_000_000)) - 1];

const clauses: string[] = [];
for (let length = 0; length < LENGTH; length += clauses.at(-1)!.length) {
  clauses.push(Array.from({ length: 2 + next(10) }, word).join("") + marks[next(marks.length)]);
}
const novel = clauses.join("");

await measure("style statistics of 5 million characters", () => computeStyleStats(novel), {
  limitMs: 3_000,
  rounds: 3,
  baseline: () => [...novel].length,
});
