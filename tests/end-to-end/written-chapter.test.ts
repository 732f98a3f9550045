/*
 * Has the built application write chapters with a model server that plays the roles, and follows a
 * run from the first draft over the author's decision to the ledgers built from the accepted text.
 * A run belongs to a session: write starts it and takes the session id from the events, and decide
 * resumes it with that id. Replies are laid out by role before the call that needs them. In the
 * end lookUp reads the ledgers through the leader's own queries.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentStreamEvent, ProjectDocument, ResumeChapterChainInput } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, GUARD_PASSES, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
import { type ModelServer, startModelServer } from "../support/model-server";
import { makeSampleProject } from "../support/sample-project";
import { useShippedPrompts } from "../support/shipped-prompts";
import { storeModelKey } from "../support/stored-model-key";

useShippedPrompts();

let home: string;
let folder: string;
let project: ProjectDocument;
let server: ModelServer;
let roles: ChapterRoles;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  project = makeSampleProject({ folder, chapters: 12 });
  server = await startModelServer();
  roles = await playChapterRoles(server);
  storeModelKey(home, server);
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** As the page that writes it would: the answer, and what it heard meanwhile. */
const write = (episodeId: string, autonomy: "suggest" | "auto" = "suggest") =>
  application.page.evaluate(
    async ({ projectPath, episodeId, autonomy }) => {
      const api = window.brimelDesktop;
      await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
      const events: AgentStreamEvent[] = [];
      // Listening starts before the run, because the session id is taken from its first event.
      // Without an event the id is empty.
      const endListening = api.onAgentStreamEvent((event) => void events.push(event));
      const chapterBrief = { goal: "船靠岸之前把信对上" };
      const answer = await api.runChapterChain({ projectPath, episodeId, chapterBrief, autonomy });
      endListening();
      return { answer, events, sessionId: events[0]?.sessionId ?? "" };
    },
    { projectPath: folder, episodeId, autonomy },
  );

/**
 * Resumes the run of an earlier write by its session id. The project path is the same for all and
 * filled in here.
 */
const decide = (decision: Omit<ResumeChapterChainInput, "projectPath">) =>
  application.page.evaluate((input) => window.brimelDesktop.resumeChapterChain(input), {
    projectPath: folder,
    ...decision,
  });

