/*
 * Drives the material library from the outside: the tests put files into a folder, register them
 * or bring the whole folder in line, and then look at the records, the derived texts, the passage
 * tables and the cards. The program for the text threads is built once for all tests, while the
 * library is opened anew for each. Registering through the library's own helper also waits for the
 * passages, whereas registerMaterial comes back before they are made, and indexed() waits for
 * those still under way. Many expected counts rest on the sample novel, which has three chapters
 * with one passage each.
 */
import { once } from "node:events";
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { MaterialProvenance, ResolvedModel } from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { teachingOf, vectorFor } from "../../../../../../tests/support/craft-library";
import {
  type MaterialLibrary,
  SHORT_NOVEL as NOVEL,
  openMaterialLibrary,
} from "../../../../../../tests/support/material-library";
import { createTextThreads, type TextThreads } from "../../ground/text-thread/text-threads";
import { EMPTY_STATS } from "../craft/distillation/ledger";
import { decodeMaterialChunkCraftId } from "./material-ids";

let program: BuiltProgram;
let textThreads: TextThreads;
let library: MaterialLibrary;

beforeAll(async () => {
  program = await buildTextThread();
  textThreads = createTextThreads(program.file);
});
afterAll(() => program.remove());
beforeEach(() => {
  library = openMaterialLibrary(textThreads);
});
afterEach(() => library.close());

const globalLane = { scope: "global" } as const;

interface Row {
  id: string;
  name: string;
  /**
   * Null as long as the passage has no vector.
   */
  model: string | null;
}
const rows = (sql: string) => library.database.getDb().prepare<[], Row>(sql).all();
/**
 * Passages of the global lane are kept here, those of projects in the other table. Sorting by id
 * puts the chapters of one material in order.
 */
const craftRows = () =>
  rows(`SELECT craft_id AS id, name, model FROM tessary_craft_entry WHERE source_kind = 'material_chunk' ORDER BY id`);
const storyRows = () =>
  rows(`SELECT entry_id AS id, name, model FROM tessary_entry WHERE source_kind = 'material' ORDER BY id`);
/**
 * Counts the whole table, so that a vector left behind by a removed passage would show up too.
 */
const vectorCount = (table: "tessary_craft_vec" | "entry_vec") =>
  library.database.getDb().prepare(`SELECT count(*) FROM ${table}`).pluck().get();

it("names passages so that they can be found again", async () => {
  library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  // Written out in full, because records, passages and cards are tied together by this id. A
  // change in how it is made would cut stored data loose.
  expect(materialId).toBe("mat-2a6bdd669b08");
  expect(craftRows()).toMatchObject([
    { id: `mat:${materialId}.ch0#c0`, name: "a·第 1 章·c0" },
    { id: `mat:${materialId}.ch1#c0`, name: "a·第 2 章·c0" },
    { id: `mat:${materialId}.ch2#c0`, name: "a·第 3 章·c0" },
  ]);
  // One passage id brings the spans of its whole material, hence 3 below. The id of a card names
  // no material and is passed over.
  const spans = library.materialIndexer.lookupMaterialChunkSpans([`mat:${materialId}.ch1#c0`, "card:x"]);
  const derived = readFileSync(join(library.globalRoot, ".derived/a.md"), "utf8");
  const span = spans.get(`mat:${materialId}.ch1#c0`);
  // Spans count characters of the derived text, not of the source file.
  expect(derived.slice(span?.charStart, span?.charEnd)).toContain("街上没有人。");
  expect(spans.size).toBe(3);
  expect(decodeMaterialChunkCraftId(`mat:${materialId}.ch2#c5`)).toEqual({
    materialId,
    chapterIndex: 2,
    chunkIndex: 5,
  });
  // Decoding is strict: capitals, a lacking prefix and a trailing letter each make the id
  // unreadable.
  for (const id of [`mat:${materialId.toUpperCase()}.ch2#c5`, `${materialId}.ch2#c5`, `mat:${materialId}.ch2#c5x`]) {
    expect(decodeMaterialChunkCraftId(id)).toBeUndefined();
  }
});

