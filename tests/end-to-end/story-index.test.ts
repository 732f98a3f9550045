/*
 * Checks the story index from outside, by reading the application's database while the application
 * runs. The path leads from opening a project, through a changed chapter file and a change of the
 * embedding model, to a restart that must send nothing to the model server. Each step waits for
 * the database or the log to show that the step before is finished, because the indexing runs in
 * the background.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { load as loadVectors } from "sqlite-vec";
import { expect, onTestFinished, test, vi } from "vitest";
import { openSqlite } from "../../packages/desktop-agent/src/files/open-sqlite";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { startModelServer } from "../support/model-server";
import { makeSampleProject } from "../support/sample-project";

const CHAPTERS = 30;
const PATIENCE = { timeout: 60_000, interval: 50 };

test("a project is searchable once it is open, follows its files, and is embedded once for each model", async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const server = await startModelServer({ dimensions: 1024 });
  onTestFinished(server.close);
  const folder = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder, chapters: CHAPTERS });

  // A credential in the clear, as an early version left it, serves every start, also where the system keeps none.
  const keyFile = join(home, ".brimel", "model", "keys", "key_001.yaml");
  // Each model becomes three flat keys with its position in them, such as `models.0.id: embedder`
  // and `models.1.id: another`.
  const models = ["embedder", "another"].flatMap((id, at) => [
    `models.${at}.id: ${id}`,
    `models.${at}.capability: embedding`,
    `models.${at}.enabled: true`,
  ]);
  const configure = () => {
    mkdirSync(dirname(keyFile), { recursive: true });
    writeFileSync(keyFile, [`id: key_001`, `baseUrl: ${server.address}`, `apiKey: sk-clear`, ...models, ""].join("\n"));
  };

  configure();
  const first = await startBuiltApplication({ home });
  onTestFinished(first.kill);
  await first.page.evaluate(async (projectDir) => {
    const api = window.brimelDesktop;
    await api.ensureProjectRegistration({ name: "长夜", type: "novel", localFingerprint: projectDir });
    await api.watchProject(projectDir);
  }, folder);

  // A connection of its own, for reading only, so the test cannot disturb what the application
  // writes. The vector extension has to be loaded into it before `entry_vec` can be queried.
  const db = openSqlite(join(home, ".brimel", "data", "projects.db"), { readonly: true });
  onTestFinished(() => void db.close());
  loadVectors(db);
  const select = (sql: string, ...values: string[]) =>
    db
      .prepare<string[], unknown>(sql)
      .pluck()
      .all(...values);
  // Rows without a model count as 'none', so a list with a single model name also says that no row
  // is still waiting.
  const modelsInUse = () => select("SELECT DISTINCT ifnull(model, 'none') FROM tessary_entry");
  const chaptersIndexed = () => select("SELECT count(DISTINCT chapter_id) FROM tessary_entry WHERE content_hash > ''");
  await vi.waitFor(() => expect(chaptersIndexed()).toEqual([CHAPTERS]), PATIENCE);
  // The file may be changed only after the watcher has started, or the change could go unnoticed.
  await vi.waitFor(() => expect(first.log()).toContain("chapter chunk watcher started"), PATIENCE);

  const [chapter] = select("SELECT chapter_id FROM tessary_entry WHERE chapter_id > '' ORDER BY chapter_id LIMIT 1");
  const file = join(folder, "chapters", `${chapter}.md`);
  const vectorsOfChapter = () => select("SELECT vector_id FROM entry_vec WHERE vector_id LIKE ?", `%:${chapter}#c%`);
  // The chapter must begin with several vectors. Otherwise the fall to exactly one after the
  // rewrite would not show that the old ones were removed.
  expect(vectorsOfChapter().length).toBeGreaterThan(1);
  writeFileSync(file, "引魂灯灭了，再也没有人来点。");
  const found = () => select("SELECT rowid FROM entry_fts WHERE entry_fts MATCH '引魂灯灭了'");
  await vi.waitFor(() => expect(found()).toHaveLength(1), PATIENCE);
  await vi.waitFor(() => expect(vectorsOfChapter()).toHaveLength(1), PATIENCE);
  await vi.waitFor(() => expect(modelsInUse()).toEqual(["embedder"]), PATIENCE);

  server.requests.length = 0;
  await first.page.evaluate(async () => {
    const api = window.brimelDesktop;
    const embeddingModel = { keyId: "key_001", modelId: "another" };
    await api.saveModelConfig({ ...(await api.loadModelConfig()), embeddingModel });
  });
  await vi.waitFor(() => expect(modelsInUse()).toEqual(["another"]), PATIENCE);
  const passages = select("SELECT index_text FROM tessary_entry WHERE source_kind = 'chapter'");
  // The input of a request may be one string, a list or absent, and all three become a flat list.
  const sent = server.requests.flatMap(({ body }) => [body.input ?? []].flat());
  // Both sides keep their duplicates and are sorted, so a passage embedded twice, or left out,
  // makes the lists differ.
  expect(sent.filter((text) => passages.includes(text)).sort()).toEqual(passages.sort());
  await first.close();

  server.requests.length = 0;
  configure();
  const second = await startBuiltApplication({ home });
  onTestFinished(second.kill);
  // The application reports a healthy index after its own check, and only then does an empty list
  // of requests mean that nothing was embedded again.
  await vi.waitFor(() => expect(second.log()).toContain("derived vector index healthy"), PATIENCE);
  expect(server.requests).toEqual([]);
  await second.close();
});
