/*
 * Drives the retry timer with a fake clock through two silent attempts and a third that is
 * answered.
 */
import { afterEach, expect, it, vi } from "vitest";
import { createLaterEmbedding } from "./embed-later";

afterEach(() => vi.useRealTimers());

it("comes back once the provider had its rest, and ever later while it stays silent", async () => {
  vi.useFakeTimers();
  const attempts: number[] = [];
  const start = Date.now();
  const { noteSilence } = createLaterEmbedding(
    async () => {
      attempts.push(Math.round((Date.now() - start) / 60_000));
      return attempts.length === 3;
    },
    { warn: () => undefined },
  );
  for (let text = 0; text < 3; text++) noteSilence();
  await vi.advanceTimersByTimeAsync(3_600_000);
  // The waits of 61, 122 and 244 seconds end after 61, 183 and 427 seconds, rounded to minutes.
  // Three silences in a row still make one timer.
  expect(attempts).toEqual([1, 3, 7]);
});