// Both sources have the same path within their projects, so the path alone cannot tell them apart.
// The second gets an id of its own and must get the same one when it is registered again.
it("keeps the materials of a project and its copy apart", async () => {
  const [original, copy] = [library.addProject("长夜"), library.addProject("长夜 副本")];
  for (const { projectDir } of [original, copy]) library.write(projectDir, "materials/a.txt", NOVEL);
  const first = await library.register(original.lane, "a.txt");
  const second = await library.register(copy.lane, "a.txt");
  expect([first, second !== first, await library.register(copy.lane, "a.txt")]).toEqual([
    "mat-1122fa28875f",
    true,
    second,
  ]);
  // Three passages for each of the two projects.
  expect(storyRows()).toHaveLength(6);
  const { listMaterialRowsForLane, deleteMaterialRows } = library.materialIndexer;
  for (const { lane, projectId } of [original, copy]) {
    expect(listMaterialRowsForLane(lane)).toMatchObject([
      { projectId, provenance: { sourcePath: "materials/a.txt" }, chapterCount: 3 },
    ]);
  }
  await deleteMaterialRows(first);
  // The free path must not lead to a second record.
  expect(await library.register(copy.lane, "a.txt")).toBe(second);
  // Entry ids begin with the project id. What is left belongs to the copy, so the deletion took
  // the passages of the first project and no others.
  expect(storyRows().map(({ id }) => id.split(":")[0])).toEqual([copy.projectId, copy.projectId, copy.projectId]);
  // This folder belongs to no project that was added, so there is no project id to register under.
  expect(
    await library.materialIndexer.registerMaterial({ scope: "project", projectDir: library.home }, "a.txt"),
  ).toEqual({ outcome: "unregistered" });
});

// Both registrations look for a free id while the other is under way. If they settled on the same
// one, one project would end up without its material.
it("keeps the materials of two projects apart that are imported at the same time", async () => {
  const projects = [library.addProject("长夜"), library.addProject("渡口")];
  for (const { projectDir } of projects) library.write(projectDir, "materials/a.txt", NOVEL);
  await Promise.all(projects.map(({ lane }) => library.register(lane, "a.txt")));
  const counts = projects.map(
    ({ projectId }) => library.materialIndexer.listMaterialSummaries("project", projectId).length,
  );
  expect(counts).toEqual([1, 1]);
  expect(storyRows()).toHaveLength(6);
});

// After the copy the original moves on. The copy must keep the corrected text and the entered name
// and author, and take nothing over from the later version.
it("takes what the author has corrected and entered along into a copied project", async () => {
  const [original, copy] = [library.addProject("长夜"), library.addProject("长夜 副本")];
  const { materialIndexer } = library;
  const text = (projectDir: string) => join(projectDir, "materials/.derived/a.md");
  library.write(original.projectDir, "materials/a.txt", NOVEL);
  await materialIndexer.registerMaterial(original.lane, "a.txt", { name: "夜航", provenance: { author: "甲" } });
  const corrected = readFileSync(text(original.projectDir), "utf8").replace("街上没有人", "街上空无一人");
  writeFileSync(text(original.projectDir), corrected);
  // The derived text is copied with the folder, the record separately. Without the record the
  // corrected text would be taken for that of an older source and made anew.
  cpSync(original.projectDir, copy.projectDir, { recursive: true });
  materialIndexer.copyMaterialRows(original.projectId, copy.projectId);
  // A fourth chapter in the original alone: if the copy still shows 3, its record stands on its
  // own.
  library.write(original.projectDir, "materials/a.txt", `${NOVEL}第四章 天明\n天亮了。\n`);
  await library.register(original.lane, "a.txt");

  // A copied record comes without spans, so its passages have to be made here.
  await materialIndexer.backfillProjectMaterials(copy.projectDir);
  await library.register(copy.lane, "a.txt");
  expect(readFileSync(text(copy.projectDir), "utf8")).toBe(corrected);
  const copied = { name: "夜航", provenance: { author: "甲", sourcePath: "materials/a.txt" }, chapterCount: 3 };
  expect(materialIndexer.listMaterialRowsForLane(copy.lane)).toMatchObject([copied]);
  expect(storyRows().filter(({ id }) => id.startsWith(copy.projectId))).toHaveLength(3);
});

// Name, author and medium of the first registration win over those of the second. The url was not
// known before, so the second one may fill it in.
it("keeps what the author has entered, and fills what is missing", async () => {
  library.write(library.globalRoot, "a.txt", NOVEL);
  const { registerMaterial, getMaterialRow } = library.materialIndexer;
  await registerMaterial(globalLane, "a.txt", { name: "夜航", provenance: { author: "甲", medium: "novel" } });
  const url = "https://example.org/";
  await registerMaterial(globalLane, "a.txt", { name: "别名", provenance: { author: "乙", medium: "video", url } });
  expect(getMaterialRow("mat-2a6bdd669b08")).toMatchObject({
    name: "夜航",
    provenance: { author: "甲", medium: "novel", url },
  });
});

