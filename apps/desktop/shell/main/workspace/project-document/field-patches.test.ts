/*
 * Runs sets of patches against a real project in a temporary folder and compares three things:
 * what the call returns or throws, what the stored document then holds, and what the chapter file
 * says. Each test starts from the same saved project, with world_setting at version 3 and
 * creative_brief locked. Helpers fill in the rest of a patch, so a test names only what matters to
 * it.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type FieldPatchEntry,
  fieldMetadataSchema,
  type ProjectDocument,
  worldSettingSchema,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createEmptyProjectDocument } from "./new-document";
import type { ProjectDocuments } from "./project-documents";

let project: string;
let documents: ProjectDocuments;
const chapterFile = () => join(project, "chapters", "001.md");

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), "field-patches-"));
  documents = openProjectDocuments(project);
  // The file of c2 lies outside the project folder, which the test of escaping paths relies on.
  const section = (content_file: string) => [{ id: "s", sort_order: 0, content_file }];
  documents.saveProject(project, {
    ...createEmptyProjectDocument("长夜"),
    novel: {
      chapters: [
        { id: "c1", title: "雨", sort_order: 0, sections: section("chapters/001.md") },
        { id: "c2", title: "雪", sort_order: 1, sections: section("../outside.md") },
      ],
    },
    world_setting: worldSettingSchema.parse({ premise: "边城" }),
    field_metadata: {
      world_setting: fieldMetadataSchema.parse({ version: 3, source: "user" }),
      creative_brief: fieldMetadataSchema.parse({ version: 1, source: "user", locked: true }),
    },
  });
  // Of the chapter files only 001.md comes to exist. Its front matter is there to show that
  // accepting a chapter replaces the text beneath it alone.
  mkdirSync(join(project, "chapters"));
  writeFileSync(chapterFile(), "---\norder: 3\n---\n旧的正文");
});
afterEach(() => rmSync(project, { recursive: true }));

function apply(...patches: Partial<FieldPatchEntry>[]) {
  // Version 4 is one above the stored world_setting, so a patch counts as outdated only where a
  // test gives a lower number. The run is "run" in each call, which makes a repeated chapter
  // recognizable.
  const whole = patches.map((patch) => ({ action: "set", fieldVersion: 4, generatedBy: "test", ...patch }));
  return documents.applyFieldPatchesWithSkipped(project, {
    runId: "run",
    createdAt: "2025-03-01T08:00:00Z",
    patches: whole as FieldPatchEntry[],
  });
}
const stored = () => documents.loadProject(project) as ProjectDocument;
/**
 * The empty title and the null summary stand for a model's useless answers: they must pass the
 * schema and leave the chapter's own title alone.
 */
const candidate = (chapterId: string): Partial<FieldPatchEntry> => ({
  field: "chapter_candidate",
  data: { chapterId, candidate: { content: "新的正文", title: "", summary: null, wordCount: 4 } },
});

it("writes fields under the agent's name and marks what builds on them", () => {
  const { applied, skipped } = apply(
    { field: "outline", data: { main_goal: "复仇" } },
    { field: "promise_registry", data: { promises: [], beats: [] } },
    { field: "creative_brief", data: {} },
    { field: "world_setting", data: { premise: "太迟" }, fieldVersion: 2 },
    { field: "overview", data: { name: "无关" } },
  );
  // creative_brief brings version 4 against a stored 1 and fails on its lock alone; world_setting
  // brings 2 against 3. A name that creativeFieldKeySchema does not know is dropped without an
  // entry here.
  expect(skipped).toEqual([
    { field: "creative_brief", reason: "locked" },
    { field: "world_setting", reason: "outdated" },
  ]);
  expect(applied).toEqual(stored());
  // The version rises once for the whole set, however many fields it writes.
  expect(applied.meta.version).toBe(2);
  expect(applied.outline_v2?.main_goal).toBe("复仇");
  expect(applied.world_setting?.premise).toBe("边城");
  expect(applied.field_metadata?.outline).toEqual({
    version: 4,
    source: "agent",
    locked: false,
    dependsOn: [],
    stale: false,
  });
  // The set wrote none of these five. A field written in the same set stays fresh even if it
  // builds on another one written there.
  const stale = Object.entries(applied.field_metadata ?? {}).filter(([, metadata]) => metadata?.stale);
  expect(stale.map(([field]) => field).sort()).toEqual([
    "emotion_curve",
    "episode_outlines",
    "growth_curve",
    "pacing_curve",
    "scene_graph",
  ]);
});

it("makes edits in whatever is stored by then, and refuses alone those that no longer fit", () => {
  const card = (id: string, name = id) => ({ type: "prop", id, name }) as const;
  // With behind as null the card goes to the front. Version 0 does no harm, as edits are not
  // compared with the stored version.
  const add = (id: string): Partial<FieldPatchEntry> => ({
    id: `add ${id}`,
    field: "asset_cards",
    action: "edit",
    fieldVersion: 0,
    data: [{ path: [{ id }], value: card(id), behind: null }],
  });
  const rename = (id: string, name: unknown): Partial<FieldPatchEntry> => ({
    id: `rename ${id}`,
    field: "asset_cards",
    action: "edit",
    fieldVersion: 0,
    data: [{ path: [{ id }, "name"], value: name }],
  });
  // The second edit works on the outcome of the first, so 锁 ends up ahead of 灯.
  expect(apply(add("灯"), add("锁")).applied.asset_cards).toMatchObject([card("锁"), card("灯")]);
  // Three misfits, then one that fits: 灯 is there already, 船 is not there at all, and 3 finds its
  // place but fails the schema of the field. Only the first reports a name, since a card stands at
  // its misplaced path; the schema check gives none.
  const { applied, skipped } = apply(add("灯"), rename("船", "舟"), rename("锁", 3), rename("灯", "铜灯"));
  expect(skipped).toEqual([
    { id: "add 灯", field: "asset_cards", reason: "unfit", name: "灯" },
    { id: "rename 船", field: "asset_cards", reason: "unfit" },
    { id: "rename 锁", field: "asset_cards", reason: "unfit" },
  ]);
  expect(applied.asset_cards).toMatchObject([card("锁"), card("灯", "铜灯")]);
  // Each edit that fits adds one to the stored version: two from the first set and one from the
  // second make 3.
  expect(applied.field_metadata?.asset_cards?.version).toBe(3);
});

