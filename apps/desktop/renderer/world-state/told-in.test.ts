/*
 * Checks that episode ranges become chapter numbers, one above the index: 2, 6 and 10 give 3, 7
 * and 11.
 */
import { expect, it } from "vitest";
import { toldIn } from "./told-in";

it("names chapters, not episodes", () => {
  const episodes = ["ep-3", "ep-7", "尾声"].map((id, at) => ({ id, index: 2 + 4 * at }));
  const told = ["ep-3", "ep-3..7", "ep-3..尾声", "gone"].map((range) =>
    toldIn(range, episodes, (_, named) => `${named?.n}`),
  );
  expect(told).toEqual(["3", "3–7", "3–11", undefined]);
});