// Both files lead to the same derived text, since the extension is dropped: 夜航.txt and 夜航.md would
// each write 夜航.md.
it("refuses a source whose text would replace that of another one, until that one is gone", async () => {
  const owner = library.write(library.globalRoot, "书/夜航.txt", NOVEL);
  library.write(library.globalRoot, "书/夜航.md", "# 别的书\n\n完全不同的内容。");
  const first = await library.register(globalLane, "书/夜航.txt");
  const derived = () => readFileSync(join(library.globalRoot, ".derived/书/夜航.md"), "utf8");
  const before = derived();
  expect(await library.materialIndexer.registerMaterial(globalLane, "书/夜航.md")).toEqual({
    outcome: "rejected",
    reason: "stem-conflict",
  });
  expect(derived()).toBe(before);
  // Matching against a list also checks its length, so the conflict is logged once, with both
  // paths.
  expect(library.logged).toMatchObject([{ relPath: "书/夜航.md", owner: "书/夜航.txt" }]);

  rmSync(owner);
  // The first source is gone from the disk, but its record is still there. Registering the second
  // has to clear away that record and its passages before it can take the place.
  const second = await library.register(globalLane, "书/夜航.md");
  expect(library.materialIndexer.listMaterialSummaries("global").map(({ materialId }) => materialId)).toEqual([second]);
  expect(craftRows().some(({ id }) => id.includes(first))).toBe(false);
});

it("records a lasting failure, and removes a material only when its file is really gone", async () => {
  const file = library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  const { cardId } = library.addCard("先压后扬", { teachings: [teachingOf("压", materialId)] });
  // White space alone counts as an empty text.
  writeFileSync(file, "  \n");
  const { registerMaterial, getMaterialRow, backfillGlobalMaterials } = library.materialIndexer;
  expect(await registerMaterial(globalLane, "a.txt")).toMatchObject({
    outcome: "rejected",
    reason: "empty",
    materialId,
  });
  // The record outlives the failure. It loses its chapters and keeps its name.
  expect(getMaterialRow(materialId)).toMatchObject({ status: "failed", chapters: [], name: "a" });
  // The failure is remembered with the file, so an unchanged file is skipped and not tried again.
  expect(await backfillGlobalMaterials()).toEqual({ registered: 0, skipped: 1, orphaned: 0 });

  // The disk with the folder is not plugged in.
  const brimel = dirname(library.globalRoot);
  // The folder above is moved away, so the whole library folder is missing and not just one file.
  // That must not be read as a deletion.
  renameSync(brimel, `${brimel}-away`);
  await backfillGlobalMaterials();
  expect(getMaterialRow(materialId)).toBeDefined();
  renameSync(`${brimel}-away`, brimel);

  rmSync(file);
  // Now the folder is there and the file is not, which does count as gone.
  expect(await registerMaterial(globalLane, "a.txt")).toEqual({ outcome: "orphaned", materialId });
  expect([getMaterialRow(materialId), craftRows()]).toEqual([undefined, []]);
  // The card itself stays, with its teaching marked as stale.
  expect(library.cards.getCraftCard(cardId)?.teachings).toMatchObject([{ stale: true }]);
});

// The source is first emptied and then gets its old content back. The derived text has to survive
// the failed state in between, or the correction would be lost when the same source can be read
// again.
it("keeps the author's corrections when a source could not be read for a while", async () => {
  const file = library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  const derived = join(library.globalRoot, ".derived/a.md");
  const corrected = readFileSync(derived, "utf8").replace("街上没有人", "街上空无一人");
  writeFileSync(derived, corrected);
  for (const [text, status] of [
    ["", "failed"],
    [NOVEL, "ready"],
  ] as const) {
    writeFileSync(file, text);
    await library.materialIndexer.registerMaterial(globalLane, "a.txt");
    expect(library.materialIndexer.getMaterialRow(materialId)?.status).toBe(status);
  }
  expect(readFileSync(derived, "utf8")).toBe(corrected);
});

