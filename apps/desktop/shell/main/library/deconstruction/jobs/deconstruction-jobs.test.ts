/*
 * Runs the job functions against a desk with a real database and a text file on disk, opened
 * afresh for each test. A test brings the desk's job into a state, changes or removes the text,
 * and then checks both the answer and what is stored, since a refusal must often leave the row
 * untouched. Statuses are set directly in the store or through a transition, depending on whether
 * the rules matter to the test. Where requests compete, they are started without awaiting the
 * first.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DeconJobStatus } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, test } from "vitest";
import {
  type DeconstructionDesk,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { factsOf } from "../../../../../../../tests/support/deconstruction-products";
import { STALE_NOTE } from "./fingerprints";
import { applyDeconJobTransition, type DeconJobAction } from "./job-states";
import { hashDeconFactsOutput } from "./output-hashes";
import { decideDeconPassReentry } from "./pass-reentry";

const TIME = "2031-01-01T00:00:00.000Z";
const BUDGET = { totalTokens: 1000, perPass: {} };

/** Its job runs, without a pipeline. The novel has three chapters. */
let desk: DeconstructionDesk;
// A new desk each time, because the tests rename tables, delete files and remove the material.
beforeEach(async () => {
  desk = await openDeconstructionDesk();
});
afterEach(() => desk.close());

const derivedFile = () => join(desk.library.globalRoot, ".derived/小说.md");
/**
 * Other content at the same path, so the fingerprints that the job holds no longer match.
 */
const changeText = () => writeFileSync(derivedFile(), "第一章 风起\n\n雨停了。\n");
/**
 * Writes past the transition rules, so a test can reach any status at once. It also clears the
 * error.
 */
const setStatus = (status: DeconJobStatus) => desk.records.updateDeconJobStatus(desk.jobId, status, null, TIME);
/**
 * The input is spread last and may replace the material or the tier. Without dimensions a coarse
 * job is valid.
 */
const create = (input: object = {}) =>
  desk.jobs.createDeconJob({ materialId: desk.materialId, tier: "coarse", ...input });
/**
 * Throws on a refusal, so a test that merely needs a second job fails here with the reason.
 */
const newJob = async () => {
  const created = await create();
  if (!created.ok) throw new Error(created.message);
  return created;
};
const doneUnits = (jobId: string, pass: string) => desk.records.listDoneDeconUnits(jobId, pass).sort();

// Undefined stands for a refusal, which must name the state and the action. A capped job goes on
// by "retry" and not by "start", and a failed one cannot become stale.
test("a job moves only where its state allows", () => {
  const moves: [DeconJobStatus, DeconJobAction, DeconJobStatus | undefined][] = [
    ["paused", "start", "running"],
    ["capped", "retry", "running"],
    ["capped", "start", undefined],
    ["paused", "finish", undefined],
    ["done", "stale", "stale"],
    ["failed", "stale", undefined],
    ["stale", "retry", "running"],
    ["failed", "cancel", undefined],
    ["cancelled", "confirm-rerun", undefined],
    ["done", "confirm-rerun", "pending"],
  ];
  for (const [from, action, status] of moves) {
    const expected = status ? { ok: true, status } : { ok: false, error: "invalid-transition", from, action };
    expect(applyDeconJobTransition(from, action)).toEqual(expected);
  }
});

// An equal hash is not enough: a failed unit runs again and a capped one is held, though both
// carry the hash of the stored result. A unit without a state runs too.
test("a unit is skipped only while its result is the one stored", () => {
  const hash = hashDeconFactsOutput(factsOf());
  const state = { jobId: desk.jobId, pass: "p1b", unit: "0", outputRef: null, outputHash: hash, updatedAt: TIME };
  const decide = (status: "done" | "capped" | "failed", current: string | null) =>
    decideDeconPassReentry({ ...state, status }, current);
  expect([decide("done", hash), decide("done", null), decide("failed", hash), decide("capped", hash)]).toEqual([
    "skip",
    "rerun",
    "rerun",
    "capped-hold",
  ]);
  expect(decideDeconPassReentry(null, hash)).toBe("rerun");
});

