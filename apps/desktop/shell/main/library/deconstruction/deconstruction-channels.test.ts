/*
 * Tests the deconstruction channels by sending requests through the registered handlers into a
 * `createDeconstruction` that works on a test library, with faked passes and a faked model. The
 * setup before each test fills the shared variables, and tests swap `runners` or `answerModel` to
 * steer a run. A start request replies before its pipeline is through, so tests poll the job's
 * status or wait for the pipeline to end. Holding back the first model call gives them a fixed
 * moment at which to pause, delete or rerun a job.
 */
import type { DeconJobDetail, DeconProgressEvent, DeconSpan } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createAnsweredChannels } from "../../../../../../tests/support/answered-channels";
import { type MaterialLibrary, openMaterialLibrary } from "../../../../../../tests/support/material-library";
import { sampleNovel } from "../../../../../../tests/support/sample-project";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { createProjectRepository } from "../../workspace/project-registry/project-repository";
import { createDeconstruction, type Deconstruction } from "./deconstruction";
import { registerDeconIpc } from "./deconstruction-channels";
import { type EnteredPass, enterPass } from "./pass-frame/open-pass";
import type { PassRunner } from "./pass-frame/pass-deps";
import { resultOf } from "./pass-frame/pass-result";
import { openUnit } from "./pass-frame/run-unit";
import type { PassRunners } from "./pass-runners";
import { buildDeconPhaseSteps } from "./pass-sequence";
import { DECON_GATE_NOTES } from "./review-gates";

const SPAN: DeconSpan = { chapterIndex: 0, charStart: 0, charEnd: 1, paraStart: 0, paraEnd: 1 };

let library: MaterialLibrary;
let decon: Deconstruction;
let ask: (action: string, input?: unknown) => Promise<unknown>;
let materialId: string;
let events: DeconProgressEvent[];
/** The passes that began, in their order. */
let begun: string[];
/**
 * Handed to `createDeconstruction` as this very object, so a test can still replace a runner after
 * the setup.
 */
let runners: PassRunners;
/**
 * Looked up anew at each model call, which lets a test change the answer in the middle of a run.
 */
let answerModel: () => Promise<string>;

/** A pass of one unit, which looks at the job, asks the model when `asks`, and stores that it is done. */
const passOf =
  (pass: string, asks = false): PassRunner =>
  (jobId, deps) =>
    resultOf({}, async () => {
      // Noted before the pass looks at the job, so a pass that is turned away right after still
      // counts as begun.
      begun.push(pass);
      const entered: EnteredPass = enterPass(jobId, deps, { pass, unreadable: "" });
      // May come back undefined. The pass then neither asks the model nor stores anything.
      const unit = await openUnit(entered, "0", () => undefined);
      if (asks) await unit?.call({ slot: "extraction", user: "问", maxTokens: 1, label: pass });
      unit?.store("facts:0", () => `sha256:${"0".repeat(64)}`);
    });

beforeEach(async () => {
  begun = [];
  events = [];
  answerModel = async () => "答";
  const textThreads = textThreadsInPlace();
  library = openMaterialLibrary(textThreads);
  const { write, globalRoot, register, materials, database, log } = library;
  write(globalRoot, "小说.md", sampleNovel({ chapters: 3, charactersPerChapter: 600 }));
  materialId = await register({ scope: "global" }, "小说.md");
  const passes = ["p1a", "p1b", "p1c", "p2", "p3a", "p3b", "p5:book_reading", "p5:chapter_review", "p6"] as const;
  runners = { ...Object.fromEntries(passes.map((pass) => [pass, passOf(pass)])) };
  // The one pass that asks the model. A held call is therefore a call of p1a, and a clean run
  // costs one call.
  runners.p1a = passOf("p1a", true);
  // One runner serves all dimensions, so the name is made per call: dimension "huoke" is noted as
  // `p4:huoke`.
  runners.p4 = (jobId, deps, dimension) => passOf(`p4:${dimension}`)(jobId, deps);
  decon = createDeconstruction({
    database,
    materials,
    craft: library,
    projectRepository: createProjectRepository(database),
    allowedPaths: { assertSafePath: () => undefined },
    textThreads,
    modelGateway: { handleGenerateText: async () => ({ model: "analyst", text: await answerModel() }) },
    modelSettings: { readModelConfig: () => ({ taskModels: { "review-judge": { thinking: "high" } } }) as never },
    channels: { push: (_, event) => void events.push(event as DeconProgressEvent) },
    runners,
    log,
  });
  decon.modelCores.installDeconLlmCoreProduction();
  const answered = createAnsweredChannels();
  registerDeconIpc(answered.channels, { deconstruction: decon });
  // Requests take the channel's way in, so the checks on their input are tested as well.
  ask = (action, input) => answered.ask(`decon:${action}`, input);
});
afterEach(() => library.close());