it("knows a source again that was away, with all that the author has said and corrected", async () => {
  const file = library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  const { updateName, getMaterialRow, backfillGlobalMaterials } = library.materialIndexer;
  updateName(materialId, "情绪课");
  const derived = join(library.globalRoot, ".derived/a.md");
  const corrected = readFileSync(derived, "utf8").replace("街上没有人", "街上空无一人");
  writeFileSync(derived, corrected);

  // With the ending .away the file no longer counts as a source, and the one at the old path is
  // missing.
  renameSync(file, `${file}.away`);
  expect(await backfillGlobalMaterials()).toMatchObject({ orphaned: 1 });
  renameSync(`${file}.away`, file);
  await backfillGlobalMaterials();
  // The record that is set aside does not carry the spans, so three of them show that the passages
  // were made again after the return.
  expect(getMaterialRow(materialId)).toMatchObject({ name: "情绪课", chunkSpans: [{}, {}, {}] });
  expect(readFileSync(derived, "utf8")).toBe(corrected);

  rmSync(file);
  await backfillGlobalMaterials();
  // Same path, other content: this is a different source, which takes its name from the file and
  // not from what the author said of the former one.
  writeFileSync(file, "另一份讲义。");
  await backfillGlobalMaterials();
  expect(getMaterialRow(materialId)?.name).toBe("a");
});

