import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { MaterialChangedEvent, ResolvedModel } from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import {
  type CraftLibrary,
  openCraftLibrary,
  teachingOf,
  vectorFor,
} from "../../../../../../tests/support/craft-library";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createTextThreads, type TextThreads } from "../../ground/text-thread/text-threads";
import { createProjectRepository } from "../../workspace/project-registry/project-repository";
import { createDocumentReading } from "../document-reading/parse-document";
import { decodeMaterialChunkCraftId } from "./material-ids";
import { createMaterials, type Materials } from "./materials";

let program: BuiltProgram;
let textThreads: TextThreads;
let library: CraftLibrary;
let materials: Materials;
let events: MaterialChangedEvent[];
let logged: Record<string, unknown>[];
/** How often a source was read. */
let readings: string[];

beforeAll(async () => {
  program = await buildTextThread();
  textThreads = createTextThreads(program.file);
});
afterAll(() => program.remove());

beforeEach(() => {
  library = openCraftLibrary();
  events = [];
  readings = [];
  const { log, entries } = createRecordedLog();
  logged = entries;
  const reading = createDocumentReading({
    parserSettings: { readDocParserConfig: () => ({}) },
    netFetch: () => Promise.reject(new Error("no network here")),
    textThreads,
    log,
  });
  materials = createMaterials({
    home: library.home,
    database: library.database,
    projectRepository: createProjectRepository(library.database),
    cards: library.cards,
    distillLedgers: library.distillLedgers,
    textThreads,
    toolEvents: { notifyUI: () => undefined },
    channels: { push: (_channel: string, event?: unknown) => void events.push(event as MaterialChangedEvent) },
    allowedPaths: { assertSafePath: () => undefined },
    parseDocumentToMarkdown: (folder, path, signal) => {
      readings.push(path);
      return reading.parseDocumentToMarkdown(folder, path, signal);
    },
    resolveEmbeddingModel: () =>
      library.provider.model ? ({ modelId: library.provider.model } as ResolvedModel) : undefined,
    embed: (...call) => library.provider.embed(...call),
    log,
  });
});
afterEach(() => {
  materials.watchers.stopProjectMaterialWatcher();
  materials.watchers.stopGlobalMaterialWatcher();
  library.close();
});

const NOVEL = "第一章 风起\n雨下了一夜。\n第二章 云涌\n街上没有人。\n第三章 灯火\n他推开门。\n";
const globalLane = { scope: "global" } as const;
const globalRoot = () => materials.materialIndexer.getGlobalMaterialsRoot();