it("merges lists and records, and takes fields away", () => {
  const card = (id: string) => ({ type: "prop", id, name: id });
  // There are no cards yet, so this merge has to start the list that the next one extends.
  apply({ field: "asset_cards", action: "merge", data: [card("断剑")] });
  apply(
    { field: "asset_cards", action: "merge", data: [card("灯")] },
    { field: "world_setting", action: "merge", data: { era: "北地" } },
  );
  expect(stored().asset_cards?.map(({ id }) => id)).toEqual(["断剑", "灯"]);
  expect(stored().world_setting).toMatchObject({ premise: "边城", era: "北地" });
  // The merge left world_setting at version 4, and this patch brings 4 too. Only a lower number is
  // outdated, so the deletion goes through.
  apply({ field: "world_setting", action: "delete" });
  expect(stored()).not.toHaveProperty("world_setting");
});

it("accepts a drafted chapter once, and keeps the former text", () => {
  apply(candidate("c1"));
  expect(readFileSync(chapterFile(), "utf8")).toBe("---\norder: 3\n---\n新的正文");
  expect(stored().novel?.chapters[0]).toMatchObject({
    title: "雨",
    status: "draft",
    word_count: 4,
    last_run_id: "run",
  });
  // Exactly one former text is kept, front matter included.
  const history = join(project, ".brimel", "history", "chapters", "001.md");
  expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toEqual([
    "---\norder: 3\n---\n旧的正文",
  ]);
  expect(readdirSync(join(project, ".brimel"))).not.toContain("unfinished-save");

  // The chapter now carries last_run_id "run" and no draft of that run is waiting, so a second
  // acceptance changes nothing. Otherwise it would overwrite what the author has written since.
  writeFileSync(chapterFile(), "新的正文，又写了一段");
  apply(candidate("c1"));
  expect(readFileSync(chapterFile(), "utf8")).toBe("新的正文，又写了一段");
});

// Both the chapter and the decision fail here, but the error names the chapter alone, because
// decision faults are reported only when there are no chapter faults. The world_setting between
// them is saved before the throw.
it("saves what succeeded before it reports what did not", () => {
  const decision = { op: "drop", id: "d9", reason: "无" };
  expect(() =>
    apply(
      candidate("c9"),
      { field: "world_setting", data: { premise: "江南" } },
      { field: "story_decisions", data: { actions: [decision] } },
    ),
  ).toThrow(`Chapter c9 not found or has no sections in project at ${project}`);
  expect(stored().world_setting?.premise).toBe("江南");
  const saved = stored();
  // The first action is well formed but names a decision that does not exist; the second already
  // fails the schema. With nothing else in the set, both throw before any save.
  expect(() => apply({ field: "story_decisions", data: { actions: [decision] } })).toThrow("drop 目标 'd9' 不存在");
  expect(() => apply({ field: "story_decisions", data: { actions: [{ op: "forget" }] } })).toThrow(
    "story_decisions actions schema 校验失败: ",
  );
  // Identity, not equality: the store must still hold the very object from before.
  expect(stored()).toBe(saved);
});

// Unlike an unknown chapter, these faults break off the whole set. The new text of c1 waits in
// memory until saveProject, so it must not reach the disk either.
it.each([
  ["a chapter file outside the project", candidate("c2"), "Path escapes project directory"],
  ["a value that its field cannot hold", { field: "asset_cards", data: "none" } as const, "asset_cards"],
])("changes nothing for %s", (_case, patch, message) => {
  const before = stored();
  expect(() => apply(candidate("c1"), patch)).toThrow(message);
  expect(stored()).toBe(before);
  expect(readFileSync(chapterFile(), "utf8")).toContain("旧的正文");
});

it("accepts a single chapter with one time for chapter and document", () => {
  const land = (chapterId: string, folder = project) =>
    documents.landChapter(folder, { chapterId, runId: "run", candidate: { content: "新的正文" } });
  expect(land("c1")).toMatchObject({ chapterId: "c1", path: "chapters/001.md" });
  const { meta, novel } = stored();
  // Two separate readings of the clock could differ by a millisecond and fail here.
  expect(novel?.chapters[0]?.generated_at).toBe(meta.updated_at);
  expect(documents.loadChapterMarkdown(project, "chapters/001.md")).toContain("新的正文");
  expect(documents.loadChapterMarkdown(project, "chapters/002.md")).toBeNull();
  expect(documents.loadChapterMetadata(project, "c2")?.title).toBe("雪");
  // An unknown chapter and a folder without a project are told apart by their messages.
  expect(() => land("c9")).toThrow("Chapter c9 not found");
  expect(() => land("c1", join(project, "无"))).toThrow("Project not found at ");
});
