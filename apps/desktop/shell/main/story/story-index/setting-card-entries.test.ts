/*
 * Exercises the entries of setting cards and library assets against a real database, project
 * folders and a scripted provider. Cards take the path of the application: plan() saves a
 * document, reindex() reads it from the folder, and rows() shows what was stored. Assets are put
 * straight into their table and then indexed by id. Each test begins with fresh projects, since
 * entries, requests and log are shared within one.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  type AssetCard,
  assetCardSchema,
  episodeOutlinesSchema,
  type ProjectDocument,
  promiseRegistrySchema,
  relationshipGraphSchema,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import { materializeAssetCardBody } from "./setting-card-text";

let projects: IndexedProjects;
let folder: string;

beforeEach(async () => {
  projects = await openIndexedProjects();
  // The first project added has the id 00001, on which the expected rows rely.
  ({ folder } = projects.addProject("长夜"));
});
afterEach(() => projects.close());

const rows = (sql: string) => projects.database.getDb().prepare(sql).raw().all();
/** The texts that the provider made vectors of, since the last call. */
const embedded = () => {
  // The requests are forgotten after reading, so each call tells only of what was sent since the
  // one before.
  const texts = projects.embeddedTexts();
  projects.server.requests.length = 0;
  return texts;
};
const warnings = () => projects.logged.filter(({ level }) => level === 40).map(({ msg }) => msg);
/**
 * Saves a whole new document: a field that is not given is empty again, not kept from the last
 * plan.
 */
const plan = (projectDir: string, fields: Partial<ProjectDocument>) =>
  projects.projectDocuments.saveProject(projectDir, { ...createEmptyProjectDocument("长夜", "novel"), ...fields });

const card = (id: string, fields = {}): AssetCard =>
  assetCardSchema.parse({ id, type: "character", name: `卡片${id}`, ...fields });
const reindex = (force = false) => projects.storyIndex.reindexAssetCards(folder, { force });
/**
 * The last column is 1 while an entry has no content hash, which means that it still waits for its
 * vector.
 */
const entries = () => rows("SELECT entry_id, project_id, name, content_hash IS NULL FROM tessary_entry ORDER BY rowid");

it("makes a text of everything that a card says", () => {
  const fields = {
    name: " 林风",
    summary: "少年剑客",
    basics: { aliases: ["阿风", " "], age: "17" },
    details: { 口头禅: "走着瞧" },
    tags: ["主角", " 剑修 "],
    firstAppearance: "第一章",
  };
  // Names and tags are trimmed and the blank alias is dropped. The key of a detail and the first
  // appearance do not get into the text.
  expect(materializeAssetCardBody(card("c1", fields)).split("\n")).toEqual([
    "林风",
    "少年剑客",
    "阿风",
    "17",
    "走着瞧",
    "标签：主角 / 剑修",
  ]);
});

