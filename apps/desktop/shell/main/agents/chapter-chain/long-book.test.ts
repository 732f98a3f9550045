/*
 * Plays chapters 100 and 900 of a 901-chapter book through the application with a scripted model
 * server, and compares the prompts. The project is written to disk and its ledger filled first,
 * then the application starts on the same home folder. An old man learns a secret in chapter 3,
 * and a promise planted there is paid off in chapter 901. Late prompts must still hold both, yet
 * stay about as long as the early ones.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { logger, setPromptsBaseDir, toolRegistry } from "@tessary/desktop-agent";
import {
  type ProjectDocument,
  promiseBeatSchema,
  promiseEntrySchema,
  type WorldPatchInput,
} from "@tessary/shared-contracts";
import { dump } from "js-yaml";
import { expect, it } from "vitest";
import { startApplicationInMemory } from "../../../../../../tests/support/application-in-memory";
import { ACCEPTED, PLAN_PASSES, playChapterRoles } from "../../../../../../tests/support/chapter-roles";
import { startModelServer } from "../../../../../../tests/support/model-server";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { makeSampleProject } from "../../../../../../tests/support/sample-project";
import { createDatabase } from "../../ground/database/connection";
import { createWorldStore } from "../../story/world-state/world-store";
import { createProjectRepository } from "../../workspace/project-registry/project-repository";

/**
 * One more than the last chapter written, so that the payoff in 901 is the next chapter's when 900
 * is summarised.
 */
const CHAPTERS = 901;
const SECRET = "引路灯的灯芯是宋闻父亲的头发";
const DEBT = "灯芯的来历";
/**
 * Pads to four digits: 3 becomes episode-0003. These ids must match those of the sample project,
 * or the beats and scenes below find no episode.
 */
const episodeOf = (number: number) => `episode-${String(number).padStart(4, "0")}`;

/** Chapter 3 tells the old man a secret, which the last chapter of all will give away. Chapters 100 and 900 show him. */
function withOldMan(project: ProjectDocument): ProjectDocument {
  const { asset_cards = [], promise_registry, scene_graph } = project;
  const beat = (kind: string, number: number) =>
    promiseBeatSchema.parse({
      id: `debt-${kind}`,
      promiseId: "debt",
      kind,
      episodeId: episodeOf(number),
      sceneRef: `scene-${String(number).padStart(4, "0")}-1`,
    });
  // Scenes and the promise registry are changed in place; the asset cards alone are replaced in
  // the returned object.
  for (const scene of scene_graph?.nodes ?? []) {
    if ([episodeOf(100), episodeOf(900)].includes(scene.episodeId ?? "")) scene.assetRefs?.push("old-qin");
  }
  promise_registry?.promises.push(
    promiseEntrySchema.parse({ id: "debt", title: DEBT, summary: "灯芯是什么做的", status: "fulfilled" }),
  );
  promise_registry?.beats.push(beat("plant", 3), beat("payoff", 901));
  // Copying the first card supplies the remaining fields; basics and relationships are emptied so
  // that the old man does not inherit them.
  const oldMan = { ...asset_cards[0], id: "old-qin", name: "老秦", basics: {}, relationships: [] };
  return { ...project, asset_cards: [...asset_cards, oldMan as (typeof asset_cards)[number]] };
}

/** What nine hundred chapters have left in the ledger: everybody of a chapter learns something, and the hero most. */
function fillLedger(home: string, folder: string, project: ProjectDocument): void {
  const database = createDatabase({
    dataHome: join(home, ".brimel"),
    resourcesDir: home,
    log: createRecordedLog().log,
  });
  // The fingerprint is the same folder that the runs later pass as projectPath.
  const { projectId } = createProjectRepository(database).ensureProject({
    name: "长夜",
    type: "novel",
    localFingerprint: folder,
  });
  const worldStore = createWorldStore(database);
  const learns = (subjectId: string, fact: string, value: string): WorldPatchInput => ({
    subjectId,
    path: `/knows/${fact}`,
    op: "replace",
    value,
    axis: "cognitive",
  });
  database.transaction(() => {
    // The last outline is left out, so 901 outlines give 900 slices, with indexes 0 to 899.
    for (const [episodeIndex, { id: episodeId }] of (project.episode_outlines ?? []).slice(0, -1).entries()) {
      const scene = project.scene_graph?.nodes.find((node) => node.episodeId === episodeId);
      // The old man's id does not start with "char-", so he gets none of the filler facts, even in
      // the scenes he was added to.
      const people = (scene?.assetRefs ?? []).filter((id) => id.startsWith("char-"));
      const patches = people.flatMap((id) =>
        [1, 2, 3].map((n) => learns(id, `f-${episodeIndex}-${n}`, `第${n}件旧事，说来话长`)),
      );
      // Index 2 is the third chapter. This is the one place where the secret enters the ledger, so
      // a prompt that contains it must have reached back this far.
      if (episodeIndex === 2) patches.push(learns("old-qin", "灯芯", SECRET));
      const slice = {
        id: `${episodeId}:${episodeIndex}`,
        episodeId,
        episodeIndex,
        storyTime: episodeIndex,
        title: "夜",
      };
      // Each person has three patches but must be listed as a subject once, hence the Set.
      const subjects = [...new Set(patches.map(({ subjectId }) => subjectId))].map((id) => ({
        id,
        sourceCardId: id,
        type: "character",
      }));
      worldStore.insertWorldSlice(projectId, slice, patches, subjects, "derived");
    }
  });
  // Closed before the application starts on the same home folder.
  database.closeDb();
}

