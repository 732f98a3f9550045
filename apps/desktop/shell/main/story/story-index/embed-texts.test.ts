/*
 * Counts how often the provider is really asked while it fails in different ways, answers again,
 * or is swapped for another model. The silence count lives in the one embedding function, so the
 * steps build on each other and their order matters.
 */
import type { ResolvedModel } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createTextEmbedding } from "./embed-texts";
import { CARD_EMBEDDING } from "./embedding-calls";

let projects: IndexedProjects;
beforeEach(async () => {
  projects = await openIndexedProjects();
});
afterEach(async () => {
  vi.useRealTimers();
  await projects.close();
});

it("leaves a provider alone for a while that does not answer", async () => {
  // Only the date is faked, so real timers go on working.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { database } = projects;
  const embed = vi.fn();
  const embedTexts = createTextEmbedding({
    database,
    embed,
    noteSilence: () => undefined,
    log: { warn: () => undefined } as never,
  });
  const tryOnce = async (modelId = "embedder") => {
    embed.mockClear();
    await embedTexts({
      projectId: "00001",
      texts: [{ kind: "body", text: "雨下了一夜。" }],
      calls: CARD_EMBEDDING,
      warnings: { otherModel: "", refusedVector: () => "", failedCall: "" },
      logFields: {},
      resolveModel: () => ({ modelId }) as ResolvedModel,
    });
    return embed.mock.calls.length;
  };

  // A refusal is an answer and adds nothing to the silences, so all five attempts go out.
  embed.mockRejectedValue(new Error("This text is too long"));
  for (let text = 0; text < 5; text++) expect(await tryOnce()).toBe(1);
  embed.mockRejectedValue(new TypeError("fetch failed"));
  for (let text = 0; text < 3; text++) expect(await tryOnce()).toBe(1);
  expect(await tryOnce()).toBe(0);
  // The other model starts a count of its own and replaces the first one's, which therefore needs
  // three more silences before it rests again.
  expect(await tryOnce("another")).toBe(1);
  for (let text = 0; text < 3; text++) await tryOnce();
  expect(await tryOnce()).toBe(0);

  // One second more than the rest of 60 seconds. The first reply sets the count to zero, so the
  // second attempt goes out too.
  vi.setSystemTime(Date.now() + 61_000);
  embed.mockResolvedValue([[1]]);
  for (let text = 0; text < 2; text++) expect(await tryOnce()).toBe(1);
});
