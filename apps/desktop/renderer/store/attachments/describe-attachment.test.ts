/*
 * Checks two limits on describing attachments: which texts are too garbled to describe, and how
 * many model requests run at once. Timers are fake, so the ten seconds pass at once, and each
 * request stays open until the test answers it through `asked`.
 */
import type { BrimelDesktop, GenerateTextPayload } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { generateAttachmentDescription, shouldSkipAttachmentDescription } from "./describe-attachment";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  [239, false],
  [240, true],
])("leaves out a text of 8000 characters of which %i were not readable: %s", (count, skipped) => {
  // The limit is 3% of the first 8000 characters: 8000 × 0.03 = 240, so 239 still passes. The 900
  // replacement characters after them lie outside that window and must not count.
  expect(shouldSkipAttachmentDescription("\uFFFD".repeat(count).padEnd(8000, "雨") + "\uFFFD".repeat(900))).toBe(
    skipped,
  );
});

it("asks for two descriptions at a time, and waits ten seconds for each", async () => {
  const asked: { content: unknown; answer(text: string): void }[] = [];
  const desktop = {
    generateText: ({ request }: GenerateTextPayload) =>
      new Promise((resolve) => {
        // The prompt ends in a blank line, so the part after it is the document's text.
        const content = String(request.messages[0]?.content).split("\n\n")[1];
        asked.push({ content, answer: (text) => resolve({ text }) });
      }),
  } as unknown as BrimelDesktop;
  const modelRef = { keyId: "default", modelId: "default" };
  const descriptions = ["一", "二", "三"].map((content) =>
    generateAttachmentDescription(desktop, { modelRef, content }),
  );
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked.map(({ content }) => content)).toEqual(["一", "二"]);
  // Both callers have given up, yet their requests still hold the two slots, so "三" has not been
  // asked for.
  expect(await Promise.all(descriptions.slice(0, 2))).toEqual([undefined, undefined]);

  // A late answer reaches nobody, but it frees the slot that "三" waits for.
  asked[1]?.answer("太迟了");
  await vi.advanceTimersByTimeAsync(0);
  expect(asked.map(({ content }) => content)).toEqual(["一", "二", "三"]);
  asked[2]?.answer(" 人物表。\n");
  expect(await descriptions[2]).toBe("人物表。");
  asked[0]?.answer("");
});
