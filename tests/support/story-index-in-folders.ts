/*
 * Opens a story index over a real database and real folders, with a local model server in place of
 * a provider. openIndexedProjects creates a temporary home, wires the stores to it, and returns
 * them with helpers that add projects and read the index tables directly. A test adds a project,
 * lets storyIndex do its work, then looks at the entries, the vectors or the texts sent to the
 * server. It must call close at the end, since the server, the database and the folder outlive the
 * test otherwise.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ResolvedModel } from "@tessary/shared-contracts";
import { createDatabase } from "../../apps/desktop/shell/main/ground/database/connection";
import { createStoryIndex, type StoryIndexNeeds } from "../../apps/desktop/shell/main/story/story-index/story-index";
import { createWorldStore } from "../../apps/desktop/shell/main/story/world-state/world-store";
import { createProjectRepository } from "../../apps/desktop/shell/main/workspace/project-registry/project-repository";
import { startModelServer } from "./model-server";
import { openProjectDocuments } from "./project-documents";
import { createRecordedLog } from "./recorded-log";
import { textThreadsInPlace } from "./text-threads-in-place";

/**
 * Derived from the function, so a helper added to the returned object appears here by itself.
 */
export type IndexedProjects = Awaited<ReturnType<typeof openIndexedProjects>>;

/**
 * One row of the query in find, whose column aliases must match these names. SQLite has no
 * booleans, so isPending is 1 while content_hash is null and 0 after that.
 */
export interface EntryFacts {
  projectId: string;
  id: string;
  name: string;
  model: string | null;
  isPending: 0 | 1;
}

/** The story index on a real database, with an embedding provider on this machine, over project folders of the test. */
export async function openIndexedProjects({
  dimensions = 1024,
  onOtherText,
}: { dimensions?: number } & Pick<StoryIndexNeeds, "onOtherText"> = {}) {
  const home = mkdtempSync(join(tmpdir(), "story-index-"));
  const { log, entries: logged } = createRecordedLog();
  const server = await startModelServer({ dimensions });
  const database = createDatabase({ dataHome: home, resourcesDir: home, log });
  const projectRepository = createProjectRepository(database);
  const projectDocuments = openProjectDocuments(home, { log });
  const worldStore = createWorldStore(database);
  // Returned to the test and read afresh whenever the index resolves a model. Changing it takes
  // effect without a new index; setting a model to undefined takes it away. There is no summary
  // model at first.
  const settings: { embeddingModel?: string; summaryModel?: string } = { embeddingModel: "embedder" };
  const modelOf = (modelId: string, capability: ResolvedModel["capability"]): ResolvedModel => ({
    keyId: "key_001",
    modelId,
    protocol: "openai-compatible",
    baseUrl: server.address,
    apiKey: "sk-test",
    capability,
  });
  const resolve = (modelId: string | undefined, capability: ResolvedModel["capability"]) =>
    modelId === undefined ? undefined : modelOf(modelId, capability);
  const storyIndex = createStoryIndex({
    database,
    projectRepository,
    projectDocuments,
    worldStore,
    textThreads: textThreadsInPlace(),
    resolveEmbeddingModel: () => resolve(settings.embeddingModel, "embedding"),
    resolveSummaryModel: async () => resolve(settings.summaryModel, "text"),
    onOtherText,
    log,
  });

  return {
    home,
    database,
    projectRepository,
    projectDocuments,
    worldStore,
    storyIndex,
    server,
    /** The models that the author has configured. */
    settings,
    log,
    logged,

    /** Registers a project whose folder holds these files. */
    addProject(name: string, files: Record<string, string> = {}) {
      const folder = join(home, name);
      // Not recursive on purpose of uniqueness: a second project of the same name throws here.
      mkdirSync(folder);
      const { projectId } = projectRepository.ensureProject({ name, type: "novel", localFingerprint: folder });
      // Also returned, so that a test can change or add files later. Folders on the way are
      // created.
      const write = (file: string, text: string) => {
        mkdirSync(dirname(join(folder, file)), { recursive: true });
        writeFileSync(join(folder, file), text);
      };
      for (const [file, text] of Object.entries(files)) write(file, text);
      return { projectId, folder, write };
    },

    /** All entries, or those that hold the words. */
    find(words?: string): EntryFacts[] {
      const matching =
        words === undefined ? "" : "WHERE rowid IN (SELECT rowid FROM entry_fts WHERE entry_fts MATCH ?)";
      // The words go in as a quoted phrase, so FTS5 looks for them side by side and does not read
      // them as operators. The words themselves must not contain a double quote.
      return database
        .getDb()
        .prepare<string[], EntryFacts>(
          `SELECT project_id AS projectId, entry_id AS id, name, model, content_hash IS NULL AS isPending
           FROM tessary_entry ${matching} ORDER BY entry_id`,
        )
        .all(...(words === undefined ? [] : [`"${words}"`]));
    },
    vectorIds: () =>
      database.getDb().prepare<[], string>("SELECT vector_id FROM entry_vec ORDER BY vector_id").pluck().all(),
    // A request may carry one text, a list or none. Wrapping and flattening turns "a" into one
    // text, ["a", "b"] into two and a missing input into nothing.
    embeddedTexts: () => server.requests.flatMap(({ body }) => [body.input ?? []].flat()),

    async close(): Promise<void> {
      // The database file lies in home, so it is closed before the folder goes; some systems
      // refuse to delete an open file.
      database.closeDb();
      await server.close();
      rmSync(home, { recursive: true });
    },
  };
}