function write(root: string, path: string, text: string | Uint8Array): string {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

function addProject(name: string) {
  const projectDir = join(library.home, name);
  mkdirSync(projectDir, { recursive: true });
  const { projectId } = createProjectRepository(library.database).ensureProject({
    name,
    type: "novel",
    localFingerprint: projectDir,
  });
  return { projectDir, projectId, lane: { scope: "project", projectDir } as const };
}

async function register(lane: Parameters<Materials["materialIndexer"]["registerMaterial"]>[0], path: string) {
  const result = await materials.materialIndexer.registerMaterial(lane, path);
  if (!("materialId" in result) || !result.materialId) throw new Error(JSON.stringify(result));
  return result.materialId;
}

interface Row {
  id: string;
  name: string;
  model: string | null;
}
const rows = (sql: string) => library.database.getDb().prepare<[], Row>(sql).all();
const craftRows = () =>
  rows(`SELECT craft_id AS id, name, model FROM tessary_craft_entry WHERE source_kind = 'material_chunk' ORDER BY id`);
const storyRows = () =>
  rows(`SELECT entry_id AS id, name, model FROM tessary_entry WHERE source_kind = 'material' ORDER BY id`);
const vectorCount = (table: "tessary_craft_vec" | "entry_vec") =>
  library.database.getDb().prepare(`SELECT count(*) FROM ${table}`).pluck().get();

it("names passages so that they can be found again", async () => {
  write(globalRoot(), "a.txt", NOVEL);
  const materialId = await register(globalLane, "a.txt");
  expect(materialId).toBe("mat-2a6bdd669b08");
  expect(craftRows()).toMatchObject([
    { id: `mat:${materialId}.ch0#c0`, name: "a·第 1 章·c0" },
    { id: `mat:${materialId}.ch1#c0`, name: "a·第 2 章·c0" },
    { id: `mat:${materialId}.ch2#c0`, name: "a·第 3 章·c0" },
  ]);
  const spans = materials.materialIndexer.lookupMaterialChunkSpans([`mat:${materialId}.ch1#c0`, "card:x"]);
  const derived = readFileSync(join(globalRoot(), ".derived/a.md"), "utf8");
  const span = spans.get(`mat:${materialId}.ch1#c0`);
  expect(derived.slice(span?.charStart, span?.charEnd)).toContain("街上没有人。");
  expect(spans.size).toBe(3);
  expect(decodeMaterialChunkCraftId(`mat:${materialId}.ch2#c5`)).toEqual({
    materialId,
    chapterIndex: 2,
    chunkIndex: 5,
  });
  for (const id of [`mat:${materialId.toUpperCase()}.ch2#c5`, `${materialId}.ch2#c5`, `mat:${materialId}.ch2#c5x`]) {
    expect(decodeMaterialChunkCraftId(id)).toBeUndefined();
  }
});

it("keeps the materials of a project and its copy apart", async () => {
  const [original, copy] = [addProject("长夜"), addProject("长夜 副本")];
  for (const { projectDir } of [original, copy]) write(projectDir, "materials/a.txt", NOVEL);
  const first = await register(original.lane, "a.txt");
  const second = await register(copy.lane, "a.txt");
  expect([first, second !== first, await register(copy.lane, "a.txt")]).toEqual(["mat-1122fa28875f", true, second]);
  expect(storyRows()).toHaveLength(6);
  const { listMaterialRowsForLane, deleteMaterialRows } = materials.materialIndexer;
  for (const { lane, projectId } of [original, copy]) {
    expect(listMaterialRowsForLane(lane)).toMatchObject([
      { projectId, provenance: { sourcePath: "materials/a.txt" }, chapterCount: 3 },
    ]);
  }
  await deleteMaterialRows(first);
  // The free path must not lead to a second record.
  expect(await register(copy.lane, "a.txt")).toBe(second);
  expect(storyRows().map(({ id }) => id.split(":")[0])).toEqual([copy.projectId, copy.projectId, copy.projectId]);
  expect(
    await materials.materialIndexer.registerMaterial({ scope: "project", projectDir: library.home }, "a.txt"),
  ).toEqual({ outcome: "unregistered" });
});

it("keeps what the author has entered, and fills what is missing", async () => {
  write(globalRoot(), "a.txt", NOVEL);
  const { registerMaterial, getMaterialRow } = materials.materialIndexer;
  await registerMaterial(globalLane, "a.txt", { name: "夜航", provenance: { author: "甲", medium: "novel" } });
  const url = "https://example.org/";
  await registerMaterial(globalLane, "a.txt", { name: "别名", provenance: { author: "乙", medium: "video", url } });
  expect(getMaterialRow("mat-2a6bdd669b08")).toMatchObject({
    name: "夜航",
    provenance: { author: "甲", medium: "novel", url },
  });
});

it("refuses a source whose text would replace that of another one, until that one is gone", async () => {
  const owner = write(globalRoot(), "书/夜航.txt", NOVEL);
  write(globalRoot(), "书/夜航.md", "# 别的书\n\n完全不同的内容。");
  const first = await register(globalLane, "书/夜航.txt");
  const derived = () => readFileSync(join(globalRoot(), ".derived/书/夜航.md"), "utf8");
  const before = derived();
  expect(await materials.materialIndexer.registerMaterial(globalLane, "书/夜航.md")).toEqual({
    outcome: "rejected",
    reason: "stem-conflict",
  });
  expect(derived()).toBe(before);
  expect(logged).toMatchObject([{ relPath: "书/夜航.md", owner: "书/夜航.txt" }]);

  rmSync(owner);
  const second = await register(globalLane, "书/夜航.md");
  expect(materials.materialIndexer.listMaterialSummaries("global").map(({ materialId }) => materialId)).toEqual([
    second,
  ]);
  expect(craftRows().some(({ id }) => id.includes(first))).toBe(false);
});

it("records a lasting failure, and removes a material only when its file is really gone", async () => {
  const file = write(globalRoot(), "a.txt", NOVEL);
  const materialId = await register(globalLane, "a.txt");
  const { cardId } = library.addCard("先压后扬", { teachings: [teachingOf("压", materialId)] });
  writeFileSync(file, "  \n");
  const { registerMaterial, getMaterialRow, backfillGlobalMaterials } = materials.materialIndexer;
  expect(await registerMaterial(globalLane, "a.txt")).toMatchObject({
    outcome: "rejected",
    reason: "empty",
    materialId,
  });
  expect(getMaterialRow(materialId)).toMatchObject({ status: "failed", chapters: [], name: "a" });
  expect(await backfillGlobalMaterials()).toEqual({ registered: 0, skipped: 1, orphaned: 0 });

  // The disk with the folder is not plugged in.
  const brimel = dirname(globalRoot());
  renameSync(brimel, `${brimel}-away`);
  await backfillGlobalMaterials();
  expect(getMaterialRow(materialId)).toBeDefined();
  renameSync(`${brimel}-away`, brimel);

  rmSync(file);
  expect(await registerMaterial(globalLane, "a.txt")).toEqual({ outcome: "orphaned", materialId });
  expect([getMaterialRow(materialId), craftRows()]).toEqual([undefined, []]);
  expect(library.cards.getCraftCard(cardId)?.teachings).toMatchObject([{ stale: true }]);
});

it("embeds what is new, once, and all anew for another model", async () => {
  const { provider, documents } = library;
  const asked: string[] = [];
  provider.embed = async ({ modelId }, texts) => {
    asked.push(...texts.map(() => modelId));
    return texts.map(vectorFor);
  };
  write(globalRoot(), "a.txt", NOVEL);
  const materialId = await register(globalLane, "a.txt");
  const { reindexMaterial } = materials.materialIndexer;
  expect(await reindexMaterial(materialId)).toEqual({ outcome: "hash-skip", chunkCount: 3 });
  provider.model = "first";
  expect((await reindexMaterial(materialId)).outcome).toBe("written");
  expect((await reindexMaterial(materialId)).outcome).toBe("hash-skip");
  expect([asked, vectorCount("tessary_craft_vec")]).toEqual([["first", "first", "first"], 3]);

  // A run that was cut short leaves a mixture.
  library.database.getDb().exec("DELETE FROM tessary_craft_entry WHERE craft_id LIKE '%.ch1#c0'");
  expect((await reindexMaterial(materialId)).outcome).toBe("written");
  expect(craftRows()).toHaveLength(3);

  provider.model = "second";
  provider.embed = async () => [vectorFor("一")];
  expect((await reindexMaterial(materialId)).outcome).toBe("written");
  expect(craftRows().map(({ model }) => model)).toEqual([null, null, null]);
  expect(documents).toBeDefined();
  provider.embed = async (_, texts) => texts.map(vectorFor);
  await materials.materialIndexer.renewSharedMaterials(() => ({ modelId: "second" }) as ResolvedModel);
  expect(craftRows().map(({ model }) => model)).toEqual(["second", "second", "second"]);
});

it("leaves no passage of a material that is deleted while its vectors are made", async () => {
  const { lane } = addProject("长夜");
  write(join(library.home, "长夜"), "materials/a.txt", NOVEL);
  const materialId = await register(lane, "a.txt");
  let deleted: Promise<void> | undefined;
  library.provider.model = "embedder";
  library.provider.embed = async (_, texts) => {
    deleted = materials.materialIndexer.deleteMaterialRows(materialId);
    return texts.map(vectorFor);
  };
  expect((await materials.materialIndexer.reindexMaterial(materialId)).outcome).toBe("unregistered");
  await deleted;
  expect([storyRows(), vectorCount("entry_vec")]).toEqual([[], 0]);
});

it("brings the register in line with the folder", async () => {
  const paths = ["b.txt", "a.txt", "子/c.md"];
  for (const path of [...paths, "图.jpg", ".隐藏/d.txt"]) write(globalRoot(), path, NOVEL);
  const { backfillGlobalMaterials, listMaterialSummaries } = materials.materialIndexer;
  expect(await backfillGlobalMaterials()).toEqual({ registered: 3, skipped: 0, orphaned: 0 });
  expect(readings).toEqual(["a.txt", "b.txt", "子/c.md"]);

  rmSync(join(globalRoot(), "a.txt"));
  const later = new Date(Date.now() + 5000);
  utimesSync(write(globalRoot(), "b.txt", `${NOVEL}第四章 天明\n天亮了。\n`), later, later);
  expect(await backfillGlobalMaterials()).toEqual({ registered: 1, skipped: 1, orphaned: 1 });
  expect(listMaterialSummaries("global").map(({ chapterCount }) => chapterCount)).toEqual([4, 3]);
});

it("follows the files of other programs and edits of the derived texts, but not its own imports", async () => {
  const { projectDir, projectId, lane } = addProject("长夜");
  materials.watchers.startProjectMaterialWatcher(projectDir);
  const heard = (reason: string) =>
    vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ reason, projectId })), 8000);

  write(projectDir, "materials/b.txt", NOVEL);
  await heard("reingested");
  write(projectDir, "notes/c.txt", NOVEL);
  const imported = write(projectDir, "materials/a.txt", NOVEL);
  const materialId = await register(lane, "a.txt");
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(readings).toEqual(["b.txt", "a.txt"]);

  events.length = 0;
  const derived = join(projectDir, "materials/.derived/a.md");
  writeFileSync(derived, readFileSync(derived, "utf8").replace("街上没有人", "街上全是人"));
  await heard("reindexed");
  expect(events).toContainEqual({ scope: "project", projectId, materialId, reason: "reindexed" });

  rmSync(imported);
  await heard("deleted");
  expect([existsSync(derived), storyRows().some(({ id }) => id.includes(materialId))]).toEqual([true, false]);
});