test("a chapter is written until the author has the last word, and their text is the one that stands", async () => {
  const { id: episodeId } = project.episode_outlines?.at(-1) ?? { id: "" };
  const chapter = project.novel?.chapters.at(-1);
  const file = join(folder, chapter?.sections[0]?.content_file ?? "");
  const former = readFileSync(file, "utf8");
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED];

  const { answer, events, sessionId } = await write(episodeId);
  expect(answer).toMatchObject({ status: "paused", pausedStage: "final", errors: [] });
  const written = events.flatMap((event) =>
    event.type === "chain-delta" && event.data.phase === "writing" ? [event.data.delta] : [],
  );
  expect(written.join("")).toContain("船靠了岸。");
  expect(events.at(-1)).toMatchObject({ data: { nodeId: "__chain_run__", status: "paused", pauseKind: "final" } });
  // A paused run has a draft but has not touched the chapter.
  expect(readFileSync(file, "utf8")).toBe(former);

  const editedDraft = "灯灭了。\n\n船靠了岸，没有人下来。";
  const accepted = await decide({ sessionId, action: "accept", editedDraft });
  expect(accepted).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  // The author's edit is what must be stored, not the draft the model delivered.
  expect(readFileSync(file, "utf8")).toContain(editedDraft);
  const history = join(folder, ".brimel", "history");
  const kept = readdirSync(history, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(kept.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"))).toContain(former);

  writeFileSync(file, "后来又改过。");
  // The run is completed, so accepting it again must fail and leave the later text alone.
  expect(await decide({ sessionId, action: "accept" })).toMatchObject({ status: "error" });
  expect(readFileSync(file, "utf8")).toBe("后来又改过。");
});

test("an instruction for one passage changes that passage alone, and what reviewers wish comes to the author", async () => {
  const { id: episodeId } = project.episode_outlines?.at(-1) ?? { id: "" };
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED, roles.exampleOf("route-agent")];
  const { answer, sessionId } = await write(episodeId);
  const draft = answer.draftContent ?? "";

  const selectedPassage = "灯灭了。";
  // Offsets are counted in the draft, which must open with this passage: 灯灭了。 is four characters
  // long, so the range is 0 to 4.
  const passage = { selectedPassage, selectionFrom: 0, selectionTo: selectedPassage.length, draftText: draft };
  const compiled = await application.page.evaluate((request) => window.brimelDesktop.compileRevisionIntent(request), {
    projectPath: folder,
    sessionId,
    userInstruction: "慢一点",
    ...passage,
  });
  if (!compiled.intent) throw new Error(compiled.error);
  expect(compiled.intent.scope?.anchor).toMatchObject({ quote: selectedPassage, rangeHint: { from: 0, to: 4 } });

  // For a passage the writer returns just the new passage; title and text stay empty.
  const rewritten = (passageText: string) => JSON.stringify({ title: "", text: "", passageText });
  // A second rewrite is ready in case the run asks for one. The findings have to go to the author
  // instead, so its text must not turn up in the draft.
  roles.replies["draft-writer-agent"] = [rewritten("灯慢慢暗下去。"), rewritten("没有人要过的一稿。")];
  roles.replies["revision-guard-agent"] = [GUARD_PASSES, GUARD_PASSES];
  const redone = await decide({ sessionId, action: "redo", revisionIntent: compiled.intent });
  // With a string, replace changes the first occurrence alone, so the rest of the draft is
  // expected back character for character.
  const refined = draft.replace(selectedPassage, "灯慢慢暗下去。");
  expect(redone).toMatchObject({ status: "paused", escalateFindings: [{}], draftText: refined });
  // Accepting at this pause settles the findings but does not finish the run: it pauses once more
  // for the final word, with the same draft.
  const reviewed = await decide({ sessionId, action: "accept" });
  expect(reviewed).toMatchObject({ status: "paused", pausedStage: "final", draftContent: refined });
});

/** What the leader reads when it looks these up. */
async function lookUp(...toolCalls: { name: string; input: object }[]): Promise<string[]> {
  // The first reply makes all the calls at once and the second ends the turn. Each call has an id
  // of its own, call-0, call-1 and so on.
  server.script({ toolCalls: toolCalls.map((call, at) => ({ id: `call-${at}`, ...call })) }, "查好了。");
  const results = await application.page.evaluate(async (projectPath) => {
    const api = window.brimelDesktop;
    // Each look-up opens a new session, so no earlier conversation can supply the answer.
    const { id: sessionId } = await api.createAgentSession({ agentName: "writer", projectPath, mode: "auto" });
    await api.streamAgentMessage({ sessionId, content: "现在写到哪里了？" });
    // The outputs come from the stored session, in the order of the calls, which the expected
    // lists below rely on.
    return (await api.getAgentSession(sessionId, projectPath))?.messages.flatMap(({ toolResults = [] }) => toolResults);
  }, folder);
  return results?.map(({ output }) => output) ?? [];
}

