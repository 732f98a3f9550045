/*
 * Checks scoring, selection, tag names and recovery from a damaged file, the first two on plain
 * entries and the others through a story memory on disk. Each test gets a fresh temporary home
 * that holds both the project and the quarantine and is removed afterwards. Entries come from
 * `remember`, which fills in whatever a test does not care about.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type StoryMemoryEntry, storyMemoryEntrySchema } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createQuarantine } from "../../workspace/project-document/quarantine";
import { scoreEntry, selectMemories } from "./recall";
import { createStoryMemory } from "./story-memory";
import { normalizeTag } from "./tag-names";

let home: string;
let project: string;
let memory: ReturnType<typeof createStoryMemory>;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "story-memory-"));
  // Only the path is made up here. The folder does not exist yet, so the first save has to create
  // it.
  project = join(home, "长夜");
  memory = createStoryMemory(createQuarantine(home));
});
afterEach(() => rmSync(home, { recursive: true }));

const hero = { category: "character", value: "林远", role: "subject" } as const;
const town = { category: "location", value: "青石镇", role: "context" } as const;
/**
 * What is in `more` wins over the defaults, even an explicit undefined: that is how a test gets an
 * entry without tags.
 */
function remember(id: string, more: Partial<StoryMemoryEntry> = {}): StoryMemoryEntry {
  const place = { id, novelId: "n1", chapterId: "c10", chapterNumber: 10, memoryType: "事件" };
  return storyMemoryEntrySchema.parse({
    ...place,
    title: id,
    content: "断剑留在渡口。",
    structuredTags: [hero],
    ...more,
  });
}

it("weighs roles, importance and distance", () => {
  const tags = [hero, town];
  const entry = remember("断剑", { importance: "high", structuredTags: [hero, town] });
  // Subject 3 and context 1 make 4, times 5 for high is 20. Chapter 10 seen from chapter 60 is 50
  // away, and 20 / 1.5 is 13.33.
  expect(scoreEntry(entry, { tags, currentChapter: 60 })).toBeCloseTo(13.33, 2);
  // Chapter 5 lies before the entry's chapter 10, so nothing fades.
  expect(scoreEntry(entry, { tags, currentChapter: 5 })).toBe(20);
  // One subject tag at the medium weight that a missing importance gets: 3 × 2. Without a current
  // chapter there is no distance.
  expect(scoreEntry(remember("无题"), { tags })).toBe(6);
  expect(scoreEntry(remember("无签", { structuredTags: undefined }), { tags })).toBe(0);
});

it("always recalls what is critical and fills the budget with the rest", () => {
  const entries = [
    remember("低", { importance: "medium", recallBudget: 50 }),
    remember("高", { importance: "high", recallBudget: 80 }),
    remember("要", { importance: "critical", recallBudget: 300 }),
    remember("无级"),
  ];
  const query = { tags: [hero], maxTokenBudget: 100 };
  const recalled = selectMemories(entries, query);
  // "高" scores 15 and takes 80 of the 100. "低" and "无级" both score 6 and keep their order: 50 no
  // longer fits, but the 4 estimated for seven characters do.
  expect(recalled.entries.map(({ id }) => id)).toEqual(["要", "高", "无级"]);
  expect(recalled).toMatchObject({ truncated: true, totalTokens: 384 });
  // The floor drops "无级", which has no importance, and "低" still does not fit, so "要" and "高"
  // remain.
  expect(selectMemories(entries, { ...query, importanceFloor: "medium" }).entries).toHaveLength(2);
});

it("finds a memory by any name of what it is about", () => {
  expect(memory.addMemoryEntry(project, remember("初遇"))).toMatchObject({ version: 1, entries: [{ id: "初遇" }] });
  const registry = memory.loadTagRegistry(project, "n1");
  expect(registry).toMatchObject({ version: 1, entries: [{ id: "character:林远", lastSeenChapter: 10 }] });
  // Gives the hero a second name, on which the rest of this test relies.
  memory.saveTagRegistry(project, {
    ...registry,
    entries: registry.entries.map((it) => ({ ...it, aliases: ["小林"] })),
  });

  // The spaces are trimmed and the alias is resolved, so the stored tag equals `hero`.
  const renamed = remember("重逢", { chapterNumber: 12, structuredTags: [{ ...hero, value: " 小林 " }] });
  expect(memory.addMemoryEntry(project, renamed).entries[1]?.structuredTags).toEqual([hero]);
  // The same id replaces the entry where it stands, so "初见" stays ahead of "重逢".
  expect(memory.addMemoryEntry(project, remember("初遇", { title: "初见" })).entries.map(({ title }) => title)).toEqual(
    ["初见", "重逢"],
  );
  // An alias holds only within its category. As a location the name is unknown and comes back
  // unchanged.
  expect(normalizeTag(memory.loadTagRegistry(project, "n1"), "location", "小林")).toBe("小林");

  const step = { projectPath: project, novelId: "n1", recallTags: [{ category: "character", value: "小林" }] } as const;
  // "重逢" is from the current chapter and scores 6, while "初见" is two chapters older and scores 6 /
  // 1.02, so it comes second.
  expect(memory.executeRecallStep({ ...step, currentChapter: 12 })).toMatchObject({
    recalledMemoriesText: "【重逢】(第12章) 断剑留在渡口。\n\n【初见】(第10章) 断剑留在渡口。",
    entryCount: 2,
    truncated: false,
  });
});

it("sets a damaged memory aside and begins anew", () => {
  const folder = join(project, "memory");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "story-memory.yaml"), "entries: [");
  expect(memory.recallMemories(project, "n1", { tags: [hero] }).entries).toEqual([]);
  // The damaged file is kept under the home that the quarantine was given, not in the project.
  const kept = join(home, ".brimel", "quarantine", "memory");
  expect(readdirSync(kept).map((name) => readFileSync(join(kept, name), "utf8"))).toEqual(["entries: ["]);
});
