/*
 * Lets the leader write chapters in the built application, with the leader and the roles behind a
 * chapter played by one scripted model server. Each test queues the leader's replies as steps,
 * sends a message through the page and checks the tool results, the roles that were asked and the
 * chapters that wait or are on disk. The server and its scripts live in the test process, so they
 * keep their state when the application is killed and started again. That makes it possible to see
 * which work a resumed chapter repeats.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { AgentSession, PermissionMode, ProjectDocument, StoredToolResult } from "@tessary/shared-contracts";
import { dump } from "js-yaml";
import { afterEach, beforeEach, expect, test } from "vitest";
import { PHASE2_STOP_MARKER } from "../../packages/desktop-agent/src/chapter-chain/writer/phase-prompts";
import { DEFAULT_TESSARY_PROMPT } from "../../packages/desktop-agent/src/runtime/default-prompt";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
import { openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";
import { useShippedPrompts } from "../support/shipped-prompts";
import { storeModelKey } from "../support/stored-model-key";

useShippedPrompts();

type Step = () => ScriptedReply;

const DRAFTS = ["灯灭了。船靠了岸。", "岸上没有人。信在船底。"];

let home: string;
let folder: string;
let project: ProjectDocument;
let server: ModelServer;
let roles: ChapterRoles;
let application: RunningApplication;
let sessionId: string;
/** What the writer of a draft says in place of it. */
let halfWritten: ScriptedReply | undefined;
/** What the leader says in the turn at hand, step by step. */
let steps: Step[];

/** A book of twelve chapters, of which the last three have a heading only. An anchor closes the eleventh. */
beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  project = makeSampleProject({ folder, chapters: 12 });
  // The order in the header counts from zero: chapter 10 gets order 9.
  for (const chapter of [10, 11, 12]) writeFileSync(fileOf(chapter), `---\norder: ${chapter - 1}\n---\n\n# 还没写\n`);
  // The last scene of chapter 11 becomes the anchor, so a batch that starts at chapter 10 covers
  // the four scenes of chapters 10 and 11 and stops before 12.
  const anchor = project.scene_graph?.nodes.findLast(({ episodeId }) => episodeId === episodeOf(11));
  if (anchor) anchor.role = "secondary-anchor";
  writeFileSync(join(folder, "project.yaml"), dump(project));

  server = await startModelServer();
  // The server is to keep a single answering function, the one set below. The roles therefore get
  // a copy of it whose answer merely stores their function, to be called for requests that aren't
  // the leader's.
  let answerForRole: Parameters<ModelServer["answer"]>[0] = () => undefined;
  const answer: ModelServer["answer"] = (choose) => {
    answerForRole = choose;
  };
  roles = await playChapterRoles({ ...server, answer });
  roles.replies["brief-reviewer-agent"] = Array(6).fill(PLAN_PASSES);
  roles.replies["route-agent"] = Array(6).fill(ACCEPTED);
  // Drafts are handed out in this order, so the text of a chapter shows how often the writer has
  // delivered.
  roles.replies["draft-writer-agent"] = DRAFTS.map((text) => JSON.stringify({ title: "靠岸", text }));
  server.answer((request) => {
    // Requests that open with the default prompt are the leader's. Each takes the next step from
    // the queue; with an empty queue there is no scripted reply.
    if (request.prompt.startsWith(DEFAULT_TESSARY_PROMPT)) return steps.shift()?.();
    // The marker in the last message tells the request that writes the draft text; halfWritten,
    // when set, takes its place before the roles are consulted.
    const isWriting = String(request.body.messages?.at(-1)?.content).includes(PHASE2_STOP_MARKER);
    return (isWriting && halfWritten) || answerForRole(request);
  });
  // These variables outlive a test, so what one test leaves here must not reach the next.
  halfWritten = undefined;
  storeModelKey(home, server);
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Chapters are numbered from one, the arrays from zero: chapter 10 is entry 9.
 */