describe("creating", () => {
  // Each step clears one obstacle to show the next. The first request has both a wrong dimension
  // and an unknown material, and the dimension is what it hears about.
  it("says what is in the way, the author's choice first", async () => {
    expect(await create({ materialId: "mat-00000000000f", dimensions: ["mood"] })).toMatchObject({
      error: "invalid-dimensions",
    });
    expect(await create({ materialId: "mat-00000000000f" })).toMatchObject({ error: "material-not-found" });
    // A capped job still counts as in flight, and so blocks its material until it is done.
    setStatus("capped");
    const message = `同材料已有在途拆解会话 ${desk.jobId}（状态 capped）`;
    expect(await create()).toEqual({ ok: false, error: "inflight-exists", inflightJobId: desk.jobId, message });
    setStatus("done");
    rmSync(derivedFile());
    expect(await create()).toMatchObject({ error: "derived-unreadable" });
    // The file is still missing, yet the answer changes, because the status of the material is
    // checked before its text is read.
    desk.library.database.getDb().prepare("UPDATE tessary_material SET status = 'low-confidence'").run();
    expect(await create()).toMatchObject({
      error: "material-not-ready",
      message: expect.stringContaining("状态 low-confidence、章数 3——"),
    });
    // The one job is the desk's own: no refusal has left a row.
    expect(desk.records.listDeconJobs()).toHaveLength(1);
  });

  it("takes over what is known of the text, chapter by chapter", async () => {
    const { records, jobs, jobId } = desk;
    const { materialRef, derivedHash } = desk.job();
    // An empty dictionary is a result too, and is enough for p1a to be inherited.
    records.upsertDeconDictionary({ materialRef, derivedHash, entries: [] });
    for (const index of [0, 2]) desk.storeFacts(index);
    // The first job must be out of the way, or the next creation would be refused as in flight.
    jobs.transitionDeconJob(jobId, "finish");

    const second = await newJob();
    // Two of three chapters are known, so p1b as a whole is not inherited, while units 0 and 2
    // are.
    expect(second.inheritedP1).toEqual({ p1a: true, p1b: false, p1c: false });
    expect(doneUnits(second.job.jobId, "p1b")).toEqual(["0", "2"]);
    const stored = records.getDeconChapterFacts(materialRef, derivedHash, 2);
    const state = records.getDeconPassState(second.job.jobId, "p1b", "2");
    // The inherited state carries the hash of the stored facts; with another hash the chapter
    // would be read and paid for again.
    expect(decideDeconPassReentry(state, stored && hashDeconFactsOutput(stored.facts))).toBe("skip");

    jobs.transitionDeconJob(second.job.jobId, "cancel");
    desk.storeFacts(1);
    expect((await newJob()).inheritedP1.p1b).toBe(true);
  });

  it("leaves no job without its review gates", async () => {
    setStatus("done");
    // With its table renamed, writing a gate fails after the job row has been written in the same
    // transaction. The count below shows that the row was undone.
    desk.library.database.getDb().exec("ALTER TABLE tessary_decon_review RENAME TO review_away");
    const message = expect.stringMatching(/^闸门行初始化失败：.*tessary_decon_review/);
    expect(await create()).toEqual({ ok: false, error: "operation-failed", message });
    expect(desk.records.listDeconJobs()).toHaveLength(1);
    desk.library.database.getDb().exec("ALTER TABLE review_away RENAME TO tessary_decon_review");
    const { job } = await newJob();
    const gates = desk.records.listDeconReviews(job.jobId).map(({ checkpoint, status }) => [checkpoint, status]);
    expect(gates).toEqual([
      ["dictionary", "pending"],
      ["canon", "pending"],
      ["craft", "pending"],
    ]);
  });

  it("makes one job of two requests, and none of a material that is deleted meanwhile", async () => {
    setStatus("done");
    // Both run in the queue of their material, so the second begins when the first has stored its
    // job and finds it in flight. Without the queue both could pass the check while the text is
    // being read.
    const both = await Promise.all([create(), create()]);
    expect(both.map((reply) => (reply.ok ? "ok" : reply.error)).sort()).toEqual(["inflight-exists", "ok"]);
    desk.records.deleteDeconProductsByMaterial(desk.materialId);
    // Not awaited, so that the deletion falls into the creation.
    const creating = create();
    await desk.library.materials.materialIndexer.deleteMaterialRows(desk.materialId);
    expect(await creating).toMatchObject({ error: "material-not-found" });
    expect(desk.records.listDeconJobs()).toEqual([]);
  });
});