it("still knows in chapter 900 what chapter 3 has told, in prompts that do not grow with the book", async () => {
  logger.level = "silent";
  setPromptsBaseDir(join(import.meta.dirname, "../../../../resources/prompts"));
  // The temporary folder may lie behind a symbolic link, as on macOS; the resolved path keeps the
  // fingerprint and later project paths alike.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "long-book-")));
  const folder = join(home, "Documents", "Tessary", "长夜");
  const project = withOldMan(makeSampleProject({ folder, chapters: CHAPTERS, charactersPerChapter: 60 }));
  // Without noRefs, objects shared between the old man's card and the first card would be written
  // as YAML anchors and aliases. A lineWidth of -1 turns off folding of long lines.
  writeFileSync(join(folder, "project.yaml"), dump(project, { lineWidth: -1, noRefs: true }));
  fillLedger(home, folder, project);

  const server = await startModelServer();
  const roles = await playChapterRoles(server);
  const application = await startApplicationInMemory(home);
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // The spread makes a mutable array of the readonly tuple that `as const` produced.
  await application.ask("config:save-model", { keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });

  /** The longest prompt of each role. */
  const write = async (number: number) => {
    roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
    roles.replies["route-agent"] = [ACCEPTED];
    roles.replies["draft-writer-agent"] = [JSON.stringify({ title: "靠岸", text: "老秦把灯递了过去。" })];
    // Emptied in place, because the model's role player keeps writing to this same array.
    roles.asked.length = 0;
    // The server's requests are not emptied between runs, so this offset marks where those of the
    // present run begin.
    const first = server.requests.length;
    const run = { projectPath: folder, episodeId: episodeOf(number), chapterBrief: { goal: "老秦把灯交给宋闻" } };
    expect(await application.ask("tessary:run-chapter-chain", run)).toMatchObject({ status: "completed", errors: [] });
    const prompts = server.requests.slice(first).map(({ prompt }) => prompt);
    // Pairs the n-th role asked with the n-th request of this run, which holds as long as both are
    // recorded in the same order. A role asked more than once keeps its last prompt.
    return new Map(roles.asked.map((role, at) => [role, prompts[at] ?? ""]));
  };
  const early = await write(100);
  const late = await write(900);
  expect(late.get("draft-writer-agent")).toContain(SECRET);
  expect(late.get("multi-review-agent")).toContain(SECRET);
  expect(late.get("event-extractor-cognitive")).toContain(SECRET);
  expect(late.get("completeness-verify-agent")).toContain(DEBT);
  for (const [role, prompt] of late) {
    // With precision 0, closeTo accepts a difference below 0.5: a prompt of 10,000 characters at
    // chapter 100 may have between 5,000 and 15,000 at chapter 900. A role that was not asked
    // early divides by zero and fails. The role stands in the pair so that a failure names it.
    expect([role, prompt.length / (early.get(role)?.length ?? 0)]).toEqual([role, expect.closeTo(1, 0)]);
  }

  const abort = new AbortController().signal;
  const context = { sessionId: "", projectPath: folder, abort };
  const summary = await toolRegistry.get("query_chapter_summary")?.execute({ episodeIds: [episodeOf(900)] }, context);
  // The debt must appear both among the open promises and among the payoffs of the next chapter,
  // since 901 follows directly on 900.
  const debt = expect.arrayContaining([expect.objectContaining({ promiseId: "debt", title: DEBT })]);
  expect(summary?.metadata?.summaries).toMatchObject([{ summary: { openPromises: debt, nextChapterPayoffs: debt } }]);

  application.quit();
  await server.close();
  rmSync(home, { recursive: true });
}, 120_000);