const episodeOf = (chapter: number) => project.episode_outlines?.[chapter - 1]?.id ?? "";
const chapterIdOf = (chapter: number) => project.novel?.chapters[chapter - 1]?.id;
const fileOf = (chapter: number) => join(folder, project.novel?.chapters[chapter - 1]?.sections[0]?.content_file ?? "");

async function openConversation(mode: PermissionMode): Promise<void> {
  sessionId = await application.page.evaluate(
    async ({ projectPath, mode }) => {
      const api = window.brimelDesktop;
      await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
      return (await api.createAgentSession({ agentName: "writer", projectPath, mode })).id;
    },
    { projectPath: folder, mode },
  );
}

const readMessages = async (): Promise<AgentSession["messages"]> =>
  application.page.evaluate(
    async ({ sessionId, folder }) => (await window.brimelDesktop.getAgentSession(sessionId, folder))?.messages ?? [],
    { sessionId, folder },
  );

/**
 * Returns a function, so the reply is built when the leader asks for it and a step can also change
 * the scene at that moment.
 */
const call =
  (name: string, input: object = {}) =>
  (): ScriptedReply => ({ toolCalls: [{ name, input }] });
/**
 * Without a brief the call takes up a chapter that was already begun, as the tests with kills do.
 */
const write = (chapter: number, chapterBrief?: object) =>
  call("write_chapter", { episodeId: episodeOf(chapter), chapterBrief });
const BRIEF = { goal: "船靠岸之前把信对上" };

/** The author's message, and what the leader's tools answered in that turn. */
async function say(content: string, ...leaderSteps: Step[]): Promise<StoredToolResult[]> {
  steps = leaderSteps;
  // The count before the message marks where this turn begins, so earlier tool results are not
  // returned again.
  const before = (await readMessages()).length;
  const message = { sessionId, content };
  const answer = await application.page.evaluate(
    (message) => window.brimelDesktop.streamAgentMessage(message),
    message,
  );
  // Steps left over fail here too: the leader must have asked the model at least as often as the
  // script foresees.
  expect([answer, steps]).toEqual([{ status: "completed" }, []]);
  return (await readMessages()).slice(before).flatMap(({ toolResults = [] }) => toolResults);
}

test("a question takes one answer, and a chapter waits for the author before the next is written", async () => {
  await openConversation("suggest");
  await application.page.evaluate(
    ({ sessionId, folder }) => window.brimelDesktop.setAgentSessionBehaviorMode(sessionId, folder, "plan"),
    { sessionId, folder },
  );
  // There is one step alone, because present_result has to end the turn. A second request to the
  // model would show in the count below.
  await say("灯是谁灭的？", () => ({
    text: "裴无咎。",
    toolCalls: [{ name: "present_result", input: { awaiting_intent_confirmation: false } }],
  }));
  expect(server.requests).toHaveLength(1);
  expect((await readMessages()).filter(({ role }) => role === "assistant")).toMatchObject([{ content: "裴无咎。" }]);

  await application.page.evaluate(
    ({ sessionId, folder }) => window.brimelDesktop.setAgentSessionBehaviorMode(sessionId, folder, "normal"),
    { sessionId, folder },
  );
  const [waiting] = await say("写第十章。", write(10, BRIEF), () => "等你审。");
  expect(waiting?.metadata).toMatchObject({ type: "chapter_review", stage: "final" });
  const draft = String(waiting?.metadata?.draftContent);
  // While chapter 10 awaits its review, the project's chain is taken and the call for chapter 11
  // is turned down before it starts.
  const [refused] = await say("写第十一章。", write(11, BRIEF), () => "第十章还在等你。");
  expect(refused).toMatchObject({ output: expect.stringContaining("本章未能开始：该项目已有一条活动写章链") });
  expect(refused?.metadata).toEqual({ ok: false });

  // Accepting makes the leader speak without a new message from the author, so its reply must be
  // queued beforehand. It is polled for below, as it may arrive after the acceptance has returned.
  steps = [() => "第十章写好了。"];
  const accepted = await application.page.evaluate(
    ({ sessionId, projectPath }) =>
      window.brimelDesktop.resumeChapterChain({ sessionId, projectPath, action: "accept" }),
    { sessionId, projectPath: folder },
  );
  expect(accepted).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  expect(readFileSync(fileOf(10), "utf8")).toContain(draft);
  await expect.poll(async () => (await readMessages()).at(-1)?.content).toBe("第十章写好了。");

  const [next] = await say("现在写第十一章。", write(11, BRIEF), () => "等你审。");
  expect(next?.metadata).toMatchObject({ type: "chapter_review", stage: "final" });
});

