/*
 * Drives the whole application in memory through the channels that a page uses, with real project
 * files in a temporary home and a local model server that plays scripted roles. Each test queues
 * the replies of the roles it cares about, sends requests, and compares the answer with the files
 * on disk and with what the models were asked. The shared variables are filled anew before each
 * test, in an order that matters: the roles need the server, the key needs its address, and a
 * project needs the running application.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getDefaultRunStateStore, logger, setPromptsBaseDir } from "@tessary/desktop-agent";
import type { ProjectDocument, ResumeChapterChainInput, RunChapterChainRequest } from "@tessary/shared-contracts";
import { dump } from "js-yaml";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import {
  ACCEPTED,
  type ChapterRoles,
  PLAN_PASSES,
  playChapterRoles,
  READING_ROLES,
} from "../../../../../../tests/support/chapter-roles";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";
import { makeSampleProject } from "../../../../../../tests/support/sample-project";

let home: string;
let folder: string;
let project: ProjectDocument;
let application: ApplicationInMemory;
let server: ModelServer;
let roles: ChapterRoles;
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);

beforeEach(async () => {
  logger.level = "silent";
  setPromptsBaseDir(join(import.meta.dirname, "../../../../resources/prompts"));
  // The temporary directory can be a symbolic link on some systems; resolving it keeps the paths
  // here equal to resolved ones.
  home = realpathSync(mkdtempSync(join(tmpdir(), "chapter-runs-")));
  server = await startModelServer();
  roles = await playChapterRoles(server);
  roles.replies["brief-reviewer-agent"] = Array(4).fill(PLAN_PASSES);
  roles.replies["route-agent"] = [ACCEPTED];
  application = await startApplicationInMemory(home);
  await useKey("key_001");
  ({ folder, project } = await addProject("长夜"));
});
afterEach(async () => {
  // The application quits before its server and its home are taken away from it.
  application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

/**
 * The id is a parameter so that a test can switch to another key on the same server.
 */
