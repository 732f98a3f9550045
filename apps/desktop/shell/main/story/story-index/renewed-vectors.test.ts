/*
 * Checks which vectors are renewed when the application starts or the embedding model changes.
 * Projects are indexed in folders, then the model, the folders or the provider's answers are
 * altered before start() runs. The results are read from the texts sent, the last log message and
 * the model noted on each entry.
 */
import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { assetCardSchema } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import { embeddingModelChanged } from "./story-index";

let projects: IndexedProjects;
beforeEach(async () => {
  projects = await openIndexedProjects();
});
afterEach(() => projects.close());

/** What a start of the application does with the vectors, and the texts that it sends for it. */
async function start(): Promise<string[]> {
  // Requests and messages from the setup are dropped, so that what is read afterwards belongs to
  // this start alone.
  projects.server.requests.length = 0;
  projects.logged.length = 0;
  await projects.storyIndex.reconcileEmbeddingIndexOnStartup();
  return projects.embeddedTexts();
}
const lastMessage = () => projects.logged.at(-1)?.msg;
const models = () => projects.find().map(({ model, isPending }) => (isPending ? "pending" : model));

async function indexProject(name: string, files: Record<string, string>) {
  const project = projects.addProject(name, files);
  await projects.storyIndex.rebuildChapterChunks(project.projectId, project.folder);
  await projects.storyIndex.reindexAllSettingMd(project.folder);
  return project;
}

it("renews all vectors once after the model has changed, and none at the next start", async () => {
  await indexProject("长夜", {
    "chapters/1.md": "雨下了一夜。",
    "chapters/2.md": "桥断了。",
    "settings/空.md": "\n　",
  });
  // Three projects for three fates: the first is renewed, this one loses its registry record but
  // leaves entries behind, and the third keeps its record but loses its folder.
  const gone = await indexProject("旧稿", { "chapters/1.md": "没有写完。" });
  const { folder } = await indexProject("移动硬盘", { "chapters/1.md": "不在这里。" });
  projects.projectRepository.purgeProject(gone.folder);
  rmSync(folder, { recursive: true });
  // With the same model nothing is sent, not even a probe.
  expect(await start()).toEqual([]);

  projects.settings.embeddingModel = "another";
  // Vectors of the new model have two numbers. One is given for each input, whether the request
  // holds a single text or a list.
  projects.server.answer(({ body }) =>
    body.model === "another"
      ? { raw: JSON.stringify({ data: [body.input].flat().map(() => ({ embedding: [0.5, 0.5] })) }) }
      : undefined,
  );
  expect((await start()).filter((text) => !/probe/.test(text))).toEqual(["雨下了一夜。", "桥断了。"]);
  expect(lastMessage()).toBe("embedding reconcile: rebuild sweep finished");
  // The empty document has nothing to embed; the project whose disk is away keeps its entry.
  expect(projects.find().map(({ projectId }) => projectId)).toEqual(["00001", "00001", "00001", "00003"]);
  // In order: the two chapters, the document of mere blanks, and the chapter of the absent
  // project, which has lost its vector but not its entry.
  expect(models()).toEqual(["another", "another", "pending", "pending"]);
  expect(projects.vectorIds()).toHaveLength(2);

  expect(await start()).toEqual([]);
  expect(lastMessage()).toBe("embedding reconcile: derived vector index healthy — no rebuild needed");
});

it("renews only the project that was away while the model changed", async () => {
  await indexProject("长夜", { "chapters/1.md": "雨下了一夜。" });
  const { folder } = await indexProject("移动硬盘", { "chapters/1.md": "不在这里。" });
  // Renaming the folder makes the project fail isRenewable, as an unplugged disk would.
  renameSync(folder, `${folder} away`);
  projects.settings.embeddingModel = "another";
  expect(await start()).toEqual(["embedding-dim-probe", "雨下了一夜。"]);

  renameSync(`${folder} away`, folder);
  // The first project already has vectors of the new model, so its chapter is not sent a second
  // time.
  expect(await start()).toEqual(["embedding-dim-probe", "不在这里。"]);
  expect(models()).toEqual(["another", "another"]);
});

