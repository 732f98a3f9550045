/*
 * Plays whole chapter runs through an application in memory, a local model server with scripted
 * roles and a temporary project folder, and checks where a text waits and when it reaches the
 * chapter's file. Tests act through ask, by channel name, and then look at the folder itself or at
 * the list of waiting texts. The shared variables are set anew before each test, and the helpers
 * read them on each call, so a test may change roles or folder halfway. write starts a run and
 * returns the decisions bound to its session.
 */
import {
  existsSync,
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
import { keepWaitingChapter, logger, setPromptsBaseDir } from "@tessary/desktop-agent";
import { type ProjectDocument, type ResumeChapterChainInput, recordOf } from "@tessary/shared-contracts";
import { dump, load } from "js-yaml";
import { afterEach, beforeEach, expect, it } from "vitest";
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
let episodes: string[];
let application: ApplicationInMemory;
let server: ModelServer;
let roles: ChapterRoles;

beforeEach(async () => {
  logger.level = "silent";
  setPromptsBaseDir(join(import.meta.dirname, "../../../../resources/prompts"));
  // The system's temporary directory can itself be a symbolic link, as on macOS. Resolving it
  // first keeps folder equal to paths that have been resolved elsewhere.
  home = realpathSync(mkdtempSync(join(tmpdir(), "waiting-text-")));
  server = await startModelServer();
  roles = await playChapterRoles(server);
  // The reviewer and the router have nine equal replies, enough for a test with several runs. The
  // writer has two different drafts, so a text shows which of them it came from.
  roles.replies["brief-reviewer-agent"] = Array(9).fill(PLAN_PASSES);
  roles.replies["route-agent"] = Array(9).fill(ACCEPTED);
  roles.replies["draft-writer-agent"] = [draft("船靠了岸。"), draft("船又靠了岸。")];
  application = await startApplicationInMemory(home);
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // The server has to be running by now, since its address goes into the key. The spread turns the
  // readonly tuple made by as const into an ordinary array.
  await ask("config:save-model", { keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  folder = join(home, "Documents", "Tessary", "长夜");
  const { episode_outlines = [] } = makeSampleProject({ folder, chapters: 5 });
  // The ids keep the order of the outlines and count from zero, so write(4) is about the fifth
  // episode.
  episodes = episode_outlines?.map(({ id }) => id) ?? [];
  await ask("project:ensure-registration", { name: "长夜", type: "novel", localFingerprint: folder });
});
afterEach(async () => {
  // The application quits before the server it talks to and the folder it works in are taken away.
  application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

/**
 * A wrapper rather than a reference to the method, because application is assigned only in
 * beforeEach and is a different one for each test.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);
const draft = (text: string) => JSON.stringify({ title: "靠岸", text });

/** Five planned chapters, and none written. */
function leaveOnlyThePlan() {
  rmSync(join(folder, "chapters"), { recursive: true });
  // The entries under novel have to go together with the files, or the project would still list
  // chapters that have no text.
  const { novel: _written, ...planned } = stored();
  writeFileSync(join(folder, "project.yaml"), dump(planned));
}
const stored = () => load(readFileSync(join(folder, "project.yaml"), "utf8")) as ProjectDocument;
const chapterText = (id: string) => readFileSync(join(folder, "chapters", `${id}.md`), "utf8");
/**
 * The id is looked up in project.yaml each time, because after leaveOnlyThePlan an episode has no
 * chapter until a run lands one.
 */
const chapterOf = (episode: number) => stored().novel?.episode_chapters?.[episodes[episode] ?? ""] ?? "";

async function write(episode: number) {
  const { chainId } = await ask("tessary:run-chapter-chain", {
    projectPath: folder,
    episodeId: episodes[episode] ?? "",
    autonomy: "suggest",
    chapterBrief: { goal: "船靠岸之前把信对上" },
  });
  // The session id is read from the last stream event that the page has heard. This is right only
  // because the run has been awaited and no other one sends events in the meantime.
  const last = application.platform.page.heard.findLast(({ channel }) => channel === "agent:stream-event");
  const sessionId = String(recordOf(last?.payload)?.sessionId);
  // No chain id is sent unless the test adds one, so a decision normally goes by the session
  // alone.
  const decide = (decision: Omit<ResumeChapterChainInput, "projectPath" | "sessionId">) =>
    ask("tessary:resume-chapter-chain", { projectPath: folder, sessionId, ...decision });
  const correct = (text: string) => ask("tessary:keep-reviewed-draft", folder, { sessionId, text });
  return { sessionId, chainId, decide, correct };
}
const waiting = async () => (await ask("tessary:waiting-chapters", folder)).map(({ data }) => data.candidate.content);

it("puts a chapter where its episode stands, in whatever order they are written", async () => {
  leaveOnlyThePlan();
  const third = await write(2);
  expect(await waiting()).toEqual(["船靠了岸。"]);
  await third.correct("船没有靠岸。");
  expect(await third.decide({ action: "accept" })).toMatchObject({ status: "completed", chapterPersisted: true });
  expect(await waiting()).toEqual([]);
  // The file has the corrected words under the title of the draft. The order is matched only as a
  // number, since its size does not matter here.
  expect(chapterText(chapterOf(2))).toMatch(/^---\norder: \d+\n---\n\n# 靠岸\n\n船没有靠岸。$/);

  // The first episode is written after the third and still has to sort before it, so the order
  // must follow the plan and not the time of writing.
  const first = await write(0);
  await first.decide({ action: "accept" });
  const { novel } = stored();
  const inOrder = novel?.chapters.toSorted((a, b) => a.sort_order - b.sort_order).map(({ id }) => id);
  expect(inOrder).toEqual([chapterOf(0), chapterOf(2)]);
  expect(readdirSync(join(folder, "chapters"))).toHaveLength(2);
});

it("has a text that nobody is asked about in its file before the ledgers read it", async () => {
  leaveOnlyThePlan();
  // The first reading role gets no answer, which holds the run just where the ledgers begin to
  // read.
  roles.silentAt = READING_ROLES[0];
  const request = { projectPath: folder, episodeId: episodes[3] ?? "", chapterBrief: { goal: "靠岸" } };
  // Not awaited yet: the run cannot end while the role is silent, and the file has to be looked at
  // in that moment.
  const running = ask("tessary:run-chapter-chain", request);
  await expect.poll(() => roles.asked).toContain(READING_ROLES[0]);
  expect(chapterText(chapterOf(3))).toContain("船靠了岸。");
  expect(await waiting()).toEqual([]);
  // Deleting the project ends the run that is being held. Awaiting it afterwards keeps it from
  // reaching into the next test.
  await ask("project:delete", folder);
  await running;
});

it("has the author decide again from the same place when a redo fails, with their words in it", async () => {
  const run = await write(4);
  await run.correct("船没有靠岸。");
  roles.asked.length = 0;
  roles.downFrom = "draft-writer-agent";
  expect(await run.decide({ action: "redo", feedback: "再慢一点" })).toMatchObject({ status: "error" });
  roles.downFrom = undefined;
  // A decision that names another chain must find nothing to act on, and the waiting text must
  // survive both attempts, as the check after the loop shows.
  for (const action of ["accept", "abort"] as const) {
    expect(await run.decide({ action, chainId: "of-an-earlier-run" })).toMatchObject({
      errors: [expect.stringContaining("no paused chain")],
    });
  }
  expect(await waiting()).toEqual(["船没有靠岸。"]);
  // The failed redo has left the run paused, so it still holds the project: a run for another
  // episode is refused with the session that is in the way.
  const other = await ask("tessary:run-chapter-chain", {
    projectPath: folder,
    episodeId: episodes[0] ?? "",
    chapterBrief: { goal: "靠岸" },
  });
  expect(other).toMatchObject({ errors: [`chain_run_active|heldBy=${run.sessionId}`] });

  // The settings now have another key than the one the run began with, and the paused run must be
  // able to go on all the same.
  await ask("config:save-model", await freshKey());
  const redone = await run.decide({ action: "redo", chainId: run.chainId, feedback: "再慢一点" });
  // The prompt is found by the author's feedback, and must also contain their corrected words
  // rather than just the draft they replaced.
  const told = server.requests.findLast(({ prompt }) => prompt.includes("再慢一点"))?.prompt;
  expect(told).toContain("船没有靠岸。");
  // The failed redo used up none of the scripted drafts, so the second one is what arrives now.
  expect(redone).toMatchObject({ status: "paused", pausedStage: "final", draftContent: "船又靠了岸。" });
  // The new draft takes the place of the author's correction, which is therefore kept in a file of
  // its own, named relative to the project.
  expect(readFileSync(join(folder, redone.correctedDraft ?? ""), "utf8")).toBe("船没有靠岸。");
  expect(await waiting()).toEqual(["船又靠了岸。"]);
});

it("stops what the author has decided, and keeps their text where it was by then", async () => {
  const run = await write(4);
  await run.correct("船没有靠岸。");
  // Leaves one role unanswered, waits until it has been asked and only then stops, so that the
  // stop always meets work in progress.
  const stopAt = async (role: string, decision: Parameters<typeof run.decide>[0]) => {
    // The list still has the roles of the earlier run. Without emptying it, the poll below could
    // succeed before this decision has reached the role.
    roles.asked.length = 0;
    roles.silentAt = role;
    const decided = run.decide(decision);
    await expect.poll(() => roles.asked).toContain(role);
    const stop = () => run.decide({ action: "stop" });
    expect(await stop()).toEqual({ status: "aborted", errors: [] });
    await decided;
    // The second press of a double click comes when nothing is at work any more.
    expect(await stop()).toEqual({ status: "aborted", errors: [] });
    return decided;
  };
  // A redo stopped at the writer has produced nothing yet, so the author's correction goes on
  // waiting.
  expect(await stopAt("draft-writer-agent", { action: "redo", feedback: "再慢一点" })).toMatchObject({
    status: "aborted",
  });
  expect(await waiting()).toEqual(["船没有靠岸。"]);

  // The extractor works after the accepted text has landed. A stop at this point ends the reading
  // but takes nothing back: the chapter stays written and no text waits.
  const accepted = await stopAt("event-extractor-cognitive", { action: "accept" });
  expect(accepted).toMatchObject({ status: "aborted", chapterPersisted: true });
  expect(await waiting()).toEqual([]);
  expect(chapterText(chapterOf(4))).toContain("船没有靠岸。");
  // With the role answering again, a run for another episode shows that the stopped one has let go
  // of the project.
  roles.silentAt = undefined;
  expect((await write(3)).chainId).toBeDefined();
});

/**
 * The model is the same and only the key differs. The object is built on call because the server's
 * address is not known before beforeEach.
 */
async function freshKey() {
  const model = { id: "writer-large", alias: "writer", capability: "text" as const, enabled: true };
  const key = { id: "key_002", name: "备用", protocol: "openai-compatible" as const, apiKey: "sk-2", models: [model] };
  return { keys: [{ ...key, baseUrl: server.address }] };
}

it("leaves the old chapter alone until an escalated text has had its final review", async () => {
  const former = chapterText(chapterOf(4));
  // A single escalation replaces the nine accepting replies, so this run first pauses on the
  // author's ruling and not at the final review.
  roles.replies["route-agent"] = [JSON.stringify({ decision: "escalate_user", reason: "设定要作者定" })];
  const run = await write(4);
  expect(await waiting()).toEqual(["船靠了岸。"]);
  // Accepting an escalation only moves the run on to its final pause. The chapter's file must not
  // change until that review is accepted too.
  expect(await run.decide({ action: "accept" })).toMatchObject({ status: "paused", pausedStage: "final" });
  expect(chapterText(chapterOf(4))).toBe(former);
  await run.correct("船没有靠岸。");
  // An abort drops the waiting text but hands back the path of the correction, so the author's
  // words can still be read.
  const { correctedDraft = "" } = await run.decide({ action: "abort" });
  expect(readFileSync(join(folder, correctedDraft), "utf8")).toBe("船没有靠岸。");
  expect(chapterText(chapterOf(4))).toBe(former);
  expect(await waiting()).toEqual([]);
});

it("replaces nothing in a chapter that the author has accepted on another computer, and gone on with there", async () => {
  const run = await write(4);
  // Without these two folders the project looks as it would after the text was settled elsewhere,
  // while this application still remembers the run.
  for (const kept of ["chapter-candidates", "chapter-runs"]) rmSync(join(folder, ".brimel", kept), { recursive: true });
  const file = join(folder, "chapters", `${chapterOf(4)}.md`);
  writeFileSync(file, "船靠了岸。她没有下船。");
  expect(await run.decide({ action: "accept" })).toMatchObject({
    errors: [expect.stringContaining("no paused chain")],
  });
  expect(readFileSync(file, "utf8")).toBe("船靠了岸。她没有下船。");
  // A run whose records are gone must not go on holding the project either.
  expect((await write(3)).chainId).toBeDefined();
});

it("leaves to the history what was written into the chapter since, whether or not the draft was corrected", async () => {
  const file = join(folder, "chapters", `${chapterOf(4)}.md`);
  const history = join(folder, ".brimel", "history", "chapters", `${chapterOf(4)}.md`);
  // The first round accepts the draft as it came and the second one a correction, since both ways
  // have to save what they overwrite.
  for (const correction of [undefined, "船没有靠岸。"]) {
    const run = await write(4);
    const written = `她自己写了下去，${correction ?? "天亮了。"}`;
    // This is written while the run is paused, so accepting meets a file that has changed since
    // the run began.
    writeFileSync(file, written);
    if (correction) await run.correct(correction);
    expect(await run.decide({ action: "accept" })).toMatchObject({ chapterPersisted: true });
    expect(chapterText(chapterOf(4))).toContain(correction ?? "船靠了岸。");
    // The test looks for the content in all files of the history, so it does not depend on how
    // they are named.
    expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toContain(written);
  }
});

it("has the words that the author has corrected on another computer, whichever card they accept it from", async () => {
  // Edits the waiting text's JSON on disk, as a synced change would. It takes the first file it
  // finds, so just one text may be waiting. A string replace changes only the first match, which
  // puts the flag into the outermost object.
  const correctElsewhere = (former: string, text: string) => {
    const waits = join(folder, ".brimel", "chapter-candidates");
    const [file = ""] = readdirSync(waits).map((name) => join(waits, name));
    const kept = readFileSync(file, "utf8").replace(former, text).replace("{", '{"isCorrected": true,');
    writeFileSync(file, kept);
  };
  const reviewed = await write(4);
  correctElsewhere("船靠了岸。", "她还站在船头。");
  // This correction displaces the words that came from the other computer, so those must turn up
  // among the archived drafts.
  await reviewed.correct("船没有靠岸。");
  const archive = join(folder, ".brimel", "chapter-archive");
  const drafts = readdirSync(archive, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".md"));
  expect(drafts.map((name) => readFileSync(join(archive, name), "utf8"))).toContain("她还站在船头。");
  // The session last heard another wording. Accepting must take the words from the file, not the
  // ones it remembers.
  correctElsewhere("船没有靠岸。", "她没有下船。");
  await reviewed.decide({ action: "accept" });
  expect(chapterText(chapterOf(4))).toContain("她没有下船。");

  await write(3);
  // The card's data is fetched before the file is changed, so the card still has the old draft
  // when it is applied. The chapter must get the newer words from the file all the same.
  const [{ sessionId: runId = "", data = {} } = {}] = await ask("tessary:waiting-chapters", folder);
  correctElsewhere("船又靠了岸。", "她下了船。");
  const card = {
    field: "chapter_candidate",
    action: "set",
    data,
    fieldVersion: 1,
    generatedBy: "write_chapter",
  } as const;
  await ask("field:apply-agent-patch", folder, { runId, createdAt: new Date().toISOString(), patches: [card] });
  expect(chapterText(chapterOf(3))).toContain("她下了船。");
});

it("waits on when the author accepts it while the project's disk is away", async () => {
  const run = await write(4);
  // Renaming the whole folder makes every path in it vanish at once, as when a disk is unplugged.
  renameSync(folder, `${folder}-away`);
  expect(await run.decide({ action: "accept" })).toMatchObject({ status: "error" });
  renameSync(`${folder}-away`, folder);
  // The same decision works on the second try, so the failed one has not used up the pause.
  expect(await run.decide({ action: "accept" })).toMatchObject({ status: "completed", chapterPersisted: true });
});

it("is reviewed as before when its project's folder has another name by then", async () => {
  const run = await write(4);
  const former = folder;
  // Reassigning folder is enough to send the later requests to the new place, because decide and
  // correct read it when they are called. The session id stays the same.
  folder = join(home, "Documents", "Tessary", "短夜");
  renameSync(former, folder);
  await ask("project:ensure-registration", { name: "短夜", type: "novel", localFingerprint: folder });
  // The pause is found under the new path, so it has to travel with the folder and cannot depend
  // on the former name.
  expect(await ask("tessary:broken-off-run", folder)).toMatchObject({ pause: { pausedStage: "final" } });
  await run.correct("船没有靠岸。");
  expect(await run.decide({ action: "accept" })).toMatchObject({ status: "completed", chapterPersisted: true });
  expect(chapterText(chapterOf(4))).toContain("船没有靠岸。");
});

it("takes a refused text out of the ledgers that have read it, so that the written one can be read again", async () => {
  const chapterId = chapterOf(4);
  const isStale = async () =>
    (await ask("tessary:chapter-derivation-status", { projectPath: folder, chapterId })).chapters[0]?.stale;
  await (await write(4)).decide({ action: "accept" });
  expect(await isStale()).toBe(false);
  const data = { chapterId, episodeId: episodes[4], candidate: { content: "船沉了。" } };
  // Puts a text in waiting by hand, marked as already read by the ledgers, without playing a run
  // that would get there.
  keepWaitingChapter(folder, { sessionId: "s", createdAt: new Date().toISOString(), isReadBack: true, data });
  await ask("tessary:reject-waiting-chapters", folder, [data]);
  // The written chapter has not changed, yet it counts as stale, because the ledgers had last read
  // the text that is now refused.
  expect(await isStale()).toBe(true);
  expect(await ask("tessary:re-extract-chapter", { projectPath: folder, chapterId })).toMatchObject({ ok: true });
  expect(await isStale()).toBe(false);
});

it("keeps the text of a deleted conversation, and frees the project once it is refused", async () => {
  const run = await write(4);
  await run.correct("船没有靠岸。");
  await ask("agent:delete-session", run.sessionId, folder);
  // The text belongs to the project and not to the conversation, so it outlives the session that
  // produced it.
  expect(await waiting()).toEqual(["船没有靠岸。"]);
  const [text] = await ask("tessary:waiting-chapters", folder);
  const [kept = ""] = text ? await ask("tessary:reject-waiting-chapters", folder, [text.data]) : [];
  expect(existsSync(join(folder, kept))).toBe(true);
  expect(await waiting()).toEqual([]);
  // Another session id shows that a new run has started, which a project still held by the old one
  // would have refused.
  expect((await write(4)).sessionId).not.toBe(run.sessionId);
});
