/*
 * Sends requests over the two index channels and checks the replies, against projects made from a
 * record of file paths and texts. Each test gets its own projects and closes them at the end. The
 * tests choose the configured model by assigning `projects.settings.embeddingModel`, which the
 * resolver reads at each request, so a change takes effect without registering the channels again.
 */
import { type IndexRebuildReply, type IndexStatus, indexStatusSchema } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createAnsweredChannels } from "../../../../../../tests/support/answered-channels";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { registerTessaryIndexIpc } from "./index-channels";

let projects: IndexedProjects;
let request: ReturnType<typeof createAnsweredChannels>["ask"];

beforeEach(async () => {
  projects = await openIndexedProjects();
  const { settings } = projects;
  const { channels, ask } = createAnsweredChannels();
  // Three cases: "broken" throws, undefined means that no model is configured, and any other text
  // becomes the id of the model. The cast is needed because a bare `modelId` is not a whole
  // resolved model.
  const resolveEmbeddingModel = () => {
    if (settings.embeddingModel === "broken") throw new Error("no such key");
    return settings.embeddingModel === undefined ? undefined : ({ modelId: settings.embeddingModel } as never);
  };
  registerTessaryIndexIpc(channels, { ...projects, models: { resolveEmbeddingModel } });
  request = ask;
});
afterEach(() => projects.close());

const status = async (input?: object) =>
  indexStatusSchema.parse(await request("tessary:index-status", input)) as IndexStatus;
const rebuild = (projectId?: string) =>
  request("tessary:rebuild-story-index", { projectId }) as Promise<IndexRebuildReply>;

/**
 * One settings document and one chapter, hence `reindexed: 2` and a count of 1 for each of the two
 * kinds.
 */
const files = { "settings/夜禁.md": "# 夜禁\n\n三更以后不许行船。", "chapters/第01章.md": "雨下了一夜。" };

it("counts what a project is searched for, and says when a search by meaning would miss some of it", async () => {
  const { projectId } = projects.addProject("长夜", files);
  const nothing = { projectId: null, chapterChunks: 0, pending: 0, model: null, degraded: false, storedModels: [] };
  expect(await status()).toMatchObject({ embeddingConfiguredModelId: "embedder", story: nothing });

  expect(await rebuild(projectId)).toMatchObject({ ok: true, reindexed: 2, dimChanged: false });
  const found = { projectId, projectAssets: 0, settingMd: 1, chapterChunks: 1, pending: 0, model: "embedder" };
  expect((await status({ projectId })).story).toMatchObject({ ...found, degraded: false, storedModels: ["embedder"] });
  // Nothing is pending now, but the stored vectors belong to "embedder" and the configured model
  // is "another", which is enough to count as degraded.
  projects.settings.embeddingModel = "another";
  expect((await status({ projectId })).story).toMatchObject({ ...found, degraded: true });
  // A resolver that throws must not fail the request: the status then names no configured model.
  projects.settings.embeddingModel = "broken";
  expect(await status({ projectId })).toMatchObject({ embeddingConfiguredModelId: null, story: { degraded: false } });
});

it("rebuilds nothing without a folder or a model", async () => {
  const { projectId } = projects.addProject("长夜", files);
  expect(await rebuild("99999")).toEqual({ ok: false, error: "no-project-path" });
  expect(await rebuild()).toEqual({ ok: false, error: "no-project-path" });
  projects.settings.embeddingModel = undefined;
  expect(await rebuild(projectId)).toEqual({ ok: false, error: "no-embedding-model" });
  expect(projects.find()).toEqual([]);
});
