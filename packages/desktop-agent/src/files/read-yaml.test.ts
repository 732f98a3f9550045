/*
 * Checks that repeated aliases are read in full and runaway ones refused.
 */
import { expect, it } from "vitest";
import { readYaml } from "./read-yaml";

it("reads aliases, but none that stand for more than a machine can hold", () => {
  expect(readYaml("a: &a [雨]\nb: *a\nc: *a")).toEqual({ a: ["雨"], b: ["雨"], c: ["雨"] });
  // Each level lists the one below nine times, so a9 stands for 9^9, about 387 million, lists.
  const levels = Array.from({ length: 9 }, (_, at) => `a${at + 1}: &a${at + 1} [${Array(9).fill(`*a${at}`)}]`);
  const long = `a0: &a0 ${"雨".repeat(1000)}\nb: [${Array(1000).fill("*a0")}]`;
  for (const text of [["a0: &a0 [雨]", ...levels].join("\n"), long, "a: &a [*a]"]) {
    expect(() => readYaml(text)).toThrow("too much");
  }
});