/**
 * `input` is spread last, so a test can override the tier and even the material. A refused create
 * has no job, and reading its id throws here.
 */
const create = async (input: object = {}): Promise<string> => {
  const reply = (await ask("create", { materialId, tier: "coarse", ...input })) as { job: { jobId: string } };
  return reply.job.jobId;
};
const statusOf = (jobId: string) => decon.records.getDeconJob(jobId)?.status;
/**
 * Polls because the pipeline runs on in the background after the request has been answered.
 */
const whenIts = (jobId: string, status: string) => expect.poll(() => statusOf(jobId)).toBe(status);
/**
 * Overwrites the derived text of the global novel. The job was made from the earlier text, so it
 * then counts as stale.
 */
const correctText = () => library.write(library.globalRoot, ".derived/小说.md", "第一章 改过\n\n正文。");

/** A call that is out until the test lets it come back. */
function holdModel() {
  // Does nothing until the model has been called. Tests have to await `isOut` before they use
  // `comeBack`, or the reply is lost and the call stays open.
  let comeBack = (_: string | Error): void => undefined;
  const isOut = new Promise<void>((out) => {
    answerModel = () => {
      // Whoever awaits `isOut` goes on only after this function has returned, and by then
      // `comeBack` has been set below.
      out();
      // Only the first call is held. Later ones, such as that of a rerun, are answered at once.
      answerModel = async () => "答";
      return new Promise((resolve, reject) => {
        comeBack = (reply) => (reply instanceof Error ? reject(reply) : resolve(reply));
      });
    };
  });
  // Wrapped in a function so that it reads the variable when used. Returning `comeBack` itself
  // would hand out the empty first version.
  return { isOut, comeBack: (reply: string | Error) => comeBack(reply) };
}

test("orders the steps by tier and dimensions", () => {
  const stepsOf = (...job: Parameters<typeof buildDeconPhaseSteps>) =>
    buildDeconPhaseSteps(...job).map((step) => ("gate" in step ? `[${step.gate}]` : step.pass));
  const first = ["p1a", "p1b", "p1c", "[dictionary]", "p2", "[canon]", "p3a", "p3b"];
  // A coarse job has no p4, no chapter review and no p6, but it does keep the craft gate.
  expect(stepsOf([], "coarse")).toEqual([...first, "[craft]", "p5:book_reading"]);
  const last = ["[craft]", "p5:book_reading", "p5:chapter_review", "p6"];
  // The dimensions are given as style, huoke and come out as huoke, style: the order of the
  // request does not decide the order of the steps.
  expect(stepsOf(["style", "huoke"], "fine")).toEqual([...first, "p4:huoke", "p4:style", ...last]);
});

const FINDING = {
  insight: "先抑后扬",
  elaboration: "压到读者着急",
  evidence: [{ paraRange: { start: 0, end: 1 }, quote: "雨" }],
  craftHint: null,
};

// The craft gate waits only if p4 has found something. With an empty list of findings the job runs
// from the canon gate to its end.
test.each([
  { findings: [FINDING], gates: ["dictionary", "canon", "craft"] as const },
  { findings: [], gates: ["dictionary", "canon"] as const },
])("waits at the gates $gates until the author approves them", async ({ findings, gates }) => {
  const jobId = await create({ tier: "fine", dimensions: ["huoke"] });
  const found = { pass: "p4:huoke", unit: "ch:0", payload: { findings, synthesis: "" } };
  // Stored before the start, because the faked p4 pass writes no findings of its own.
  expect(decon.records.upsertDeconProduct({ jobId, ...found, updatedAt: "2031-01-01" })).toBe(true);
  // Two starts at the same time must lead to one pipeline: the first one takes the job and the
  // second is told that there is nothing to do.
  const starts = await Promise.all([ask("start", { jobId }), ask("start", { jobId })]);
  expect(starts).toMatchObject([{ noop: false }, { noop: true }]);
  for (const checkpoint of gates) {
    await whenIts(jobId, "paused");
    expect(events.at(-1)).toMatchObject({ status: "paused", pass: null, note: DECON_GATE_NOTES[checkpoint] });
    const shown = { jobId, waitsFor: checkpoint };
    expect([await ask("list"), await ask("get", { jobId })]).toMatchObject([[shown], { job: shown }]);
    const review = { checkpoint, status: "approved" };
    expect(await ask("approve-review", { jobId, checkpoint })).toMatchObject({ ok: true, review });
    // A gate can be approved once. The second request finds it no longer pending and is refused.
    expect(await ask("approve-review", { jobId, checkpoint })).toMatchObject({ ok: false, error: "invalid-state" });
  }
  await whenIts(jobId, "done");
  // Nothing stands between p4 and p5, which shows that going on after the craft gate does not
  // begin the earlier passes again.
  expect(begun.slice(-5)).toEqual(["p3b", "p4:huoke", "p5:book_reading", "p5:chapter_review", "p6"]);
  expect(events.at(-1)).toMatchObject({ status: "done", elapsedMs: expect.any(Number) });
  // Starting a finished job succeeds but does nothing.
  expect(await ask("start", { jobId })).toMatchObject({ ok: true, noop: true });
});