test("a batch goes on after the program was killed, and writes every chapter once", async () => {
  await openConversation("auto");
  await application.page.evaluate(
    ({ sessionId, folder }) => window.brimelDesktop.setAgentSessionParticipationGear(sessionId, folder, "hands_off"),
    { sessionId, folder },
  );
  steps = [
    call("start_batch", { lineTag: "line-1" }),
    write(10, BRIEF),
    () => {
      // Set when the third step is played, not earlier: chapter 10 needs the same writer and must
      // still get its draft.
      roles.silentAt = "draft-writer-agent";
      return write(11, BRIEF)();
    },
  ];
  const lastAsked = () => roles.asked.at(-1);
  const message = { sessionId, content: "把这条线写到下一个锚点。" };
  application.page
    .evaluate((message) => window.brimelDesktop.streamAgentMessage(message), message)
    .catch(() => undefined);
  // The role alone would not do, since chapter 10 asks the writer too. With silentAt set as well,
  // the poll ends during chapter 11.
  await expect.poll(() => [roles.silentAt, lastAsked()]).toEqual(["draft-writer-agent", "draft-writer-agent"]);
  await application.kill();
  roles.silentAt = undefined;
  application = await startBuiltApplication({ home });

  // One result for each tool call in order; the second, from the chapter itself, is skipped.
  const [found, , status, ended] = await say(
    "继续",
    call("batch_status"),
    write(11, BRIEF),
    call("batch_status"),
    call("end_batch", { outcome: "done" }),
    () => "两章都写好了。",
  );
  // The two scenes of chapter 10 count as done after the restart, those of chapter 11 do not, as
  // it was killed during its draft.
  expect(found?.output).toContain("：2/4 场已完成。");
  expect(status?.output).toContain("：4/4 场已完成。");
  expect(ended?.metadata).toMatchObject({ type: "batch_ended", batch: { status: "done" } });
  expect((await readMessages()).at(-1)).toMatchObject({ content: "两章都写好了。", batchKind: "report" });
  // Chapter 11 was begun twice but waits once, and the silent request has not used up its draft.
  const waiting = await application.page.evaluate((path) => window.brimelDesktop.listWaitingChapters(path), folder);
  expect(waiting.map(({ data }) => [data.chapterId, data.candidate.content])).toEqual([
    [chapterIdOf(10), DRAFTS[0]],
    [chapterIdOf(11), DRAFTS[1]],
  ]);

  // The finished batch ended at the anchor, so the next one on the same line begins with chapter
  // 12.
  const [next] = await say("接着写。", call("start_batch", { lineTag: "line-1" }), () => "好。");
  expect(next?.metadata?.batch).toMatchObject({ orderedSceneIds: ["scene-0012-1", "scene-0012-2"] });
});

