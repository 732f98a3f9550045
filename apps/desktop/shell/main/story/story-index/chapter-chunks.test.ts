import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";

let projects: IndexedProjects;
let folder: string;
let write: (file: string, text: string) => void;

beforeEach(async () => {
  projects = await openIndexedProjects();
  ({ folder, write } = projects.addProject("长夜"));
});
afterEach(() => projects.close());

const RAIN = "雨下了一夜，渡口的灯始终没有亮。";
/** Long enough for two passages. */
const LONG = `${RAIN.repeat(26)}\n\n${"他把账本合上，等天亮。".repeat(40)}`;

const reindex = (chapterId: string) => projects.storyIndex.reindexChapter("00001", folder, chapterId);
const rebuild = (force = false) => projects.storyIndex.rebuildChapterChunks("00001", folder, { force });
const found = (words: string) => projects.find(words).map(({ id }) => id);
const models = () => projects.find().map(({ model, isPending }) => (isPending ? "pending" : model));

it("finds a chapter by its passages, and embeds it again only when it has changed", async () => {
  write("chapters/雨.md", LONG);
  expect(await reindex("雨")).toEqual({ outcome: "written", chunkCount: 2 });
  expect([found("始终没有亮"), found("账本合上")]).toEqual([["00001:雨#c0"], ["00001:雨#c1"]]);
  expect(projects.find().map(({ name }) => name)).toEqual(["雨·段1", "雨·段2"]);
  expect(projects.vectorIds()).toEqual(["00001:雨#c0", "00001:雨#c1"]);

  write("chapters/雨.md", `\uFEFF${LONG.replaceAll("\n", "\r\n")}`);
  expect(await reindex("雨")).toEqual({ outcome: "hash-skip", chunkCount: 2 });
  expect(projects.embeddedTexts()).toHaveLength(2);

  write("chapters/雨.md", RAIN);
  expect(await reindex("雨")).toEqual({ outcome: "written", chunkCount: 1 });
  expect([found("账本合上"), projects.vectorIds()]).toEqual([[], ["00001:雨#c0"]]);

  write("chapters/雨.md", " \n");
  expect(await reindex("雨")).toEqual({ outcome: "empty", chunkCount: 0 });
  expect([found("始终没有亮"), projects.vectorIds()]).toEqual([[], []]);
});

it("keeps a passage waiting until it has its vector, while its words are found at once", async () => {
  write("chapters/雨.md", RAIN);
  projects.server.scriptFor("embeddings", { status: 400 });
  await reindex("雨");
  expect(projects.logged.at(-1)).toMatchObject({ msg: "chapter chunk reindex: embed failed - FTS-only" });
  expect([found("始终没有亮"), models()]).toEqual([["00001:雨#c0"], ["pending"]]);

  projects.settings.embeddingModel = undefined;
  expect(await reindex("雨")).toMatchObject({ outcome: "written" });
  expect([projects.vectorIds(), models()]).toEqual([[], ["pending"]]);

  projects.settings.embeddingModel = "embedder";
  await reindex("雨");
  expect([projects.vectorIds(), models()]).toEqual([["00001:雨#c0"], ["embedder"]]);
});

it("keeps the newer text of a chapter that was saved while the older one was being embedded", async () => {
  write("chapters/雨.md", RAIN);
  projects.server.answer(({ body }) => (body.input?.includes(RAIN) ? { text: "", firstByteAfterMs: 100 } : undefined));
  const older = reindex("雨");
  write("chapters/雨.md", "雨停了，天亮了。");
  await Promise.all([older, reindex("雨")]);
  expect([found("始终没有亮"), found("雨停了")]).toEqual([[], ["00001:雨#c0"]]);
});

it("sends a novel in one file by slices, and stores no vector when one of them fails", async () => {
  write("chapters/全书.md", LONG.repeat(20));
  let calls = 0;
  projects.server.answer(() => (++calls === 2 ? { status: 400 } : undefined));
  const { chunkCount } = await reindex("全书");
  expect(chunkCount).toBeGreaterThan(32);
  expect(projects.vectorIds()).toEqual([]);

  projects.server.requests.splice(0);
  await reindex("全书");
  expect(projects.vectorIds()).toHaveLength(chunkCount);
  expect(Math.max(...projects.server.requests.map(({ body }) => body.input?.length ?? 0))).toBe(32);
});

it("reads a chapter anew when a crash left only part of its passages", async () => {
  write("chapters/雨.md", LONG);
  for (const crash of [
    "DELETE FROM tessary_entry WHERE entry_id = '00001:雨#c0'",
    "UPDATE tessary_entry SET content_hash = 'of an older text' WHERE entry_id = '00001:雨#c1'",
  ]) {
    await reindex("雨");
    projects.database.getDb().exec(crash);
    expect(await reindex("雨")).toEqual({ outcome: "written", chunkCount: 2 });
  }
});

it("never mixes the vectors of two models in one project", async () => {
  write("chapters/1.md", RAIN);
  write("chapters/2.md", "第二天，桥断了。");
  await rebuild();
  projects.settings.embeddingModel = "another";
  write("chapters/2.md", "第二天，桥修好了。");
  expect(await rebuild()).toEqual({ reindexed: 1, orphaned: 0 });
  expect(models()).toEqual(["embedder", "pending"]);
  await rebuild(true);
  expect(models()).toEqual(["another", "another"]);
});

it("rebuilds a project one run after another, and forgets the chapters that are gone", async () => {
  for (const name of ["a_1.md", "ab1.md", "notes.txt", "草稿/b.md"]) write(`chapters/${name}`, RAIN);
  expect(await Promise.all([rebuild(), rebuild()])).toEqual([
    { reindexed: 2, orphaned: 0 },
    { reindexed: 0, orphaned: 0 },
  ]);
  rmSync(join(folder, "chapters", "a_1.md"));
  expect(await rebuild()).toEqual({ reindexed: 0, orphaned: 1 });
  expect(projects.vectorIds()).toEqual(["00001:ab1#c0"]);

  rmSync(folder, { recursive: true });
  expect([await rebuild(), await reindex("ab1")]).toMatchObject([{ orphaned: 0 }, { outcome: "missing" }]);
  expect(found("始终没有亮")).toHaveLength(1);

  write("../outside.md", RAIN);
  expect(await reindex("../../outside")).toEqual({ outcome: "missing", chunkCount: 0 });
});