it("follows a source that was renamed, with all that the author has said and corrected", async () => {
  const { globalRoot } = library;
  const file = library.write(globalRoot, "a.txt", NOVEL);
  const other = library.write(globalRoot, "b.txt", "别的讲义");
  // Has the same content as a.txt and stays where it is. Content alone would point to two sources,
  // and the one still in place must not be mistaken for the one that moved.
  library.write(globalRoot, "copy.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  const { updateName, backfillGlobalMaterials, getMaterialRow, listMaterialSummaries } = library.materialIndexer;
  await backfillGlobalMaterials();
  updateName(materialId, "情绪课");
  const derived = join(globalRoot, ".derived/a.md");
  const corrected = readFileSync(derived, "utf8").replace("街上没有人", "街上空无一人");
  writeFileSync(derived, corrected);

  mkdirSync(join(globalRoot, "讲义"));
  renameSync(file, join(globalRoot, "讲义/一.txt"));
  renameSync(other, join(globalRoot, "讲义/二.txt"));
  await backfillGlobalMaterials();
  // The list is sorted by path. The name that the author gave moves along, while the other
  // material takes the name of its new file.
  expect(listMaterialSummaries("global").map(({ name }) => name)).toEqual(["copy", "情绪课", "二"]);
  expect(readFileSync(join(globalRoot, ".derived/讲义/一.md"), "utf8")).toBe(corrected);
  // The derived text has moved with its source and leaves nothing at the old place.
  expect(existsSync(derived)).toBe(false);

  // A new source now lies at the first path. The moved material keeps its id all the same, through
  // a second move as well, so the newcomer has to get another one.
  library.write(globalRoot, "a.txt", "另一份讲义。");
  await backfillGlobalMaterials();
  renameSync(join(globalRoot, "讲义/一.txt"), join(globalRoot, "一.txt"));
  await backfillGlobalMaterials();
  expect(getMaterialRow(materialId)).toMatchObject({ name: "情绪课", provenance: { sourcePath: "一.txt" } });
  const names = listMaterialSummaries("global").map(({ name }) => name);
  expect(names.sort()).toEqual(["a", "copy", "二", "情绪课"]);
});

it("leaves the text of a source to the one that came in its place", async () => {
  const { globalRoot, write, register } = library;
  const file = write(globalRoot, "a.txt", NOVEL);
  await register(globalLane, "a.txt");
  mkdirSync(join(globalRoot, "旧"));
  renameSync(file, join(globalRoot, "旧/a.txt"));
  write(globalRoot, "a.md", "新的讲义说的是别的事。");
  // The newcomer is registered first, while the derived text of the moved source still lies where
  // its own has to go. The order matters: it must replace that text, and the moved source must get
  // its text back at the new place.
  for (const path of ["a.md", "旧/a.txt"]) await register(globalLane, path);
  expect(readFileSync(join(globalRoot, ".derived/a.md"), "utf8")).toContain("新的讲义");
  expect(readFileSync(join(globalRoot, ".derived/旧/a.md"), "utf8")).toContain("街上没有人");
});

it("tells its cards that a source is there again", async () => {
  const { cards, distillLedgers, materialIndexer } = library;
  const file = library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  // The first quotation stands in the novel, the second does not. When the source returns, the
  // first becomes valid again and the second stays stale.
  const { cardId } = library.addCard("先压后扬", {
    teachings: [teachingOf("街上没有人。", materialId), teachingOf("街上全是人。", materialId)],
  });
  // A ledger with a date of distillation goes back to "done" after an absence; without one it
  // would be removed.
  const distilledAt = "2031-01-01T00:00:00.000Z";
  const text = { contentHash: `sha256:${"1".repeat(64)}`, derivedHash: `sha256:${"2".repeat(64)}` };
  const run = { materialId, ...text, status: "done", phase: null, error: null, distilledAt } as const;
  distillLedgers.upsertCraftDistillLedger({ ...run, stats: { ...EMPTY_STATS } });
  // The state of the ledger, followed by the stale mark of each teaching in the order of the card.
  const known = () => [
    distillLedgers.getCraftDistillLedger(materialId)?.status,
    ...(cards.getCraftCard(cardId)?.teachings.map(({ stale }) => stale) ?? []),
  ];

  renameSync(file, `${file}.away`);
  await materialIndexer.backfillGlobalMaterials();
  expect(known()).toEqual(["material-deleted", true, true]);
  renameSync(`${file}.away`, file);
  await materialIndexer.backfillGlobalMaterials();
  expect(known()).toEqual(["done", false, true]);
  const renamed = join(library.globalRoot, "b.txt");
  renameSync(file, renamed);
  await materialIndexer.backfillGlobalMaterials();
  // A rename is no deletion in the eyes of the cards, so nothing changes here.
  expect(known()).toEqual(["done", false, true]);
  // Back to the first path, so that the registration below meets the same id.
  renameSync(renamed, file);
  await materialIndexer.backfillGlobalMaterials();

  // Deleting also drops what was set aside. The source then returns as a new one: its ledger is
  // removed, hence undefined below, but the quotation that is found in the text counts again.
  await materialIndexer.deleteMaterialRows(materialId);
  expect(known()).toEqual(["material-deleted", true, true]);
  await library.register(globalLane, "a.txt");
  expect(known()).toEqual([undefined, false, true]);
});

// While the first project's record waits to be brought back, the second registers the same content
// at the same path. The search for known content stays within the lane, so the name given in the
// first must not turn up in the second.
it("keeps what was said of a source that is away from another project with the same source", async () => {
  const [first, second] = [library.addProject("长夜"), library.addProject("白昼")];
  const { updateName, backfillProjectMaterials, listMaterialRowsForLane } = library.materialIndexer;
  const file = library.write(first.projectDir, "materials/a.txt", NOVEL);
  updateName(await library.register(first.lane, "a.txt"), "情绪课");
  renameSync(file, `${file}.away`);
  await backfillProjectMaterials(first.projectDir);

  library.write(second.projectDir, "materials/a.txt", NOVEL);
  await library.register(second.lane, "a.txt");
  expect(listMaterialRowsForLane(second.lane)).toMatchObject([{ name: "a", projectId: second.projectId }]);
  renameSync(`${file}.away`, file);
  await backfillProjectMaterials(first.projectDir);
  expect(listMaterialRowsForLane(first.lane)).toMatchObject([{ name: "情绪课", projectId: first.projectId }]);
});

it("embeds what is new, once, and all anew for another model", async () => {
  const { provider } = library;
  // Takes one entry for each text sent, so its length tells how many passages were embedded.
  const asked: string[] = [];
  provider.embed = async ({ modelId }, texts) => {
    asked.push(...texts.map(() => modelId));
    return texts.map(vectorFor);
  };
  library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  const { reindexMaterial } = library.materialIndexer;
  // No model is set yet. Without vectors to be had and with the same words in the index, the run
  // has nothing to write.
  expect(await reindexMaterial(materialId)).toEqual({ outcome: "hash-skip", chunkCount: 3 });
  provider.model = "first";
  // The text is unchanged, but now there is a model and the passages lack vectors, so they are
  // written again. The run after that finds them complete.
  expect((await reindexMaterial(materialId)).outcome).toBe("written");
  expect((await reindexMaterial(materialId)).outcome).toBe("hash-skip");
  expect([asked, vectorCount("tessary_craft_vec")]).toEqual([["first", "first", "first"], 3]);

  // A run that was cut short leaves a mixture.
  library.database.getDb().exec("DELETE FROM tessary_craft_entry WHERE craft_id LIKE '%.ch1#c0'");
  // The record still speaks of 3 passages while the index has 2, which rules out the skip.
  expect((await reindexMaterial(materialId)).outcome).toBe("written");
  expect(craftRows()).toHaveLength(3);

  provider.model = "second";
  // One vector for three texts cannot be matched to them.
  provider.embed = async () => [vectorFor("一")];
  expect((await reindexMaterial(materialId)).outcome).toBe("written");
  // No vector of the first model is left beside passages of the second. Null in each row means
  // that they are found by their words until the vectors are renewed.
  expect(craftRows().map(({ model }) => model)).toEqual([null, null, null]);
  provider.embed = async (_, texts) => texts.map(vectorFor);
  await library.materialIndexer.renewSharedMaterials(() => ({ modelId: "second" }) as ResolvedModel);
  expect(craftRows().map(({ model }) => model)).toEqual(["second", "second", "second"]);
});

// Runs for both lanes, because each has its own table and its own form of name: the craft passages
// also carry the number of the piece, the story passages just the chapter.
it("finds a renamed material by its new name, and asks for no vectors again", async () => {
  const { materialIndexer, provider, indexed } = library;
  const project = library.addProject("长夜");
  const calls = vi.fn(async (_model: unknown, texts: readonly string[]) => texts.map(vectorFor));
  Object.assign(provider, { model: "first", embed: calls });
  library.write(library.globalRoot, "a.txt", NOVEL);
  library.write(project.projectDir, "materials/a.txt", NOVEL);
  const ids = [await library.register(globalLane, "a.txt"), await library.register(project.lane, "a.txt")];
  // Forgets the calls made for the registrations, so that the check below sees what the renaming
  // alone asks for.
  calls.mockClear();

  for (const materialId of ids) materialIndexer.updateName(materialId, "夜航船");
  await indexed();
  expect(craftRows().map(({ name }) => name)).toEqual(["夜航船·第 1 章·c0", "夜航船·第 2 章·c0", "夜航船·第 3 章·c0"]);
  const renamed = ["夜航船·第 1 章", "夜航船·第 2 章", "夜航船·第 3 章"];
  expect(storyRows().map(({ name }) => name)).toEqual(renamed);
  // As a crash in the middle leaves them.
  library.database.getDb().exec("UPDATE tessary_entry SET name = 'a·第 3 章' WHERE name LIKE '%第 3 章'");
  // The last passage bears the old name again, and that is the one a reindex looks at to decide
  // whether all have to be renamed.
  await materialIndexer.reindexMaterial(ids[1] ?? "");
  expect(storyRows().map(({ name }) => name)).toEqual(renamed);
  expect(calls).not.toHaveBeenCalled();
  // The names must have reached the full-text tables too, or a search for the new name would find
  // nothing: 3 hits in each, one for each chapter.
  for (const index of ["tessary_craft_fts", "entry_fts"]) {
    const found = `SELECT count(*) FROM ${index} WHERE ${index} MATCH '夜航船'`;
    expect(library.database.getDb().prepare(found).pluck().get()).toBe(3);
  }
});

it("renews the vectors of all that can be read once after the model has changed, and none at the next start", async () => {
  const { provider, documents } = library;
  let requests = 0;
  provider.embed = async (_, texts) => {
    requests += 1;
    return texts.map(vectorFor);
  };
  provider.model = "first";
  const damaged = library.write(library.globalRoot, "a.txt", NOVEL);
  library.write(library.globalRoot, "b.txt", NOVEL);
  await library.materialIndexer.backfillGlobalMaterials();
  // The source can no longer be read, but its passages from before stay in the index.
  writeFileSync(damaged, " ");
  await library.register(globalLane, "a.txt");

  provider.model = "second";
  await documents.renewStaleVectors();
  // The passages of the damaged one are still found by their words.
  expect(craftRows().map(({ model }) => model)).toEqual([null, null, null, "second", "second", "second"]);
  // The three vectors belong to the intact material. Those of the former model are gone.
  expect(vectorCount("tessary_craft_vec")).toBe(3);
  requests = 0;
  await documents.renewStaleVectors();
  // The damaged material still has passages without vectors. It must not lead to a new request at
  // every start.
  expect(requests).toBe(0);
});

it("takes in more while the vectors of a long novel are made, and a new version of that novel too", async () => {
  const { provider, materialIndexer } = library;
  const held = new AbortController();
  provider.model = "embedder";
  provider.embed = async (_, texts) => {
    // Holds back each request until the test lets go. The check beforehand is needed because an
    // event that has already fired would not come again, and later requests would wait forever.
    if (!held.signal.aborted) await once(held.signal, "abort");
    return texts.map(vectorFor);
  };
  const file = library.write(library.globalRoot, "a.txt", NOVEL);
  library.write(library.globalRoot, "b.txt", NOVEL);
  // Starts the making of vectors for the three-chapter version, which then hangs.
  await materialIndexer.registerMaterial(globalLane, "a.txt");
  writeFileSync(file, `${NOVEL}第四章 天明\n天亮了。\n`);
  for (const name of ["b.txt", "a.txt"]) {
    expect(await materialIndexer.registerMaterial(globalLane, name)).toMatchObject({ outcome: "registered" });
  }
  // The records are up to date with 4 and 3 chapters, though no request for vectors has been
  // answered.
  expect(materialIndexer.listMaterialSummaries("global").map(({ chapterCount }) => chapterCount)).toEqual([4, 3]);
  expect(craftRows()).toEqual([]);

  held.abort();
  await library.indexed();
  // The run that began with the older text must not have the last word: a.txt ends with 4 spans
  // and b.txt with 3, which makes the 7 passages below.
  expect(materialIndexer.listMaterialRows("global").map(({ chunkSpans }) => chunkSpans.length)).toEqual([4, 3]);
  expect(craftRows()).toHaveLength(7);
});

it("leaves no passage of a material that is deleted while its vectors are made", async () => {
  const { lane } = library.addProject("长夜");
  library.write(join(library.home, "长夜"), "materials/a.txt", NOVEL);
  const materialId = await library.register(lane, "a.txt");
  let deleted: Promise<void> | undefined;
  // Set after the registration, so that the deletion built into the function below is set off by
  // the reindex and not earlier.
  library.provider.model = "embedder";
  library.provider.embed = async (_, texts) => {
    // Deletes the material in the middle of the run. The record is gone at once, so the portions
    // that follow find nothing registered and write nothing.
    deleted = library.materialIndexer.deleteMaterialRows(materialId);
    return texts.map(vectorFor);
  };
  expect((await library.materialIndexer.reindexMaterial(materialId)).outcome).toBe("unregistered");
  // The passages are removed in portions after the record, so the tables can be judged when this
  // has ended.
  await deleted;
  expect([storyRows(), vectorCount("entry_vec")]).toEqual([[], 0]);
});

it("finishes a deletion that was cut short", async () => {
  const { projectDir, lane } = library.addProject("长夜");
  for (const folder of [join(projectDir, "materials"), library.globalRoot]) {
    for (const name of ["a.txt", "b.txt", "c.txt"]) library.write(folder, name, NOVEL);
  }
  const { backfillMaterials } = library.materialIndexer;
  for (const descriptor of [lane, globalLane]) {
    await backfillMaterials(descriptor);
    rmSync(join(descriptor === lane ? join(projectDir, "materials") : library.globalRoot, "b.txt"));
  }
  // Takes away the records alone and leaves the passages, as when the program stops right after
  // the first step of a deletion.
  library.database.getDb().exec("DELETE FROM tessary_material WHERE source_path LIKE '%b.txt'");
  for (const descriptor of [lane, globalLane]) await backfillMaterials(descriptor);
  // Of three materials two are left in each lane, with three passages each. Bringing the folder in
  // line has removed passages that no record speaks for.
  expect([storyRows().length, craftRows().length]).toEqual([6, 6]);
});

it("brings the register in line with the folder", async () => {
  const paths = ["b.txt", "a.txt", "子/c.md"];
  // The picture is not a kind of source, and the hidden folder is passed over, so three of the
  // five files count.
  for (const path of [...paths, "图.jpg", ".隐藏/d.txt"]) library.write(library.globalRoot, path, NOVEL);
  const { backfillGlobalMaterials, listMaterialSummaries } = library.materialIndexer;
  expect(await backfillGlobalMaterials()).toEqual({ registered: 3, skipped: 0, orphaned: 0 });
  expect(library.readings.toSorted()).toEqual(["a.txt", "b.txt", "子/c.md"]);

  rmSync(join(library.globalRoot, "a.txt"));
  // A time stamp well ahead marks the file as changed, even if both writes fall into the same
  // moment.
  const later = new Date(Date.now() + 5000);
  utimesSync(library.write(library.globalRoot, "b.txt", `${NOVEL}第四章 天明\n天亮了。\n`), later, later);
  // One of each: b.txt has changed, 子/c.md has not, and a.txt is gone.
  expect(await backfillGlobalMaterials()).toEqual({ registered: 1, skipped: 1, orphaned: 1 });
  expect(listMaterialSummaries("global").map(({ chapterCount }) => chapterCount)).toEqual([4, 3]);
});

it("reads no source again that only has a new time stamp, whether or not its record knows the file", async () => {
  const source = library.write(library.globalRoot, "a.txt", NOVEL);
  const materialId = await library.register(globalLane, "a.txt");
  const { backfillGlobalMaterials, getRegisteredSource, updateProvenance } = library.materialIndexer;
  const provenance = () => getRegisteredSource(materialId)?.provenance as MaterialProvenance;
  const known = provenance();
  // JSON drops a value that is undefined, so the record no longer knows the content of its file.
  // The next pass has to fill that in without reading the source as new.
  updateProvenance(materialId, { ...known, sourceHash: undefined });
  await backfillGlobalMaterials();
  expect(provenance()).toEqual(known);

  const later = new Date(Date.now() + 5000);
  utimesSync(source, later, later);
  expect(await backfillGlobalMaterials()).toMatchObject({ registered: 0, skipped: 1 });
  // The one entry comes from the first registration.
  expect(library.readings).toEqual(["a.txt"]);
});

it("follows the files of other programs and edits of the derived texts, but not its own imports", async () => {
  const { projectDir, projectId, lane } = library.addProject("长夜");
  library.watchers.startProjectMaterialWatcher(projectDir);
  // Waits for an event with this reason, as the watcher reports with some delay.
  const heard = (reason: string) =>
    vi.waitFor(() => expect(library.events).toContainEqual(expect.objectContaining({ reason, projectId })), 8000);

  library.write(projectDir, "materials/b.txt", NOVEL);
  await heard("reingested");
  // Lies beside the materials folder and must not be taken in.
  library.write(projectDir, "notes/c.txt", NOVEL);
  const imported = library.write(projectDir, "materials/a.txt", NOVEL);
  const materialId = await library.register(lane, "a.txt");
  // Leaves the watcher time to react to the library's own import. If it did, a.txt would stand
  // twice in the readings below.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(library.readings).toEqual(["b.txt", "a.txt"]);

  // Emptied so that the waits below cannot be met by earlier events.
  library.events.length = 0;
  const derived = join(projectDir, "materials/.derived/a.md");
  writeFileSync(derived, readFileSync(derived, "utf8").replace("街上没有人", "街上全是人"));
  await heard("reindexed");
  expect(library.events).toContainEqual({ scope: "project", projectId, materialId, reason: "reindexed" });

  rmSync(imported);
  await heard("deleted");
  // The derived text stays on the disk when its source is deleted, for the case that it returns;
  // its passages go.
  expect([existsSync(derived), storyRows().some(({ id }) => id.includes(materialId))]).toEqual([true, false]);
});

it("takes in what another program puts there beside a heavy book, and says which file cannot be read", async () => {
  const { projectDir, projectId, lane } = library.addProject("长夜");
  let finish = (): void => undefined;
  // Holds the reading of a.txt until finish is called. The function is at hand at once, because a
  // promise runs its executor immediately.
  library.heavy.set("a.txt", new Promise((resolve) => (finish = resolve)));
  library.watchers.startProjectMaterialWatcher(projectDir);
  for (const [name, text] of Object.entries({ "a.txt": NOVEL, "b.pdf": "%PDF-1.4 坏", "c.txt": NOVEL })) {
    library.write(projectDir, `materials/${name}`, text);
  }
  const unread = { name: "b.pdf", error: expect.stringContaining("PDF") };
  await vi.waitFor(
    () => expect(library.events).toContainEqual({ scope: "project", projectId, reason: "unread", unread }),
    20_000,
  );
  const states = () => library.materialIndexer.listMaterialRowsForLane(lane).map(({ name, status }) => [name, status]);
  // The broken file has been recorded as failed and c.txt is ready, while a.txt is still being
  // read and has no record yet.
  expect(states()).toEqual([
    ["b", "failed"],
    ["c", "ready"],
  ]);
  finish();
  await vi.waitFor(() => expect(states()).toHaveLength(3), 20_000);

  // Put there while the project was closed, and named once.
  library.watchers.stopProjectMaterialWatcher();
  // An empty file with this ending cannot be read either. The watcher is stopped, so the next
  // opening has to notice it.
  library.write(projectDir, "materials/d.pdf", "");
  library.events.length = 0;
  // Two openings and one message: the second finds the failure recorded and does not report it
  // again.
  for (let opening = 0; opening < 2; opening++) await library.materialIndexer.backfillProjectMaterials(projectDir);
  await vi.waitFor(
    () => expect(library.events).toMatchObject([{ reason: "unread", unread: { name: "d.pdf" } }]),
    20_000,
  );
});