describe("the cards of a project", () => {
  it("are embedded when something changed that a search would find", async () => {
    // Two cards share the id c2. The later one holds, so 2 are indexed and not 3.
    plan(folder, { asset_cards: [card("c1"), card("c2"), card("c2", { name: "后来" })] });
    expect(await reindex()).toEqual({ reindexed: 2, orphaned: 0 });
    expect(entries()).toEqual([
      ["c1", "00001", "卡片c1", 0],
      ["c2", "00001", "后来", 0],
    ]);
    expect(embedded()).toEqual(["卡片c1", "后来"]);

    // The first appearance is not part of the text, so this change costs no embedding.
    plan(folder, { asset_cards: [card("c1", { firstAppearance: "第二章" }), card("c2", { name: "后来" })] });
    expect(await reindex()).toEqual({ reindexed: 0, orphaned: 0 });
    // The status is stored beside the vector, so a new one counts as a change. c2 is no longer in
    // the document and is the one orphan.
    plan(folder, { asset_cards: [card("c1", { status: "locked" })] });
    expect(await reindex()).toEqual({ reindexed: 1, orphaned: 1 });
    expect(rows("SELECT vector_id, status FROM entry_vec")).toEqual([["c1#body", "locked"]]);
  });

  it("stay apart from those of a copy with the same ids", async () => {
    const { folder: copy } = projects.addProject("长夜 副本");
    const graph = relationshipGraphSchema.parse({
      nodes: ["c1", "c2"].map((id) => ({ id: `n-${id}`, assetCardId: id, label: id, type: "character" })),
      edges: [{ id: "e1", from: "n-c1", to: "n-c2", relationType: "family" }],
    });
    const promises = promiseRegistrySchema.parse({ promises: [{ id: "p1", title: "断剑", summary: "谁折断了它" }] });
    const fields = { asset_cards: [card("c1"), card("c2")], relationship_graph: graph, promise_registry: promises };
    plan(folder, fields);
    // The renamed c1 shows whether the copy has written over the original.
    plan(copy, { ...fields, asset_cards: [card("c1", { name: "改名" }), card("c2")] });
    const count = (table: string) => rows(`SELECT project_id, count(*) FROM ${table} GROUP BY project_id`);

    // The original is indexed again after the copy. If rows were held by the bare card id, one
    // project would take those of the other in one of these runs.
    await reindex();
    await projects.storyIndex.reindexAssetCards(copy);
    await reindex();
    for (const table of ["tessary_entry", "entry_vec"])
      expect(count(table)).toEqual([
        ["00001", 2],
        ["00002", 2],
      ]);
    for (const table of ["tessary_relation", "tessary_foreshadow"]) {
      expect(count(table)).toEqual([
        ["00001", 1],
        ["00002", 1],
      ]);
    }
    expect(entries()[0]).toEqual(["c1", "00001", "卡片c1", 0]);

    // Emptying the copy removes its cards, bonds and promises, while the original keeps two cards
    // with their vectors, one bond and one promise.
    plan(copy, {});
    expect(await projects.storyIndex.reindexAssetCards(copy)).toEqual({ reindexed: 0, orphaned: 2 });
    for (const table of ["tessary_entry", "entry_vec", "tessary_relation", "tessary_foreshadow"]) {
      expect(count(table)).toEqual([["00001", table.startsWith("tessary_entry") || table === "entry_vec" ? 2 : 1]]);
    }
  });

  it("bring bonds and promises with them", async () => {
    const node = (id: string) => ({ id: `n-${id}`, assetCardId: id, label: id, type: "character" });
    const edge = (id: string, to: string) => ({ id, from: "n-c1", to, relationType: "debt", strength: 3 });
    const beat = (id: string, kind: string) => ({ id, promiseId: "p1", sceneRef: `scene-${id}`, kind });
    // The order matters: the first related card, c2, becomes the entry of the promise.
    const promise = { id: "p1", title: "断剑", summary: "谁折断了它", related_asset_ids: ["c2", "c1"] };
    // b1 only advances the promise, so the planting is b2, and b3 comes too late. No beat pays it
    // off, which leaves resolve_ref null.
    const beats = [beat("b1", "advance"), beat("b2", "plant"), beat("b3", "plant")];
    const fields = {
      relationship_graph: relationshipGraphSchema.parse({
        nodes: [node("c1"), node("c2")],
        edges: [edge("e1", "n-c2"), edge("e2", "n-gone")],
      }),
      promise_registry: promiseRegistrySchema.parse({ promises: [promise], beats }),
    };
    const stored = () => [
      ...rows("SELECT src_entry_id, tgt_entry_id, relation_type, strength, source_refs FROM tessary_relation"),
      ...rows("SELECT status, importance, entry_id, plant_ref, resolve_ref FROM tessary_foreshadow"),
    ];
    plan(folder, fields);
    await reindex();
    // The edge e2 is missing because no node is called n-gone. The importance of 0.5 and the empty
    // list of sources come from the schemas, as the test gives neither.
    const expected = [
      ["c1", "c2", "debt", 3, "[]"],
      ["open", 0.5, "c2", "scene-b2", null],
    ];
    expect(stored()).toEqual(expected);

    // Two promises of one id: the former rows stay, and the cards are indexed all the same.
    const twice = promiseRegistrySchema.parse({ promises: [promise, promise] });
    // The second insert of p1 fails and takes the deletion back with it. The new card c1 is stored
    // nevertheless, because the failure is caught and logged.
    plan(folder, { ...fields, promise_registry: twice, asset_cards: [card("c1")] });
    expect(await reindex()).toEqual({ reindexed: 1, orphaned: 0 });
    expect(stored()).toEqual(expected);
    expect(warnings()).toContain("promise_registry reindex failed — continuing (asset_cards indexing unaffected)");
  });

  it("bring the world state in step: who is who, and which chapter comes first", async () => {
    const { worldStore, projectRepository } = projects;
    const projectId = projectRepository.getProject(folder)?.projectId ?? "";
    const tell = (episodeId: string, subjectId: string, value: string) =>
      worldStore.insertWorldSlice(
        projectId,
        { id: `${episodeId}:0`, episodeId, storyTime: 0, title: "夜" },
        [{ subjectId, path: "/at", op: "replace", value, axis: "physical" }],
        [{ id: subjectId, type: "entity" }],
        "derived",
      );
    // The later episode is told first. If the order of telling decided, c1 would end at the bridge
    // (桥) and not in the city (城).
    tell("late", "entity:阿风", "城");
    tell("early", "c1", "桥");
    const episode_outlines = episodeOutlinesSchema.parse(
      ["early", "late"].map((id, index) => ({ id, index, title: id })),
    );
    // The alias 阿风 ties the subject "entity:阿风" to the card c1, so the two subjects become one.
    plan(folder, { episode_outlines, asset_cards: [card("c1", { basics: { aliases: ["阿风"] } })] });
    await reindex();
    expect(worldStore.listWorldSubjects(projectId)).toMatchObject([{ id: "c1", sourceCardId: "c1" }]);
    expect(worldStore.reduceWorldSubject(projectId, "c1").state).toEqual({ at: "城" });
  });

  it("are written once without an embedding model, and embedded when there is one", async () => {
    projects.settings.embeddingModel = undefined;
    plan(folder, { asset_cards: [card("c1"), card("c2")] });
    // Without a model the entries are still written and counted, only without vectors.
    expect(await reindex()).toEqual({ reindexed: 2, orphaned: 0 });
    plan(folder, { asset_cards: [card("c1"), card("c2", { summary: "新" })] });
    // c1 is unchanged and is not written again, although it still waits for a vector.
    expect(await reindex()).toEqual({ reindexed: 1, orphaned: 0 });
    projects.settings.embeddingModel = "embedder";
    // Neither text has changed since the last run, but both entries lack a vector and are now due.
    expect(await reindex()).toEqual({ reindexed: 2, orphaned: 0 });
  });

  it("are all kept while the project's document cannot be read", async () => {
    plan(folder, { asset_cards: [card("c1")] });
    await reindex();
    // Broken YAML must not pass for a document without cards, or every card would be deleted as an
    // orphan.
    writeFileSync(join(folder, "project.yaml"), "meta: [");
    expect(await reindex()).toEqual({ reindexed: 0, orphaned: 0 });
    expect(entries()).toHaveLength(1);
  });

  it("are embedded once more, and the table fitted, for a model with longer vectors", async () => {
    plan(folder, { asset_cards: [card("c1")] });
    await reindex();
    // These vectors have four numbers, where the provider otherwise gives 1024.
    projects.server.answer(({ endpoint, body }) =>
      endpoint === "embeddings"
        ? { raw: JSON.stringify({ data: [body.input].flat().map(() => ({ embedding: [1, 0, 0, 1] })) }) }
        : undefined,
    );
    plan(folder, { asset_cards: [card("c1", { summary: "新" })] });
    await reindex();
    // A plain run does not refit the table: the entry is written, but its vector of the new length
    // is not, so it stays pending.
    expect(entries()).toEqual([["c1", "00001", "卡片c1", 1]]);
    // Forcing the run fits the table to the new length and embeds the card again, now with a dim
    // of 4.
    await reindex(true);
    expect(rows("SELECT dim FROM tessary_entry")).toEqual([[4]]);
  });
});