test("a chapter is written once, however often the program is killed under it, and what is half written stays readable", async () => {
  await openConversation("auto");
  // Starts or resumes chapter 10, kills the program once the given role is the last one asked,
  // restarts it and returns the roles asked in between.
  const killAt = async (role: string, brief?: object) => {
    // Emptied in place, because the roles keep adding to this same array; for that reason the
    // result below is a copy.
    roles.asked.length = 0;
    steps = [write(10, brief)];
    const message = { sessionId, content: "写第十章。" };
    application.ask("streamAgentMessage", message).catch(() => undefined);
    await expect.poll(() => roles.asked.at(-1), { timeout: 20_000 }).toBe(role);
    // The stalled text is looked for after the restart, so it gets four seconds to be kept before
    // the kill.
    if (halfWritten) await delay(4000);
    await application.kill();
    application = await startBuiltApplication({ home });
    return [...roles.asked];
  };
  // Eight characters arrive, 灯灭了。船靠了岸, and then the reply stalls. The window is searched for the
  // first seven of them.
  halfWritten = { text: DRAFTS[0] ?? "", breakOff: { afterCharacters: 8, how: "stalled" } };
  // The half-written reply is chosen ahead of the roles, so the writer's request doesn't show
  // among them and retrieval-agent stays the last one asked.
  expect(await killAt("retrieval-agent", BRIEF)).toContain("brief-reviewer-agent");
  halfWritten = undefined;
  await openProject(application.page, folder);
  await application.page.getByRole("button", { name: "写作", exact: true }).click();
  const writing = application.page.getByRole("main");
  await writing.getByText("灯灭了。船靠了").waitFor();
  await writing.getByText("要接着写这一章，请回对话栏说一声").waitFor();

  roles.silentAt = "route-agent";
  // The plan was reviewed before the first kill, so the resumed chapter must not have it reviewed
  // again.
  expect(await killAt("route-agent")).not.toContain("brief-reviewer-agent");
  roles.silentAt = "event-extractor-cognitive";
  // Picks up at the role that was silent last time, then goes on to the one that is silent now. No
  // writer appears in between, so the draft is kept.
  expect(await killAt("event-extractor-cognitive")).toEqual([
    "route-agent",
    "event-extractor-physical",
    roles.silentAt,
  ]);
  roles.silentAt = undefined;
  roles.asked.length = 0;
  await say("继续", write(10), () => "写好了。");
  expect(roles.asked[0]).toBe("event-extractor-cognitive");
  const waiting = await application.ask("listWaitingChapters", folder);
  // After three kills the chapter waits once and with the first draft; a second round of writing
  // would have brought the other text. No run is left to take up either.
  expect(waiting.map(({ data }) => data.candidate.content)).toEqual([DRAFTS[0]]);
  expect(await application.ask("takeUpLastRun", folder)).toBeNull();
});

test("a chapter under review is reviewed after a restart as before, in the author's words, and keeps its run", async () => {
  await openConversation("suggest");
  await say("写第十章。", write(10, BRIEF), () => "等你审。");
  await application.ask("keepReviewedDraft", folder, { sessionId, text: "船没有靠岸。" });
  // The steps and the roles' replies are untouched by this, so the script goes on where it was.
  const restart = async () => {
    await application.kill();
    application = await startBuiltApplication({ home });
  };
  await restart();
  await openProject(application.page, folder);
  await application.page.getByRole("button", { name: "写作", exact: true }).click();
  const page = application.page.getByRole("main");
  await page.getByText("船没有靠岸。").waitFor();
  await page
    .getByRole("heading", { name: /^第 10 章/ })
    .first()
    .waitFor();
  await page.getByRole("button", { name: "打回重写…" }).click();
  await page.getByRole("textbox", { name: "打回 · 修订意见" }).fill("再慢一点");
  await page.getByRole("button", { name: "提交打回（整章）" }).click();
  await page.getByText(DRAFTS[1] ?? "").waitFor();
  // The rewrite must start from the author's edited text, not from the model's draft. 宋闻 is in
  // neither that text nor the note, so it has to come from what the run still knows of the book.
  const told = server.requests.findLast(({ prompt }) => prompt.includes("再慢一点"))?.prompt;
  expect(told).toContain("船没有靠岸。");
  expect(told).toContain("宋闻");

  await restart();
  await application.page.getByRole("button", { name: "写作", exact: true }).click();
  // Cleared before accepting, so the list shows just what acceptance sets off: story-sync-agent at
  // the end, and no new draft.
  roles.asked.length = 0;
  steps = [() => "第十章写好了。"];
  await application.page.getByRole("button", { name: "接受并继续" }).click();
  await expect.poll(() => readFileSync(fileOf(10), "utf8")).toContain(DRAFTS[1]);
  await expect.poll(() => roles.asked.at(-1)).toBe("story-sync-agent");
  expect(roles.asked).not.toContain("draft-writer-agent");
  expect(await application.ask("listWaitingChapters", folder)).toEqual([]);
});
