/*
 * Checks what the schemas of story memory and tag registry fill in by default and which faulty
 * entries they refuse.
 */
import { expect, test } from "vitest";
import { storyMemoryIndexSchema } from "./story-memory";
import { tagRegistrySchema } from "./tag-registry";

const memory = {
  id: "m1",
  novelId: "n1",
  chapterId: "c7",
  chapterNumber: 7,
  memoryType: "伏笔",
  title: "断剑",
  content: "断剑留在渡口。",
};

test("memory and tags start empty and fill in what an entry leaves out", () => {
  expect(tagRegistrySchema.parse({ novelId: "n1" })).toEqual({ novelId: "n1", entries: [], version: 0 });
  const tagged = {
    ...memory,
    structuredTags: [{ category: "item", value: "断剑" }],
    updatedAt: "2025-03-01T08:00:00Z",
  };
  // Defaults reach into the nested tag too, which gains the role "context". Optional fields that
  // were left out stay absent.
  expect(storyMemoryIndexSchema.parse({ novelId: "n1", entries: [tagged] }).entries).toEqual([
    {
      ...tagged,
      importanceScore: 0.5,
      relatedCharacters: [],
      tags: [],
      isForeshadow: false,
      structuredTags: [{ category: "item", value: "断剑", role: "context" }],
    },
  ]);
});

// Each row breaks one rule, such as a score above 1 or a time with a space in place of the "T".
test.each([
  { importanceScore: 1.2 },
  { chapterNumber: -1 },
  { embeddingDim: 0 },
  { createdAt: "2025-03-01 08:00:00Z" },
  { structuredTags: [{ category: "person", value: "沈砚" }] },
])("one wrong entry refuses the whole memory: %j", (fault) => {
  // The first entry is valid, so the refusal can only come from the second.
  const entries = [memory, { ...memory, ...fault }];
  expect(storyMemoryIndexSchema.safeParse({ novelId: "n1", entries }).success).toBe(false);
});
