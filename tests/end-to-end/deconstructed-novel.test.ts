/*
 * Drives the deconstruction of a novel through the application's own calls, without clicking
 * through pages, and checks what is stored and what is asked of the model. Each test gets a new
 * home, model server and application; the helpers import a text, create a job and poll it until it
 * reaches a status. The server's request log is the main evidence: the tests count and compare
 * prompts to show which work was repeated, inherited or redone. The variable holding the
 * application is replaced after a restart, so the helpers and the clean-up follow the new process.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DeconCreateInput, DeconJobDetail, DeconJobStatus } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ModelServer, type ReceivedRequest, type ScriptedReply, startModelServer } from "../support/model-server";
import { novelAnalyst } from "../support/novel-analyst";
import { sampleNames } from "../support/novel-analyst/known-names";
import { sampleNovel } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

const PATIENCE = { timeout: 60_000 };
const NOVEL = sampleNovel({ chapters: 6, charactersPerChapter: 700 });
const analyst = novelAnalyst();

let home: string;
let server: ModelServer;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  server = await startModelServer({ dimensions: 1024 });
  server.answer(analyst);
  storeModelKey(home, server, "writer-large", "embedder");
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Writes the text into the home and imports it from there. The result is checked down to the
 * material's id, so a refused import stops the test with the whole reply as its message.
 */
async function importNovel(text: string): Promise<string> {
  const file = join(home, "渡口.txt");
  writeFileSync(file, text);
  const imported = await application.ask("importMaterials", { scope: "global", absolutePaths: [file] });
  const materialId = imported.ok ? imported.imported[0]?.materialId : undefined;
  if (!materialId) throw new Error(JSON.stringify(imported));
  return materialId;
}

async function createJob(input: DeconCreateInput) {
  const created = await application.ask("deconCreate", input);
  if (!created.ok) throw new Error(created.message);
  return created;
}

async function detailOf(jobId: string): Promise<DeconJobDetail> {
  const detail = await application.ask("deconGet", { jobId });
  if (!detail) throw new Error("The job is gone");
  return detail;
}

/**
 * Polls the job's error if it has one, and its status otherwise. A failed job therefore shows its
 * own error text in the timeout message instead of a bare status.
 */
async function reaches(jobId: string, status: DeconJobStatus): Promise<void> {
  const stand = async () => {
    const { job } = await detailOf(jobId);
    return job.error ?? job.status;
  };
  await expect.poll(stand, PATIENCE).toBe(status);
}

const start = async (jobId: string) =>
  expect(await application.ask("deconStart", { jobId })).toMatchObject({ ok: true });
const withoutSpace = (text: string) => text.replace(/\s/g, "");
/**
 * Reads the log anew on each call, so the same expression can be polled while requests come in.
 * Embedding requests are left out of the count.
 */
const questions = () => server.requests.filter(({ endpoint }) => endpoint === "chat");
const labelsChapter = ({ prompt }: ReceivedRequest) => prompt.includes("expositionSpans");

test("the author checks a novel on its way through the passes, and pays for no finished chapter twice", async () => {
  const materialId = await importNovel(NOVEL);
  const { job } = await createJob({ materialId, tier: "fine", dimensions: ["huoke"] });
  const { jobId } = job;
  await start(jobId);
  // This job is created without switching the checkpoints off, so it pauses for the dictionary,
  // the canon and the craft findings in turn, and goes on after each approval.
  await reaches(jobId, "paused");
  expect((await detailOf(jobId)).entities.length).toBeGreaterThan(0);
  expect(await application.ask("deconApproveReview", { jobId, checkpoint: "dictionary" })).toMatchObject({ ok: true });
  await reaches(jobId, "paused");

  // The fourth chapter is out with the model when the process ends.
  server.answer((request): ScriptedReply | undefined =>
    questions().filter(labelsChapter).length < 4 ? analyst(request) : { connection: "silent" },
  );
  expect(await application.ask("deconApproveReview", { jobId, checkpoint: "canon" })).toMatchObject({ ok: true });
  // A request is in the log before its reply is chosen. The first three labelling requests are
  // therefore answered, and the fourth makes the count 4 and is left hanging. Waiting for that
  // count puts the kill in the middle of the fourth chapter.
  await expect.poll(() => questions().filter(labelsChapter).length, PATIENCE).toBe(4);
  await application.kill();
  server.answer(analyst);
  application = await startBuiltApplication({ home });
  // After the restart the interrupted job has to stand as paused without an error; it goes on when
  // it is started again.
  expect((await detailOf(jobId)).job).toMatchObject({ status: "paused", error: null });
  await start(jobId);
  await reaches(jobId, "paused");
  const asked = questions().map(({ prompt }) => prompt);
  // Keeps each prompt that already occurred earlier in the list: of a, b, c, d, d it leaves the
  // second d. The one repetition allowed is the labelling request that never got its answer.
  const repeated = asked.filter((prompt, at) => asked.indexOf(prompt) < at);
  expect(repeated).toEqual([questions().filter(labelsChapter)[3]?.prompt]);

  expect(await application.ask("deconApproveReview", { jobId, checkpoint: "craft" })).toMatchObject({ ok: true });
  await reaches(jobId, "done");
  const { report } = await application.ask("deconReports", { jobId, kind: "book_reading", unit: "all" });
  expect(report?.contentMd).toContain("#");

  // A second job on the same material takes over the three parts of the first pass. It must then
  // get to its pause without a single new chat request, which the count taken before the start
  // proves.
  const second = await createJob({ materialId, tier: "coarse" });
  expect(second.inheritedP1).toEqual({ p1a: true, p1b: true, p1c: true });
  const count = questions().length;
  await start(second.job.jobId);
  await reaches(second.job.jobId, "paused");
  expect(questions().length).toBe(count);
});