it("lets go of cards whose project lost its document, instead of renewing everything at each start", async () => {
  const { folder, projectId, write } = await indexProject("长夜", { "chapters/1.md": "雨下了一夜。" });
  const card = assetCardSchema.parse({ id: "c1", type: "character", name: "林风" });
  projects.projectDocuments.saveProject(folder, { ...createEmptyProjectDocument("长夜"), asset_cards: [card] });
  await projects.storyIndex.reindexAssetCards(folder);
  // Without the document the card's text cannot be made again, although its entry is still in the
  // database.
  rmSync(join(folder, "project.yaml"));

  projects.settings.embeddingModel = "another";
  expect(await start()).toEqual(["embedding-dim-probe", "雨下了一夜。"]);
  // The sweep has cleared the model of the card's entry. Had it kept the former one, this start
  // would find a mismatch again and send texts.
  expect(await start()).toEqual([]);
  expect(models()).toEqual(["another", "pending"]);
  write("chapters/2.md", "桥断了。");
  await projects.storyIndex.reindexChapter(projectId, folder, "2");
  expect(models()).toEqual(["another", "another", "pending"]);
});

it("embeds only what still waits when the model is the same", async () => {
  // The scripted failure serves one request: the first chapter stays pending and the second gets
  // its vector.
  projects.server.scriptFor("embeddings", { status: 400 });
  await indexProject("长夜", { "chapters/1.md": "雨下了一夜。", "chapters/2.md": "桥断了。" });
  expect(models()).toEqual(["pending", "embedder"]);

  // This time the failure meets the probe, so the sweep ends before any chapter is sent.
  projects.server.scriptFor("embeddings", { status: 400 });
  await start();
  expect(lastMessage()).toMatch("dim probe failed — rebuild deferred to next launch");
  expect(models()).toEqual(["pending", "embedder"]);

  // The chapter that already has a vector of this model is left out, since only a change of model
  // forces everything.
  expect(await start()).toEqual(["embedding-dim-probe", "雨下了一夜。"]);
  expect(models()).toEqual(["embedder", "embedder"]);
  projects.settings.embeddingModel = undefined;
  await start();
  expect(lastMessage()).toMatch("no embedding model configured");
});

it("begins one sweep when the author chooses another model, and no second one beside it", async () => {
  await indexProject("长夜", { "chapters/1.md": "雨下了一夜。" });
  const { storyIndex, settings } = projects;
  const embedder = { keyId: "key_001", modelId: "embedder" };
  // A new object with equal contents is no change: key and model are compared, not identity.
  storyIndex.embeddingModelSaved(embedder, { ...embedder });
  expect(storyIndex.isEmbeddingSweepInflight()).toBe(false);

  settings.embeddingModel = "another";
  storyIndex.embeddingModelSaved(embedder, { ...embedder, modelId: "another" });
  // Called while the first sweep still runs, so it is turned away with a message.
  storyIndex.embeddingModelSaved({ ...embedder, modelId: "another" }, undefined);
  expect(lastMessage()).toMatch("sweep already in flight");
  // Saving the model does not wait for the sweep, hence the polling before the entries are looked
  // at.
  await vi.waitFor(() => expect(storyIndex.isEmbeddingSweepInflight()).toBe(false));
  expect(models()).toEqual(["another"]);
});

it("takes the same model behind another key for another one", () => {
  const model = { keyId: "a", modelId: "embedder" };
  expect(embeddingModelChanged(undefined, undefined)).toBe(false);
  expect(embeddingModelChanged(model, { ...model, keyId: "b" })).toBe(true);
  expect(embeddingModelChanged(model, undefined)).toBe(true);
});