test("does not wait for an approval that comes while it looks for something to approve", async () => {
  const jobId = await create({ tier: "fine", dimensions: ["huoke"] });
  const product = { pass: "p4:huoke", unit: "ch:0", payload: { findings: [FINDING], synthesis: "" } };
  decon.records.upsertDeconProduct({ jobId, ...product, updatedAt: "2031-01-01" });
  // Kept so that the replacement below can still do the real reading after it has slipped the
  // approval in.
  const { readDeconProducts } = decon.records;
  // Approves the craft gate while the products are being read, so the gate changes between the
  // look at its state and the decision to wait. The job must not pause for an approval it already
  // has.
  decon.records.readDeconProducts = async (...asked) => {
    await ask("approve-review", { jobId, checkpoint: "craft" });
    return readDeconProducts(...asked);
  };
  // No start request is sent in this test. Approving a gate sets the job going by itself.
  await ask("approve-review", { jobId, checkpoint: "dictionary" });
  await ask("approve-review", { jobId, checkpoint: "canon" });
  await whenIts(jobId, "done");
});

// The old call comes back once with an answer and once with an error. Neither may end or disturb
// the rerun that was confirmed meanwhile.
test.each(["答", new Error("offline")])("begins a confirmed rerun when the old call is back: %s", async (reply) => {
  const jobId = await create({ reviewCheckpoints: false });
  const model = holdModel();
  await ask("start", { jobId });
  await model.isOut;
  // The text changes while p1a is waiting for the model, so the job is running and stale at once.
  correctText();
  expect(await ask("get", { jobId })).toMatchObject({ fresh: false, freshReason: "stale", job: { status: "running" } });
  const heard = events.length;
  expect(await ask("confirm-rerun", { jobId })).toMatchObject({ ok: true, job: { status: "running" } });
  expect(await ask("start", { jobId })).toMatchObject({ ok: true, noop: true });
  // The rerun is confirmed, yet no second p1a begins while the old call is still out.
  expect(begun).toEqual(["p1a"]);
  expect(events).toHaveLength(heard);

  model.comeBack(reply);
  await whenIts(jobId, "done");
  // One p1a for the old run and one for the rerun.
  expect(begun.filter((pass) => pass === "p1a")).toHaveLength(2);
  // The failure of the old call must not surface as a failed event. Apart from progress, the
  // author hears only that the job is done.
  expect(events.filter(({ status }) => status !== "running")).toMatchObject([{ status: "done" }]);
  // The cost carries over into the rerun: an old call that was answered counts with the new one,
  // making 2, while a failed one is not counted, leaving 1.
  expect(decon.records.getDeconJob(jobId)?.cost.calls).toBe(reply === "答" ? 2 : 1);
});

// Pausing does not break off a call that is out. If the job is started again before the call
// returns, its answer is used and p1a is not asked twice.
test("goes on in its old pipeline when a paused job is started while its call is out", async () => {
  const jobId = await create({ reviewCheckpoints: false });
  const model = holdModel();
  await ask("start", { jobId });
  await model.isOut;
  expect(await ask("pause", { jobId })).toMatchObject({ ok: true, job: { status: "paused" } });
  expect(events.at(-1)).toEqual({ jobId, status: "paused", pass: null });
  expect(await ask("pause", { jobId })).toMatchObject({ ok: false, error: "invalid-state" });
  // Not a noop, since the paused job does become running again, although the pipeline that carries
  // it is the old one.
  expect(await ask("start", { jobId })).toMatchObject({ ok: true, noop: false });
  model.comeBack("答");
  await whenIts(jobId, "done");
  expect(begun.filter((pass) => pass === "p1a")).toHaveLength(1);
});