async function useKey(id: string) {
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id, name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // `as const` makes the list of models readonly, and the spread turns it into an ordinary array
  // for the request.
  await ask("config:save-model", { keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
}

/**
 * The folder lies under `Documents/Tessary`, where the application accepts projects; the bare home
 * is rejected as a path. The registration uses the folder itself as the fingerprint.
 */
async function addProject(name: string) {
  const folder = join(home, "Documents", "Tessary", name);
  const project = makeSampleProject({ folder, chapters: 4 });
  await ask("project:ensure-registration", { name, type: "novel", localFingerprint: folder });
  return { folder, project };
}

/**
 * A function, because `project` is replaced before each test. It names the last of the outlines,
 * as `chapterFile` names the file of the last chapter.
 */
const episodeId = () => project.episode_outlines?.at(-1)?.id ?? "";
/**
 * The relative path comes from the shared `project` even for another folder, which works because
 * sample projects are laid out alike.
 */
const chapterFile = (inFolder = folder) =>
  join(inFolder, project.novel?.chapters.at(-1)?.sections[0]?.content_file ?? "");
const textOf = (file: string) => readFileSync(file, "utf8");

/**
 * Fields in `more` win over the defaults. With none given, an accepted text lands without a
 * question; with `autonomy` set to `suggest` the run pauses for the author.
 */
const run = (more: Partial<RunChapterChainRequest> = {}) =>
  ask("tessary:run-chapter-chain", {
    projectPath: folder,
    episodeId: episodeId(),
    chapterBrief: { goal: "船靠岸之前把信对上" },
    ...more,
  });
const waitingTexts = async () =>
  (await ask("tessary:waiting-chapters", folder)).map(({ data }) => data.candidate.content);
const resume = (decision: Omit<ResumeChapterChainInput, "projectPath"> & { projectPath?: string }) =>
  ask("tessary:resume-chapter-chain", { projectPath: folder, ...decision });

/** The session of the run that the page heard of last. */
const sessionId = () => {
  // Later runs push events too, so a test that needs this id afterwards must keep it before it
  // starts another run.
  const last = application.platform.page.heard.findLast(({ channel }) => channel === "agent:stream-event");
  return (last?.payload as { sessionId: string } | undefined)?.sessionId ?? "";
};
const NOTHING = { status: "error", errors: ["no paused chain to resume (chainSnapshot absent)"] };

it("writes into the manuscript alone, and refuses what cannot be written with the reason", async () => {
  expect(await run({ episodeId: "" })).toMatchObject({ errors: [expect.stringMatching(/^episodeId: /)] });
  expect(await run({ projectPath: home })).toMatchObject({
    errors: [expect.stringMatching(/^projectPath rejected: /)],
  });
  expect(await run({ chapterBrief: {} })).toEqual({
    status: "error",
    errors: [expect.stringMatching(/^Brief 未就绪，无法开始写章（needs_world_context）：缺少 brief LLM 段/)],
  });
  const empty = join(home, "Documents", "Tessary", "空");
  // This path passes the path check but holds no project. The failed loading must not create the
  // folder either.
  expect(await run({ projectPath: empty })).toMatchObject({ errors: [expect.stringContaining("could not be loaded")] });
  expect(existsSync(empty)).toBe(false);

  const former = textOf(chapterFile());
  mkdirSync(join(folder, "settings"), { recursive: true });
  // The style rules are a file of the project, and their text must turn up in at least one request
  // to a model.
  writeFileSync(join(folder, "settings", "style.md"), "## 禁则\n写完就走，不解释。");
  expect(await run()).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  const written = server.requests.filter(({ body }) => JSON.stringify(body).includes("写完就走，不解释。"));
  expect(written).not.toHaveLength(0);
  // The front matter counts from zero, so the fourth chapter keeps `order: 3`.
  expect(textOf(chapterFile())).toMatch(/^---\norder: 3\n---\n# 第四章 靠岸\n\n灯灭了。/);
  expect(textOf(chapterFile())).not.toBe(former);
  // It holds the whole scene graph, and an author writes many chapters.
  expect(getDefaultRunStateStore().getChainSnapshot(sessionId())).toBeUndefined();

  const draftText = "船没有靠岸。";
  roles.replies["draft-writer-agent"] = [JSON.stringify({ title: "靠岸", text: draftText })];
  roles.asked.length = 0;
  roles.downFrom = "multi-review-agent";
  // The draft is written before the review fails, so the answer carries it although the run ends
  // in an error. The archive below must hold the same text.
  expect(await run()).toMatchObject({ status: "error", draftText });
  expect(getDefaultRunStateStore().getChainSnapshot(sessionId())).toBeUndefined();
  const archive = join(folder, ".brimel", "chapter-archive");
  const drafts = readdirSync(archive, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(drafts.map(({ parentPath, name }) => textOf(join(parentPath, name)))).toContain(draftText);
});

it("acts on a paused run of this project only, and on each decision once", async () => {
  const other = await addProject("雨夜");
  const elsewhere = textOf(chapterFile(other.folder));
  await run({ autonomy: "suggest" });
  const paused = { sessionId: sessionId() };
  // The session id is right but the project is not, and the answer is the same as if nothing were
  // paused.
  for (const action of ["accept", "continue", "redo"] as const) {
    expect(await resume({ ...paused, action, projectPath: other.folder })).toEqual(NOTHING);
  }
  expect(textOf(chapterFile(other.folder))).toBe(elsewhere);

  // A paused run still blocks a new one, and the refusal names the session that has to be settled
  // first.
  expect(await run()).toEqual({ status: "error", errors: [`chain_run_active|heldBy=${paused.sessionId}`] });
  // Both requests are sent before either is answered. The first lands the chapter and the second
  // finds nothing left to accept.
  const twice = await Promise.all([resume({ ...paused, action: "accept" }), resume({ ...paused, action: "accept" })]);
  expect(twice).toMatchObject([{ status: "completed", chapterPersisted: true }, { status: "error" }]);

  // A decision that took effect a second time would overwrite this text, so the file shows whether
  // one did.
  writeFileSync(chapterFile(), "后来又改过。");
  expect(await resume({ ...paused, action: "accept" })).toEqual(NOTHING);
  expect(await resume({ ...paused, action: "continue" })).toEqual(NOTHING);
  expect(textOf(chapterFile())).toBe("后来又改过。");
  expect(await resume({ ...paused, action: "abort" })).toMatchObject({
    errors: [expect.stringContaining("no paused")],
  });
});

it("goes on waiting with the author's text when the disk refuses it, and asks no model meanwhile", async () => {
  await run({ autonomy: "suggest" });
  const paused = { sessionId: sessionId() };
  await ask("tessary:keep-reviewed-draft", folder, { ...paused, text: "作者自己写的。" });
  // Nothing can be written in its place.
  renameSync(chapterFile(), join(folder, "kept.md"));
  // A directory at the chapter's path makes the landing fail, while the rest of the project stays
  // writable.
  mkdirSync(chapterFile());
  const asked = roles.asked.length;
  expect(await resume({ ...paused, action: "accept" })).toEqual({
    status: "error",
    errors: [expect.stringContaining("Not a regular file")],
  });
  // The failed landing asked no role anything, and the text below still waits as the author wrote
  // it.
  expect(roles.asked).toHaveLength(asked);
  expect(await waitingTexts()).toEqual(["作者自己写的。"]);

  rmSync(chapterFile(), { recursive: true });
  // The review can name a chapter that was renamed since.
  const again = await resume({ ...paused, action: "accept", chapterId: "旧名" });
  expect(again).toMatchObject({ status: "completed", chapterPersisted: true });
  // Exactly the author's words, without a heading or front matter added.
  expect(textOf(chapterFile())).toBe("作者自己写的。");
  expect(await waitingTexts()).toEqual([]);
});

const REWRITTEN = JSON.stringify({ title: "靠岸", text: "重写过的。" });
const escalated = JSON.stringify({ decision: "escalate_user", reason: "设定要作者定" });
/**
 * Takes the role's own example and changes only the recommendation. It is a function because
 * `roles` does not exist until a test is set up.
 */
const adjudicated = (recommendation: string) =>
  JSON.stringify({ ...JSON.parse(roles.exampleOf("adjudicator-agent")), recommendation });

it("lets an adjudicator decide where the author lets the session go on alone", async () => {
  // The replies are used up over three runs. The first escalates and the adjudicator accepts; the
  // second escalates, is told to revise and then passes; the third escalates and gets a ruling
  // that is not JSON, so it pauses for the author.
  roles.replies["route-agent"] = [escalated, escalated, ACCEPTED, escalated];
  roles.replies["adjudicator-agent"] = [adjudicated("accept"), adjudicated("revise"), "说不好。"];
  expect(await run()).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });

  const analysis = JSON.parse(adjudicated("revise")).analysis;
  roles.replies["draft-writer-agent"] = Array(6).fill(REWRITTEN);
  expect(await run()).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  // The adjudicator's analysis has to reach a later prompt, so that the revision knows what to
  // change.
  expect(server.requests.filter(({ prompt }) => prompt.includes(analysis))).not.toHaveLength(0);
  expect(textOf(chapterFile())).toContain("重写过的。");

  const former = textOf(chapterFile());
  const left = await run();
  expect(left).toMatchObject({
    status: "paused",
    errors: [expect.stringMatching(/^灰区裁决：chapter_accept 候选未落盘/)],
  });
  expect(textOf(chapterFile())).toBe(former);

  // The author has decided, and nobody judges or changes the text again.
  const asked = roles.asked.length;
  const taken = await resume({ sessionId: sessionId(), action: "accept" });
  expect(taken).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  // The set drops repeated calls: after the author's decision only the roles that read the landed
  // chapter back are asked.
  expect(new Set(roles.asked.slice(asked))).toEqual(new Set(READING_ROLES));
});

it("leaves a redone text to the author of a conversation, whose leader then reports the accepted one", async () => {
  await run({ autonomy: "suggest" });
  const { id: leader } = await ask("agent:create-session", { agentName: "writer", projectPath: folder });
  const runs = getDefaultRunStateStore();
  // Taken before the abort, so that the copy does not depend on what the abort leaves behind.
  const record = runs.getChainSnapshot(sessionId());
  await resume({ sessionId: sessionId(), action: "abort" });
  // As the leader's own tool would have left it.
  if (record) runs.setChainSnapshot(leader, record);

  // In this mode the redone text must pause again instead of landing by itself.
  await ask("agent:set-session-mode", leader, folder, "suggest");
  roles.replies["route-agent"] = [ACCEPTED];
  roles.replies["draft-writer-agent"] = [REWRITTEN];
  const redone = await resume({ sessionId: leader, action: "redo", feedback: "再慢一点" });
  expect(redone).toMatchObject({ status: "paused", pausedStage: "final", errors: [] });
  expect(redone.chapterPersisted).toBeUndefined();

  const accepted = await resume({ sessionId: leader, action: "accept" });
  expect(accepted).toMatchObject({ status: "completed", chapterPersisted: true });
  const lastWords = async () => (await ask("agent:get-session", leader, folder))?.messages.at(-1)?.content;
  // The leader's report can come after the answer to the acceptance, so the session is polled for
  // it.
  await vi.waitFor(async () => expect(await lastWords()).toBe("好的"));
});

it("makes the file of a chapter that the episode does not have yet", async () => {
  // Only the chapter goes; its episode outline stays, which is what the run is asked to write.
  const chapters = project.novel?.chapters.slice(0, -1) ?? [];
  writeFileSync(join(folder, "project.yaml"), dump({ ...project, novel: { chapters } }));
  // `project` in memory still lists the chapter, so this still finds the old file.
  rmSync(chapterFile());
  const written = await run();
  expect(written).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  // The new id joins the episode's number, padded to two digits, with the title that the writer
  // gave.
  expect(written.chapter_accept?.chapterId).toBe("第04章-靠岸");
  const text = textOf(join(folder, "chapters", "第04章-靠岸.md"));
  expect(text).toMatch(/^---\norder: 3\n---\n\n# 靠岸\n\n灯灭了。/);
});

it("ends with its project, and leaves no folder behind", async () => {
  // The server takes requests and never answers, which keeps the run at work until the project is
  // deleted.
  server.answer(() => ({ connection: "silent" }));
  const running = run();
  // Waits until a model has been asked, so that the deletion meets a run in progress.
  await vi.waitFor(() => expect(server.requests).not.toHaveLength(0));
  expect(await ask("project:delete", folder)).toEqual({ ok: true });
  expect(await running).toMatchObject({ status: "aborted" });
  expect(existsSync(folder)).toBe(false);
});

it("says why an instruction could not be compiled", async () => {
  const { id: session } = await ask("agent:create-session", { agentName: "writer", projectPath: folder });
  const compile = (more: object = {}) =>
    ask("tessary:compile-revision-intent", {
      projectPath: folder,
      sessionId: session,
      selectedPassage: "灯灭了。",
      userInstruction: "慢一点",
      selectionFrom: 90,
      selectionTo: 99,
      draftText: "灯灭了。",
      ...more,
    });
  const failure = (error: unknown) => ({ intent: null, error });
  expect(await compile({ selectedPassage: "" })).toEqual(failure(expect.stringMatching(/^selectedPassage: /)));
  roles.replies["revision-optimizer-agent"] = ["说不清。"];
  // The reply cannot be parsed, and the message gives its length of 4 characters in place of its
  // text.
  expect(await compile()).toEqual(failure(expect.stringContaining("结构（原文 4 字已截断")));
  const unknown = "x".repeat(400);
  expect(await compile({ sessionId: unknown })).toEqual(
    failure(`意图编译失败：优化器派发失败（session "${unknown.slice(0, 291)}…），请重试或手改`),
  );
  const compiled = await compile({ anchorContextChars: 2 });
  // The draft has 4 characters, so the offsets 90 and 99 are both brought back to 4. The prefix is
  // the 2 characters before that point, and nothing is left for the suffix.
  const anchor = { quote: "灯灭了。", prefix: "了。", suffix: "", rangeHint: { from: 4, to: 4 } };
  expect(compiled.intent?.scope).toEqual({ anchor });
});

it("marks a rewritten chapter that no model could read back, until it is read again", async () => {
  const chapterId = project.novel?.chapters.at(-1)?.id ?? "";
  const isStale = async () =>
    (await ask("tessary:chapter-derivation-status", { projectPath: folder, chapterId })).chapters[0]?.stale;
  const readAgain = () => ask("tessary:re-extract-chapter", { projectPath: folder, chapterId });
  await run();
  expect(await isStale()).toBe(false);

  roles.replies["draft-writer-agent"] = [JSON.stringify({ title: "靠岸", text: "船没有靠岸。" })];
  roles.replies["route-agent"] = [ACCEPTED];
  roles.asked.length = 0;
  // The models fail from the first reading role on, so the chapter is written and landed but
  // cannot be read back.
  roles.downFrom = READING_ROLES[0];
  expect(await run()).toMatchObject({ status: "completed", chapterPersisted: true });
  expect(await isStale()).toBe(true);

  roles.downFrom = undefined;
  await useKey("key_002");
  expect(await readAgain()).toMatchObject({ ok: true });
  expect(await isStale()).toBe(false);

  writeFileSync(chapterFile(), "船沉了。");
  await ask("project:write-file", chapterFile(), "船沉在江心。");
  // The save can be answered before the mark is made, so the status is polled.
  await expect.poll(isStale).toBe(true);
  expect(await readAgain()).toMatchObject({ ok: true });
  expect(await isStale()).toBe(false);
});

it("has a chapter read anew without leaving a conversation behind", async () => {
  const reExtract = (projectPath: string) => ask("tessary:re-extract-chapter", { projectPath, chapterId: "没有的章" });
  expect(await reExtract(folder)).toMatchObject({ ok: false, reason: expect.stringContaining("未注册") });
  // Sessions of every role are listed, so a helper session left over from the refused reading
  // would show up here.
  expect(await ask("agent:list-sessions", folder, { includeAllRoles: true })).toEqual({ sessions: [] });

  const gone = join(home, "Documents", "Tessary", "空");
  const refusal = { ok: false, chapterId: "没有的章", reason: expect.stringMatching(/^projectPath rejected: /) };
  expect(await reExtract(gone)).toEqual(refusal);
  expect(existsSync(gone)).toBe(false);
});