describe("starting", () => {
  it("leaves a job alone that is being worked on, and takes up one that only seems to be", async () => {
    const { jobs, pipelines, jobId } = desk;
    // A registered pipeline is what marks the job as being worked on. The start then changes
    // nothing, and even the new budget is not stored.
    const release = pipelines.registerInflightDeconPipeline(jobId, { cancel: () => undefined });
    const before = desk.job();
    expect(await jobs.startDeconJob(jobId, BUDGET)).toEqual({ ok: true, noop: true, job: before });
    expect(desk.job()).toEqual(before);
    // The status is still "running", but with no pipeline behind it the job is taken up again.
    release?.();
    expect(await jobs.startDeconJob(jobId)).toMatchObject({ noop: false, job: { status: "running" } });
  });

  it("gives one pipeline to a job that is started twice at once", async () => {
    const { jobs, pipelines, jobId } = desk;
    setStatus("paused");
    // Behaves like a caller: it registers a pipeline only if the start was not a noop. The second
    // start waits for the first and gets its answer with noop set, so "refused" never comes up.
    const startAndRun = async () => {
      const started = await jobs.startDeconJob(jobId);
      if (!started.ok || started.noop) return "left alone";
      return pipelines.registerInflightDeconPipeline(jobId, { cancel: () => undefined }) ? "runs" : "refused";
    };
    expect(await Promise.all([startAndRun(), startAndRun()])).toEqual(["runs", "left alone"]);
  });

  it("goes on behind a cap with a new budget and without left-over failures", async () => {
    const { jobs, records, jobId } = desk;
    jobs.transitionDeconJob(jobId, "cap", "到顶");
    const state = { jobId, unit: "all", outputRef: null, outputHash: null, updatedAt: TIME } as const;
    // Both states have failed, but just that of p1a is left after the start, so not all passes are
    // cleared alike.
    for (const pass of ["p2", "p1a"]) records.upsertDeconPassState({ ...state, pass, status: "failed" });
    expect(await jobs.startDeconJob(jobId, BUDGET)).toMatchObject({ ok: true, noop: false });
    expect(desk.job()).toMatchObject({ status: "running", error: null, budget: BUDGET });
    expect(records.listDeconPassStates(jobId).map(({ pass }) => pass)).toEqual(["p1a"]);
  });

  it("does nothing to a finished job until its text has changed, and nothing at all to a cancelled one", async () => {
    const { jobs, jobId } = desk;
    setStatus("done");
    expect(await jobs.startDeconJob(jobId)).toMatchObject({ ok: true, noop: true });
    // The start itself finds the change and stores the job as stale. A second start, now from
    // "stale", gets the same refusal.
    changeText();
    const stale = { status: "stale", error: STALE_NOTE };
    expect(await jobs.startDeconJob(jobId)).toMatchObject({ error: "stale-fingerprints", job: stale });
    expect(desk.job()).toMatchObject(stale);
    expect(await jobs.startDeconJob(jobId)).toMatchObject({ error: "stale-fingerprints" });
    setStatus("cancelled");
    const message = "状态 cancelled 不允许 start";
    expect(await jobs.startDeconJob(jobId)).toMatchObject({ error: "invalid-state", message });
    expect(desk.job().status).toBe("cancelled");
    expect(await jobs.startDeconJob("decon-00000000000f")).toMatchObject({ error: "not-found" });
  });

  it("waits for another job over the same text, and then pays for nothing that this one has read", async () => {
    const { jobs, jobId } = desk;
    desk.storeFacts(0);
    jobs.transitionDeconJob(jobId, "fail", "断网");
    const { job: other } = await newJob();
    const message = `同材料已有在途拆解会话 ${other.jobId}（状态 pending）`;
    // The refused start leaves the old error and budget in place, although a new budget was
    // passed.
    expect(await jobs.startDeconJob(jobId, BUDGET)).toMatchObject({ error: "invalid-state", message });
    expect(desk.job()).toMatchObject({ status: "failed", error: "断网", budget: { totalTokens: null } });

    // Facts belong to the text and not to a job. Once the other job is cancelled, this one starts
    // with chapters 0 and 1 as done.
    desk.storeFacts(1);
    jobs.transitionDeconJob(other.jobId, "cancel");
    expect(await jobs.startDeconJob(jobId)).toMatchObject({ ok: true });
    expect(doneUnits(jobId, "p1b")).toEqual(["0", "1"]);
  });
});

