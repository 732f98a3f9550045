import fc from "fast-check";
import { expect, test } from "vitest";
import { ThinkTagSplitter } from "./think-tags";

test("reasoning and answer come apart, wherever the pieces are cut", () => {
  const answer = "a < b <think>先想<b>一想</th</think>从前<think>再想</think>有座山 <thin";
  fc.assert(
    fc.property(fc.array(fc.nat(answer.length)), (cuts) => {
      const bounds = [0, ...cuts.sort((a, b) => a - b), answer.length];
      const splitter = new ThinkTagSplitter();
      const deltas = bounds.flatMap((bound, index) => splitter.push(answer.slice(bounds[index - 1] ?? 0, bound)));
      deltas.push(...splitter.end());
      const joined = (type: string) => deltas.map((delta) => (delta.type === type ? delta.delta : "")).join("");
      expect(joined("text")).toBe("a < b 从前有座山 <thin");
      expect(joined("reasoning")).toBe("先想<b>一想</th再想");
    }),
  );
});
