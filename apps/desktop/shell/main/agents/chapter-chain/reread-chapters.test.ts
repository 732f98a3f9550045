/*
 * Plays one long story against the application in memory, with a scripted model server answering
 * its requests, and checks where the world state puts one hero. Eight chapters are read in order;
 * then some are misdated, corrected by hand, deleted or rewritten, and at the end one is written
 * in auto mode. Small helpers script the extractor's reply and send the request, so that a step
 * comes down to a place, a time and an expectation. The steps cannot be reordered, since later
 * expectations rest on the state that earlier ones leave.
 */
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { logger, setPromptsBaseDir, toolRegistry } from "@tessary/desktop-agent";
import { expect, it } from "vitest";
import { startApplicationInMemory } from "../../../../../../tests/support/application-in-memory";
import { ACCEPTED, PLAN_PASSES, playChapterRoles } from "../../../../../../tests/support/chapter-roles";
import { startModelServer } from "../../../../../../tests/support/model-server";
import { makeSampleProject } from "../../../../../../tests/support/sample-project";

const HERO = "char-song-wen";

it("keeps what the story knows through misdated, corrected, deleted and reread chapters", async () => {
  logger.level = "silent";
  setPromptsBaseDir(join(import.meta.dirname, "../../../../resources/prompts"));
  // The temporary directory can be a symbolic link, as on macOS. Resolving it first gives the
  // project folder one spelling in every request below.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "reread-")));
  const folder = join(home, "Documents", "Tessary", "长夜");
  const { novel, episode_outlines, scene_graph } = makeSampleProject({ folder, chapters: 8, charactersPerChapter: 60 });
  const server = await startModelServer();
  const roles = await playChapterRoles(server);
  const application = await startApplicationInMemory(home);
  const { ask } = application;
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // The models are copied into a new array because `as const` makes the original read-only.
  await ask("config:save-model", { keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  await ask("project:ensure-registration", { name: "长夜", type: "novel", localFingerprint: folder });

  const chapterIds = novel?.chapters.map(({ id }) => id) ?? [];
  const episodeIds = episode_outlines?.map(({ id }) => id) ?? [];
  // Chapters are counted from 1 and the list from 0, so chapter 8 takes the time of the scene node
  // that belongs to `episodeIds[7]`.
  const timeOf = (number: number) =>
    scene_graph?.nodes.find(({ episodeId }) => episodeId === episodeIds[number - 1])?.storyTime ?? 0;
  /** The hero stands at `place` in the chapter. */
  const standsAt = (place: string, storyTime: number) => {
    const change = { path: "/at", op: "replace", value: place };
    const subjects = [{ id: HERO, type: "character", sourceCardId: HERO }];
    return JSON.stringify({ storyTime, title: place, subjects, patches: [{ subjectId: HERO, ...change }] });
  };
  // Replaces whatever extractor replies an earlier step left over, then asks for the reading
  // through the same channel as the application's window would. It returns only whether the
  // reading succeeded, so that steps meant to fail can use it too.
  const readAs = async (number: number, ...replies: string[]) => {
    roles.replies["event-extractor-physical"] = replies;
    const chapterId = chapterIds[number - 1] ?? "";
    return (await ask("tessary:re-extract-chapter", { projectPath: folder, chapterId })).ok;
  };
  const read = async (number: number, place: string, storyTime = timeOf(number)) =>
    expect(await readAs(number, standsAt(place, storyTime))).toBe(true);
  const context = { sessionId: "", projectPath: folder, abort: new AbortController().signal };
  const call = async (toolId: string, params: object) =>
    (await toolRegistry.get(toolId)?.execute(params, context))?.metadata;
  // The query names the hero as 宋闻, while the patches use the id in `HERO`. Both have to lead to
  // the same subject.
  const whereIsHero = async () => (await call("query_world_state", { subjectId: "宋闻" }))?.state;
  const staleChapters = async () =>
    (await ask("tessary:chapter-derivation-status", { projectPath: folder })).chapters.flatMap(
      ({ chapterId, stale }) => (stale ? chapterId : []),
    );

  // Each chapter puts the hero in a different place, so a wrong answer below also shows which
  // chapter it came from.
  for (let number = 1; number <= 8; number++) await read(number, `第${number}处`);
  expect(await whereIsHero()).toMatchObject({ at: "第8处" });
  expect(await staleChapters()).toEqual([]);

  // A flashback to before the book, and a chapter that the model puts at the end of time.
  await read(7, "童年", 0);
  // Time 9999 is meant to lie beyond chapter 8's, and the reading before it used 0. Neither may
  // move the hero from where chapter 8 left them.
  await read(4, "远方", 9999);
  expect(await whereIsHero()).toMatchObject({ at: "第8处" });

  // The slice carries the episode and the story time of chapter 8, so the corrections below are
  // laid to that chapter.
  const slice = { id: `${episodeIds[7]}:${timeOf(8)}`, episodeId: episodeIds[7], storyTime: timeOf(8), title: "更正" };
  const correct = async (path: string, value: string) => {
    const patches = [{ subjectId: HERO, path, op: "replace", value, axis: "physical" }];
    expect(await call("amend_world_state", { slice, patches })).toMatchObject({ ok: true });
  };
  await correct("/at", "灯下");
  await correct("/holds", "铜铃");
  expect(await staleChapters()).toEqual([]);
  // A reading that fails makes no other text of it.
  expect(await readAs(8, ...Array(4).fill("读不懂"))).toBe(false);
  // The text of chapter 8 has not changed since the corrections. The model says 第8处 again, yet the
  // corrected place 灯下 and the added 铜铃 must both outlast the new reading.
  await read(8, "第8处");
  expect(await whereIsHero()).toMatchObject({ at: "灯下", holds: "铜铃" });

  // Index 4 is chapter 5. Once its file is gone, the summaries must cover the other seven episodes
  // in their old order, which `toSpliced(4, 1)` builds without changing `episodeIds`.
  await ask("project:delete-entry", join(folder, "chapters", `${chapterIds[4]}.md`));
  await read(6, "井边");
  const told = (await call("query_chapter_summary", { episodeIds }))?.summaries as { episodeId: string }[];
  expect(told.map(({ episodeId }) => episodeId)).toEqual(episodeIds.toSpliced(4, 1));
  expect(await whereIsHero()).toMatchObject({ at: "灯下" });

  // Corrections of a text go with it; those made since stay.
  await call("chapter_write", { chapterId: chapterIds[7], content: "灯灭了。\n" });
  // This correction is made after the rewriting, so it must survive the next reading. The 铜铃 was
  // added to the earlier text and must be gone by then.
  await correct("/at", "船头");
  await read(8, "第8处");
  expect(await whereIsHero()).toMatchObject({ at: "船头" });
  expect(await whereIsHero()).not.toHaveProperty("holds");

  // In this mode the ledgers know the text before it lands, and the writer is warned of what they do not know.
  await call("chapter_write", { chapterId: chapterIds[5], content: "井干了。\n" });
  const { id: sessionId } = await ask("agent:create-session", { agentName: "writer", projectPath: folder });
  await ask("agent:set-session-mode", sessionId, folder, "auto");
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED];
  // No re-extraction is requested after this. When the hero turns up at 桥上, the run that wrote the
  // chapter has itself brought the reply into the world state.
  roles.replies["event-extractor-physical"] = [standsAt("桥上", timeOf(8))];
  const input = { episodeId: episodeIds[7], chapterBrief: { goal: "过桥" } };
  server.script({ toolCalls: [{ name: "write_chapter", input }] });
  await ask("agent:stream-message", { sessionId, content: "重写第八章。" });
  expect(await whereIsHero()).toMatchObject({ at: "桥上" });
  // Chapter 6 was rewritten above and not read since, so at least one prompt sent to the model
  // must carry the notice about it.
  expect(server.requests.some(({ prompt }) => prompt.includes('"留意":"第6章改写过'))).toBe(true);

  // The application goes first, because it uses both the server and the folder that are taken away
  // after it.
  application.quit();
  await server.close();
  rmSync(home, { recursive: true });
}, 120_000);