test("a corrected text is noted, costs nothing that was found, and may be undone", async () => {
  const { jobs, jobId } = desk;
  const original = readFileSync(derivedFile());
  setStatus("paused");
  changeText();
  // The check reports the change but stores nothing, so the job stays paused; the start below is
  // refused for the same text.
  expect(await jobs.checkDeconJobFreshness(desk.job())).toEqual({ fresh: false, freshReason: "stale" });
  expect(desk.job().status).toBe("paused");
  expect(await jobs.startDeconJob(jobId)).toMatchObject({ error: "stale-fingerprints" });

  writeFileSync(derivedFile(), original);
  expect(await jobs.checkDeconJobFreshness(desk.job())).toEqual({ fresh: true });
  // With the original text back there is nothing to run again, so the rerun is refused and a plain
  // start goes on, without the error.
  expect(await jobs.confirmDeconRerun(jobId)).toMatchObject({ error: "invalid-state", message: /不必重跑/ });
  expect(await jobs.startDeconJob(jobId)).toMatchObject({ noop: false, job: { status: "running", error: null } });
});

describe("a rerun after the text has changed", () => {
  it("begins with what is known of the new text, and stops the pipeline that reads the old one", async () => {
    const { jobs, records, pipelines, jobId } = desk;
    let cancelled = 0;
    pipelines.registerInflightDeconPipeline(jobId, { cancel: () => (cancelled += 1) });
    // The text has not changed yet, so the rerun is refused, and the pipeline must go on: its
    // count is still 0 further down.
    expect(await jobs.confirmDeconRerun(jobId)).toMatchObject({ error: "invalid-state" });
    const state = { jobId, outputRef: null, outputHash: null, updatedAt: TIME, status: "done" } as const;
    records.upsertDeconPassState({ ...state, pass: "p3a", unit: "0" });
    records.upsertDeconPassState({ ...state, pass: "p1b", unit: "0", outputHash: hashDeconFactsOutput(factsOf()) });
    changeText();
    const old = desk.job();

    const current = await jobs.readDeconCurrentFingerprints(desk.materialId);
    const text = { materialRef: old.materialRef, derivedHash: current?.derivedHash ?? "" };
    const newFacts = factsOf({ synopsis: "新" });
    // Stored under the hash of the new text, so the rerun can find these facts while the job still
    // points to the old one.
    records.upsertDeconChapterFacts({ ...text, chapterIndex: 0, facts: newFacts });
    expect(cancelled).toBe(0);
    const confirmed = await jobs.confirmDeconRerun(jobId);
    expect(confirmed).toMatchObject({ ok: true, job: { status: "pending", error: null, cost: old.cost, ...current } });
    expect(cancelled).toBe(1);
    // The p3a state is dropped, and p1b now holds the hash of the new facts in place of the old.
    // The cost so far is kept.
    expect(records.listDeconPassStates(jobId)).toMatchObject([
      { pass: "p1b", unit: "0", outputHash: hashDeconFactsOutput(newFacts) },
    ]);
    expect(await jobs.checkDeconJobFreshness(desk.job())).toEqual({ fresh: true });
  });

  it("needs the material, and no other job over it", async () => {
    const { jobs, jobId } = desk;
    setStatus("stale");
    // Possible because a stale job is not in flight. The new job then blocks the rerun until it is
    // cancelled.
    const { job: other } = await newJob();
    changeText();
    expect(await jobs.confirmDeconRerun(jobId)).toMatchObject({ error: "invalid-state" });
    jobs.transitionDeconJob(other.jobId, "cancel");
    rmSync(derivedFile());
    expect(await jobs.confirmDeconRerun(jobId)).toMatchObject({ error: "material-not-found" });
    expect(desk.job().status).toBe("stale");
  });
});

test("only a failure or a cap is explained", () => {
  const { jobs, jobId } = desk;
  // The note is dropped for a paused job, and is kept further down when the job fails.
  expect(jobs.transitionDeconJob(jobId, "pause", "说明")).toMatchObject({ ok: true, job: { error: null } });
  expect(jobs.transitionDeconJob(jobId, "finish")).toMatchObject({ error: "invalid-transition" });
  setStatus("running");
  jobs.transitionDeconJob(jobId, "fail", "说明");
  expect(desk.job()).toMatchObject({ status: "failed", error: "说明" });
});

test("a job that a crash left running is paused at the next start", () => {
  // The desk's job is running when it is opened. The second call finds it paused already and
  // answers 0.
  expect(desk.jobs.reconcileStaleDeconJobsOnStartup()).toBe(1);
  expect(desk.job()).toMatchObject({ status: "paused", error: null });
  expect(desk.jobs.reconcileStaleDeconJobsOnStartup()).toBe(0);
});