test("a novel leaves craft cards and a style card, and nothing of a text that was corrected meanwhile", async () => {
  // The project folder and its style card exist before the project is registered, so the later
  // export meets a card with the author's own text in it.
  const folder = join(home, "Documents", "Tessary", "长夜");
  const card = join(folder, "settings", "style.md");
  mkdirSync(join(folder, "settings"), { recursive: true });
  writeFileSync(card, "# 我的风格\n\n## ⑤ 对话\n\n让人把话说半句。\n\n## 我的笔记\n\n少用形容词。\n");
  const registration = { name: "长夜", type: "novel", localFingerprint: folder } as const;
  const { projectId } = await application.ask("ensureProjectRegistration", registration);

  // Blank lines between paragraphs are removed here, so paragraphs are parted by single line
  // breaks, as in many text files.
  const materialId = await importNovel(NOVEL.replace(/\n+/g, "\n"));
  const dimensions = ["fubi", "style"];
  // With the checkpoints off the job runs to its end without approvals, and the test can wait for
  // "done" directly.
  const { jobId } = (await createJob({ materialId, tier: "fine", dimensions, reviewCheckpoints: false })).job;
  await start(jobId);
  await reaches(jobId, "done");

  const derived = (await application.ask("getMaterial", { materialId }))?.derivedAbsPath ?? "";
  const text = readFileSync(derived, "utf8");
  const cards = await application.ask("craftCardList", {});
  expect(cards.length).toBeGreaterThan(0);
  for (const { cardId, status } of cards) {
    expect(status).toBe("pending_review");
    const found = await application.ask("craftCardGet", { cardId });
    // A card's quotes must occur in the imported text. Whitespace is stripped on both sides, so a
    // line break inside a quote does not count as a difference.
    for (const { quote } of found?.teachings ?? []) expect(withoutSpace(text)).toContain(withoutSpace(quote));
  }
  expect(await application.ask("deconExportStyle", { jobId, projectId })).toMatchObject({ ok: true });
  expect(readFileSync(card, "utf8")).toContain("少用形容词。");
  const versions = join(folder, ".brimel/history/settings/style.md");
  // The sentence replaced in the card must survive in its history. Without a history folder the
  // value is false, and the expectation fails instead of readdirSync throwing.
  expect(
    existsSync(versions) && readdirSync(versions).map((name) => readFileSync(join(versions, name), "utf8")),
  ).toContainEqual(expect.stringContaining("让人把话说半句。"));

  // The hero gets another name while the second job waits for the model.
  const [hero = ""] = sampleNames().keys();
  const second = (await createJob({ materialId, tier: "coarse", dimensions: ["style"], reviewCheckpoints: false })).job;
  // Emptying the array in place keeps the server's own log in use, and questions() counts from
  // zero for the second job.
  server.requests.length = 0;
  server.answer((request) => {
    const text = analyst(request);
    return typeof text === "string" && questions().length === 1 ? { text, firstByteAfterMs: 1500 } : text;
  });
  await start(second.jobId);
  // The first reply is held back for 1.5 seconds. Once its request is counted, the text is changed
  // under a job that is still waiting for an answer about the old one.
  await expect.poll(() => questions().length, PATIENCE).toBe(1);
  writeFileSync(derived, text.replaceAll(hero, "顾长明先生"));
  expect((await detailOf(second.jobId)).freshReason).toBe("stale");
  expect(await application.ask("deconConfirmRerun", { jobId: second.jobId })).toMatchObject({ ok: true });
  // Confirming the rerun has not sent a question of its own at this point; the delayed one is
  // still the only one.
  expect(questions().length).toBe(1);
  await reaches(second.jobId, "done");
  const { list } = await application.ask("deconReports", { jobId: second.jobId });
  // Job, products and reports are joined into one string, so a leftover of the old name is found
  // wherever it was stored.
  const stored = JSON.stringify([
    await detailOf(second.jobId),
    await application.ask("deconProducts", { jobId: second.jobId }),
    await Promise.all(
      list.map(({ kind, unit }) => application.ask("deconReports", { jobId: second.jobId, kind, unit })),
    ),
  ]);
  expect(stored).toContain("顾长明先生");
  expect(stored).not.toContain(hero);
  // The question asked before the change may name the hero as he was. A later one that did so
  // would have been built from the outdated text.
  expect(questions().filter(({ prompt }) => prompt.includes(hero))).toEqual([questions()[0]]);
});