describe("the asset library", () => {
  // Writes past the index, which learns of the change only when reindexAsset or reindexAll is
  // called.
  const addAsset = (assetId: string, name: string, summary: string | null = null) =>
    projects.database
      .getDb()
      .prepare(
        `INSERT OR REPLACE INTO project_assets (asset_id, project_id, asset_type, asset_name, asset_status, summary)
         VALUES (?, '00001', 'image', ?, 'active', ?)`,
      )
      .run(assetId, name, summary);

  it("is found by name and summary, with its old vectors until there are new ones", async () => {
    const { storyIndex, server } = projects;
    addAsset("a1", "地图", "北境全图");
    await storyIndex.reindexAsset("00001", "a1");
    expect(embedded()).toEqual(["地图\n北境全图"]);

    addAsset("a1", "地图");
    server.scriptFor("embeddings", { status: 400 });
    await storyIndex.reindexAsset("00001", "a1");
    // The entry is pending again after the failed request, yet the old vector remains so that a
    // search still finds the asset.
    expect(entries()).toEqual([["a1", "00001", "地图", 1]]);
    expect(rows("SELECT vector_id FROM entry_vec")).toEqual([["a1#body"]]);

    // A card never takes the place of a file.
    plan(folder, { asset_cards: [card("a1")] });
    expect(await reindex()).toEqual({ reindexed: 0, orphaned: 0 });

    // With its row gone, indexing the asset again removes both entry and vector.
    projects.database.getDb().exec("DELETE FROM project_assets");
    await storyIndex.reindexAsset("00001", "a1");
    expect([entries(), rows("SELECT vector_id FROM entry_vec")]).toEqual([[], []]);
  });

  it("holds what was written last, whatever the provider takes longest for", async () => {
    const { storyIndex, server } = projects;
    // The answer for the old picture is held back by 100 ms, so the run that began first ends
    // last.
    server.answer(({ body }) => (body.input?.includes("旧图") ? { text: "", firstByteAfterMs: 100 } : undefined));
    addAsset("a1", "旧图");
    const older = storyIndex.reindexAsset("00001", "a1");
    addAsset("a1", "新图");
    await Promise.all([older, storyIndex.reindexAsset("00001", "a1")]);
    // The late answer belongs to a text that has been replaced meanwhile and must not be stored
    // over the newer one.
    expect(entries()).toEqual([["a1", "00001", "新图", 0]]);

    addAsset("a1", "旧图");
    const late = storyIndex.reindexAsset("00001", "a1");
    projects.database.getDb().exec("DELETE FROM project_assets");
    // The asset is deleted while its embedding is under way. The late answer must not bring the
    // entry back.
    storyIndex.reindexAssetDelete("00001", "a1");
    await late;
    expect(entries()).toEqual([]);
  });

  it("is embedded anew as a whole, or says why not", async () => {
    const { storyIndex, server, settings } = projects;
    // With no assets there is no vector to take a length from, hence the null.
    expect(await storyIndex.reindexAll("00001")).toEqual({ reindexed: 0, dimChanged: false, newDim: null });
    addAsset("a1", "地图");
    addAsset("a2", "封面");
    expect(await storyIndex.reindexAll("00001")).toEqual({ reindexed: 2, dimChanged: false, newDim: 1024 });
    projects.database.getDb().exec("DELETE FROM project_assets WHERE asset_id = 'a2'");
    // A run over the whole library also drops the entry of a2, whose row is gone.
    expect(await storyIndex.reindexAll("00001")).toMatchObject({ reindexed: 1 });
    expect(entries()).toHaveLength(1);

    server.scriptFor("embeddings", { status: 400 });
    // A failed probe rejects the run as a whole instead of answering with a count of 0.
    await expect(storyIndex.reindexAll("00001")).rejects.toThrow("embedding probe failed - cannot determine new");
    settings.embeddingModel = undefined;
    // rebuildStoryIndex looks for this wording to answer "no-embedding-model".
    await expect(storyIndex.reindexAll("00001")).rejects.toThrow("no embedding model configured");
  });
});