// A job can vanish by its own deletion or because its material is forgotten. In both cases the
// late answer must not write rows or send events.
test.each(["delete", "forget"])(
  "brings nothing back of a job that is deleted while its call is out: %s",
  async (way) => {
    const jobId = await create();
    const model = holdModel();
    await ask("start", { jobId });
    await model.isOut;
    const heard = events.length;
    if (way === "delete") expect(await ask("delete", { jobId })).toEqual({ ok: true });
    else await decon.forgetMaterial(materialId);
    model.comeBack("答");
    // The job has no status left to poll, so the test waits for the pipeline itself.
    await decon.pipelines.whenDeconPipelineEnds(jobId);
    expect(await ask("get", { jobId })).toBeNull();
    expect(decon.records.listDeconPassStates(jobId)).toEqual([]);
    // Counted from before the deletion, so neither the deletion nor the late answer may send an
    // event.
    expect(events).toHaveLength(heard);
  },
);

test("makes no further call for a project that was deleted", async () => {
  const { projectId, projectDir, lane } = library.addProject("长夜");
  library.write(`${projectDir}/materials`, "小说.md", sampleNovel({ chapters: 3, charactersPerChapter: 600 }));
  // Uses the material of the project in place of the global one, since the pause below goes by
  // project.
  const jobId = await create({ materialId: await library.register(lane, "小说.md"), reviewCheckpoints: false });
  const model = holdModel();
  await ask("start", { jobId });
  await model.isOut;
  decon.pauseJobsOfProject(projectId);
  model.comeBack("答");
  await decon.pipelines.whenDeconPipelineEnds(jobId);
  // p1b is noted before it looks at the job, which is why it appears here. p1c does not begin any
  // more.
  expect(begun).toEqual(["p1a", "p1b"]);
  expect(statusOf(jobId)).toBe("paused");
});

// The job is started twice: first p1b throws, then it has no runner. A failed job can be started
// again, and its error is replaced by the newer one.
test("fails a job whose pass breaks or cannot run, and says which one", async () => {
  runners.p1b = async () => {
    throw new Error("坏了");
  };
  const jobId = await create();
  for (const message of ["拆解 p1b 相位异常：坏了", "拆解 p1b 相位异常：此步骤尚无执行器（p1b）"]) {
    await ask("start", { jobId });
    await whenIts(jobId, "failed");
    expect(decon.records.getDeconJob(jobId)?.error).toBe(message);
    expect(events.at(-1)).toMatchObject({ status: "failed", error: message });
    // Takes the runner away for the second round of the loop.
    runners.p1b = undefined;
  }
});

// The setup lets the `review-judge` model think at "high", which goes into the estimate.
// `dimensions: null` is accepted and becomes an empty list.
test("estimates a new job with the models that think", async () => {
  const reply = await ask("create", { materialId, tier: "coarse", dimensions: null });
  expect(reply).toMatchObject({
    job: { status: "pending", dimensions: [] },
    inheritedP1: { p1a: false, p1b: false, p1c: false },
    estimate: { byPass: { p1a: 6000, p2: 81_000 } },
  });
  // The first job was never started, but a pending job already blocks a second one for the same
  // material.
  expect(await ask("create", { materialId, tier: "coarse" })).toMatchObject({ ok: false, error: "inflight-exists" });
});