test("the ledgers know what the accepted text has settled, however often it is read", async () => {
  const third = project.episode_outlines?.[2]?.id ?? "";
  const last = project.episode_outlines?.at(-1)?.id ?? "";
  const scene = project.scene_graph?.nodes.find(({ episodeId }) => episodeId === third);
  const chapterId = project.novel?.chapters[2]?.id ?? "";
  if (!scene) throw new Error("The third chapter has no scene");
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES, PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED, ACCEPTED];
  expect((await write(last, "auto")).answer).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  const { sessionId } = await write(third);

  const editedDraft = "灯灭了。\n\n宋闻把铜铃沉进江里，对祝小满说铃丢了。";
  const value = { objective: "宋闻把铜铃沉进了江里", reader_perceived: "铜铃丢了" };
  // The model names the character 宋闻, while the ledgers are asked for char-song-wen below, so the
  // name has to be matched to the id.
  const learnt = { subjectId: "宋闻", path: "/knows/铜铃下落", op: "replace", value };
  const settled = { storyTime: scene.storyTime, title: "铜铃沉江", patches: [learnt] };
  const promise = { id: "铜铃下落", title: "铜铃到底在哪里", summary: "宋闻说铜铃丢了" };
  const firstBeat = { sceneRef: scene.id, episodeId: third, kind: "plant" };
  // The accepted text is read three times: once when it is accepted and twice by readAgain.
  roles.replies["event-extractor-cognitive"] = Array(3).fill(JSON.stringify(settled));
  const owed = { actions: [{ type: "add_promise", promise, firstBeat }] };
  roles.replies["promise-emergence-agent"] = Array(3).fill(JSON.stringify(owed));

  // The world state and the promise are written, and the arcs are not, when the process ends.
  const readingFrom = server.requests.length;
  // Names from the earlier runs could let the poll below pass before the reading has got that far.
  roles.asked.length = 0;
  roles.silentAt = "arc-emergence-agent";
  // Not awaited: the role that stays silent holds the run up until the process is killed, and then
  // the call fails.
  decide({ sessionId, action: "accept", editedDraft }).catch(() => undefined);
  await expect.poll(() => roles.asked).toContain(roles.silentAt);
  await application.kill();
  roles.silentAt = undefined;
  application = await startBuiltApplication({ home });

  // Reads the accepted chapter anew and gathers what the ledgers say, so that two readings can be
  // compared as a whole.
  const readAgain = async () => {
    const answer = await application.page.evaluate(
      async (input) => {
        const api = window.brimelDesktop;
        const read = await api.reExtractChapter(input);
        const registration = { name: "雾江灯谱", type: "novel", localFingerprint: input.projectPath } as const;
        const { projectId } = await api.ensureProjectRegistration(registration);
        return { read, world: await api.worldOverview({ projectId }) };
      },
      { projectPath: folder, chapterId },
    );
    const found = await lookUp(
      { name: "query_cognition", input: { characterSubjectId: "char-song-wen" } },
      { name: "query_promise", input: { sceneId: scene.id } },
      { name: "query_arc", input: { episodeId: third } },
      { name: "query_mentions", input: { episode_id: third } },
      { name: "chapter_list", input: {} },
    );
    return { ...answer, found };
  };
  const ledgers = await readAgain();
  expect(ledgers.read).toMatchObject({ ok: true, stats: { worldWriteErrors: 0, promiseActions: 1, arcBeats: 2 } });
  // One patch, although the killed process had already written it: reading the chapter again must
  // not add a second.
  expect(ledgers.world.anchors[0]).toMatchObject({ t: scene.storyTime, title: "铜铃沉江", patchCount: 1 });
  const synopsis = /第12章.*— 贺四在渡口/;
  expect(ledgers.found).toEqual([
    expect.stringContaining(value.objective),
    expect.stringContaining(promise.title),
    expect.stringContaining(`::${third}::close`),
    expect.stringMatching(/char-song-wen · 登场.*明写名 1 次/),
    expect.stringMatching(synopsis),
  ]);
  expect(ledgers.found.at(-1)).toContain(`第三章 谁动了黄铜铃（storyTime ${scene.storyTime}-`);
  // The third reading must leave the ledgers exactly as the second did.
  expect(await readAgain()).toEqual(ledgers);
  // Each prompt since the acceptance that carries the end mark 【正文完】 must contain the accepted
  // text, not the model's draft or the former chapter.
  const readings = server.requests.slice(readingFrom).filter(({ prompt }) => prompt.includes("【正文完】"));
  expect(readings.filter(({ prompt }) => !prompt.includes(editedDraft))).toEqual([]);

  const slice = { id: `${third}:${scene.storyTime}`, storyTime: scene.storyTime, title: "铜铃沉江" };
  // Same subject and path as the patch learnt before, so the correction meets the fact that is
  // already there.
  const corrected = { ...learnt, axis: "cognitive", value: "铜铃沉在江心" };
  await lookUp({ name: "amend_world_state", input: { slice, patches: [corrected] } });
  expect(await lookUp({ name: "query_cognition", input: { characterSubjectId: "char-song-wen" } })).toEqual([
    expect.stringContaining("铜铃沉在江心"),
  ]);
  // Correcting the world state must leave the synopsis in the chapter list.
  expect(await lookUp({ name: "chapter_list", input: {} })).toEqual([expect.stringMatching(synopsis)]);
});