test("shows what a job has found, also of a text that has changed, and once the job is cancelled", async () => {
  const jobId = await create({ tier: "fine", dimensions: ["huoke", "style"] });
  const { records } = decon;
  const { materialRef, derivedHash } = records.getDeconJob(jobId) ?? { materialRef: "", derivedHash: "" };
  // Runs from chapter 39 down to 0, so the ascending order expected below has to come from the
  // reply and not from the stored data.
  const mentions = Array.from({ length: 40 }, (_, index) => ({ chapterIndex: 39 - index, count: 1 }));
  const hero = { canonicalName: "萧炎", type: "person", aliases: [], mentions, audit: {} } as const;
  records.replaceDeconEntities(materialRef, derivedHash, [
    { ...hero, mentions, materialRef, derivedHash, aliases: [] },
  ]);
  const updatedAt = "2031-01-01T00:00:00.000Z";
  const findings = { findings: [], synthesis: "" };
  for (const [pass, unit] of [
    ["p4:huoke", "ch:0"],
    ["p4:huoke", "ch:1"],
  ] as const) {
    expect(records.upsertDeconProduct({ jobId, pass, unit, payload: findings, updatedAt })).toBe(true);
  }
  const report = {
    jobId,
    kind: "chapter_review",
    unit: "ch:3",
    contentMd: "好",
    anchors: [SPAN],
    dimension: null,
  } as const;
  records.upsertDeconReport({ ...report, anchors: [SPAN], updatedAt });

  const detail = (await ask("get", { jobId })) as DeconJobDetail;
  expect(detail).toMatchObject({ fresh: true, dictionary: null, reportCounts: { chapter_review: 1 } });
  expect(detail.chapterLabels).toEqual({ 0: "第 1 章", 1: "第 2 章", 2: "第 3 章" });
  const [entity] = detail.entities;
  expect(entity).toMatchObject({ mentionsTotal: 40, mentionsTruncated: true });
  // Of 40 mentions the reply keeps the first 8 and the last 8 by chapter, 0–7 and 32–39, while
  // `mentionsTotal` still says 40.
  expect(entity?.mentions.map(({ chapterIndex }) => chapterIndex)).toEqual([
    0, 1, 2, 3, 4, 5, 6, 7, 32, 33, 34, 35, 36, 37, 38, 39,
  ]);
  const unitsOf = async (filter: object) =>
    ((await ask("products", { jobId, ...filter })) as { products: { unit: string }[] }).products.map(
      ({ unit }) => unit,
    );
  expect(await unitsOf({ passStem: "p4" })).toEqual(["ch:0", "ch:1"]);
  expect(await unitsOf({ unit: "ch:1" })).toEqual(["ch:1"]);
  // Both filters hold together: `p4:huoke` does not begin with `p3`, so nothing is left.
  expect(await unitsOf({ pass: "p4:huoke", passStem: "p3" })).toEqual([]);
  // Kind and unit together name one report, which comes in full with an empty list. Without a
  // kind, as on the next line, the reply is a list.
  expect(await ask("reports", { jobId, kind: "chapter_review", unit: "ch:3" })).toMatchObject({ list: [], report });
  expect(await ask("reports", { jobId, unit: "ch:3" })).toMatchObject({ list: [{ unit: "ch:3" }], report: null });

  // The order matters: the text is still changed when the job is cancelled, so the second round
  // shows that "cancelled" takes precedence over "stale".
  for (const freshReason of ["stale", "cancelled"]) {
    if (freshReason === "stale") correctText();
    else await ask("cancel", { jobId });
    const remark = { fresh: false, freshReason };
    expect(await ask("get", { jobId })).toMatchObject({
      ...remark,
      entities: [{}],
      reportCounts: { chapter_review: 1 },
    });
    expect(await ask("products", { jobId })).toMatchObject({ ...remark, products: [{}, {}] });
    expect(await ask("reports", { jobId })).toMatchObject({ ...remark, list: [{ unit: "ch:3" }] });
  }
});

// Neither the material "m" nor the job "decon-1" exists. The input has to be refused before
// anything is looked up, or the error would be a different one.
test.each([
  ["create", { tier: "coarse" }, "decon:create 需要 materialId"],
  ["create", { materialId: "m", tier: "fine", dimensions: ["huoke", ""] }, "dimensions 须为非空字符串数组"],
  ["create", { materialId: "m", tier: "fine", reviewCheckpoints: "no" }, "reviewCheckpoints 须为布尔"],
  ["create", { materialId: "m", tier: "fine", budget: { perPass: { p1b: 1000 } } }, "budget 形态坏"],
  ["start", { jobId: "" }, "decon:start 需要 jobId"],
  ["start", { jobId: "decon-1", budget: { totalTokens: 0 } }, "budget 形态坏"],
  ["approve-review", { jobId: "decon-1", checkpoint: "style" }, "checkpoint（dictionary|canon|craft）"],
  ["reports", { kind: "book" }, "decon:reports kind 串坏（book）"],
  ["export-style", { jobId: "decon-1" }, "decon:export-style 需要 {jobId, projectId}"],
])("says what is wrong with a request: %s %o", async (action, input, message) => {
  expect(await ask(action, input)).toMatchObject({ error: "invalid-input", message: expect.stringContaining(message) });
});

test("lists the jobs of a material, or all", async () => {
  const jobId = await create();
  // An empty id is still a string, so it asks for the jobs of a material that does not exist and
  // does not fall back to all jobs.
  expect(await ask("list", { materialId: "" })).toEqual([]);
  expect(await ask("list", { materialId })).toMatchObject([{ jobId }]);
  expect(await ask("list")).toMatchObject([{ jobId }]);
});
