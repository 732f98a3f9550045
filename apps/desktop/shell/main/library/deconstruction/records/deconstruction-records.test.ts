/*
 * Exercises the deconstruction records against a real database in a temporary folder, made anew
 * for each test. Small builders supply valid rows, and a few tests then damage or limit the
 * database through direct SQL to see what the records make of it. Covered are the life of jobs,
 * the refusal of malformed products and reports, writes that must succeed or fail together, the
 * cached reading of facts, and how far each kind of deletion reaches.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type {
  DeconCanonEntry,
  DeconEntity,
  DeconJob,
  DeconJobStatus,
  DeconPassStatus,
  DeconReviewStatus,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, test } from "vitest";
import { factsOf } from "../../../../../../../tests/support/deconstruction-products";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createDatabase, type StoryDatabase } from "../../../ground/database/connection";
import { createDeconRecords, type DeconRecords } from "./deconstruction-records";

const HASH = `sha256:${"a".repeat(64)}`;
/**
 * Shared by all builders, so a test that passes a different time such as 2032 can tell from
 * updatedAt whether a write took effect.
 */
const TIME = "2031-01-01T00:00:00.000Z";
const MATERIAL = "mat-000000000001";
const OTHER_MATERIAL = "mat-000000000002";
/**
 * A reference is a lane followed by the material id; the listing by material takes the bare id.
 */
const REF = `global:${MATERIAL}`;
const JOB = "decon-000000000001";

let home: string;
let database: StoryDatabase;
let records: DeconRecords;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "deconstruction-records-"));
  database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log });
  records = createDeconRecords({ database });
});
afterEach(() => {
  // Closed before the folder goes, because some systems refuse to delete a file that is still
  // open.
  database.closeDb();
  rmSync(home, { recursive: true });
});

/**
 * Returns the job as it was handed in, so that tests can compare it with what is read back.
 */
function addJob(jobId = JOB, changes: Partial<DeconJob> = {}): DeconJob {
  const job: DeconJob = {
    jobId,
    materialRef: REF,
    tier: "coarse",
    dimensions: [],
    status: "pending",
    budget: { totalTokens: null, perPass: {} },
    cost: { totalTokens: 0, calls: 0, byPass: {}, estimated: true },
    materialContentHash: HASH,
    derivedHash: HASH,
    error: null,
    createdAt: TIME,
    updatedAt: TIME,
    ...changes,
  };
  records.upsertDeconJob(job);
  return job;
}

/**
 * The job id comes last and has a default, since most states belong to the main job.
 */
const addState = (pass: string, unit: string, status: DeconPassStatus, jobId = JOB) =>
  records.upsertDeconPassState({ jobId, pass, unit, status, outputRef: null, outputHash: null, updatedAt: TIME });

const entity = (canonicalName: string, materialRef = REF): DeconEntity => ({
  materialRef,
  derivedHash: HASH,
  canonicalName,
  type: "person",
  aliases: [],
  mentions: [{ chapterIndex: 0, count: 1 }],
  audit: {},
});

/**
 * The material is named in the provenance separately from the job, which lets the deletion tests
 * make the two disagree.
 */
const canonEntry = (name: string, jobId = JOB, materialId = MATERIAL): DeconCanonEntry => ({
  jobId,
  domain: "world",
  name,
  payload: { evidence: "exact" },
  anchors: [{ chapterIndex: 0, charStart: 0, charEnd: 4, paraStart: 0, paraEnd: 1 }],
  provenance: { source: "decon", materialId, bookTitle: null },
});

const findings = { findings: [], synthesis: "" };

it("says that a job has failed also when the disk is full", () => {
  const job = addJob(JOB, { status: "running" });
  const db = database.getDb();
  const pages = db.pragma("max_page_count", { simple: true });
  // Limits the database to the pages it already has, so a write that needs more room fails as it
  // would on a full disk.
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  // One million characters at three bytes each in UTF-8, about 3 MB, far more than the free room
  // in existing pages can take.
  const error = "盘".repeat(1_000_000);
  expect(() => records.updateDeconJobStatus(JOB, "failed", error, TIME)).toThrow("full");
  const failed = { ...job, status: "failed", error };
  // The write has thrown, yet both ways of reading report the failure with its full text, so it
  // cannot have come from the stored row.
  expect([records.getDeconJob(JOB), ...records.listDeconJobs()]).toEqual([failed, failed]);

  // With room again, a status that can be written replaces the failure that was not stored, and
  // the job reads as it did at first.
  db.pragma(`max_page_count = ${pages}`);
  records.updateDeconJobStatus(JOB, "running", null, TIME);
  expect(records.getDeconJob(JOB)).toEqual(job);
});

/** One row in every table, for the job and the text that it reads. */
function fillTables(jobId: string, materialId: string): void {
  const materialRef = `global:${materialId}`;
  const text = { materialRef, derivedHash: HASH };
  addJob(jobId, { materialRef });
  // One state that a rerun keeps and one that it drops; the rerun test counts on the difference.
  addState("p1a", "all", "done", jobId);
  addState("p2", "world", "done", jobId);
  records.upsertDeconDictionary({ ...text, entries: [{ name: "张三", type: "person", confidence: 1 }] });
  records.upsertDeconChapterFacts({ ...text, chapterIndex: 0, facts: factsOf() });
  records.replaceDeconEntities(materialRef, HASH, [entity("张三", materialRef)]);
  records.replaceDeconCanonEntries(jobId, "world", [canonEntry("王城", jobId, materialId)]);
  records.upsertDeconProduct({ jobId, pass: "p4:huoke", unit: "ch:0", payload: findings, updatedAt: TIME });
  const report = { contentMd: "# 读法", anchors: [], dimension: null, updatedAt: TIME };
  records.upsertDeconReport({ jobId, kind: "book_reading", unit: "all", ...report });
  // The first gate, for the dictionary, is approved and the second, for the canon, is off, because
  // a rerun treats the two differently.
  const gates: DeconReviewStatus[] = ["approved", "off"];
  for (const [at, checkpoint] of (["dictionary", "canon"] as const).entries())
    records.upsertDeconReview({ jobId, checkpoint, status: gates[at] ?? "off", note: null, updatedAt: TIME });
}

const TABLES = ["job", "pass_state", "dictionary", "facts", "entity", "product", "report", "review"];
/**
 * One count per table in the order of TABLES, with the canon last because its name lacks the
 * common prefix. The expected arrays below depend on this order.
 */
const rowCounts = () => {
  const names = [...TABLES.map((name) => `tessary_decon_${name}`), "tessary_canon_entry"];
  const count = (name: string) => database.getDb().prepare(`SELECT count(*) FROM ${name}`).pluck().get();
  return names.map(count);
};

describe("jobs", () => {
  // The cases are null, an array, broken JSON, a bare number, and an object without perPass.
  test.each(["null", "[1]", "{", "3", '{"totalTokens":0}'])("are not seen when their budget reads %s", (json) => {
    addJob();
    database.getDb().prepare("UPDATE tessary_decon_job SET budget_json = ?").run(json);
    // The two lists are spread, so the single null comes from getDeconJob and both lists must be
    // empty.
    expect([
      records.getDeconJob(JOB),
      ...records.listDeconJobs(),
      ...records.listDeconJobsByMaterial(MATERIAL),
    ]).toEqual([null]);
  });

  it("keep the time of their creation, and get what an older ledger lacks", () => {
    const job = addJob();
    // The second write changes the status, but its createdAt of 2032 is ignored.
    addJob(JOB, { createdAt: "2032", status: "paused" });
    // A stored cost without byPass and estimated is filled up on reading with an empty record and
    // true.
    database.getDb().prepare(`UPDATE tessary_decon_job SET cost_json = '{"totalTokens":1,"calls":1}'`).run();
    const cost = { totalTokens: 1, calls: 1, byPass: {}, estimated: true };
    expect(records.getDeconJob(JOB)).toEqual({ ...job, status: "paused", cost });
  });

  it("of a material are found in every lane, the oldest first", () => {
    // Inserted out of order and with equal creation times, so that only the id can decide between
    // them.
    const ids = ["decon-000000000003", "decon-000000000001", "decon-000000000002"];
    const statuses: DeconJobStatus[] = ["pending", "done", "capped"];
    // The third job, with id 2, reads the same material through a project lane and still has to be
    // found.
    const lanes = [REF, REF, `project:00042:${MATERIAL}`];
    for (const [at, jobId] of ids.entries()) addJob(jobId, { materialRef: lanes[at], status: statuses[at] });
    addJob("decon-000000000004", { materialRef: `global:${OTHER_MATERIAL}`, createdAt: "2030" });
    const idsOf = (jobs: DeconJob[]) => jobs.map(({ jobId }) => Number(jobId.at(-1)));
    // Equal times are ordered by rising id here, while the full list runs the other way, newest
    // first. Job 4 was created in 2030 and therefore comes last there.
    expect(idsOf(records.listDeconJobsByMaterial(MATERIAL))).toEqual([1, 2, 3]);
    expect(idsOf(records.listDeconJobs())).toEqual([3, 2, 1, 4]);
    // A job that is done is not in flight, but one that stopped at its cap is. With a pending and
    // a capped job present, the capped one is returned.
    expect(records.findInflightDeconJobByMaterial(MATERIAL)?.status).toBe("capped");
  });

  it("take a new budget only while they do not run, and a cost at any time", () => {
    const budget = { totalTokens: 5, perPass: {} };
    const cost = { totalTokens: 7, calls: 1, byPass: {}, estimated: false };
    const running = addJob(JOB, { status: "running" });
    records.updateDeconJobBudget(JOB, budget, "2032");
    // Nothing has changed, not even updatedAt, because the job is running.
    expect(records.getDeconJob(JOB)).toEqual(running);
    // True means that a job was found. The unknown id at the end of this test gives false.
    expect(records.updateDeconJobCost(JOB, cost, "2033")).toBe(true);
    records.updateDeconJobStatus(JOB, "capped", "到顶", "2034");
    records.updateDeconJobBudget(JOB, budget, "2035");
    const expected = { budget, cost, status: "capped", error: "到顶", updatedAt: "2035" };
    // Budget and cost are both in place now, and the time is that of the last accepted change,
    // 2035.
    expect(records.getDeconJob(JOB)).toEqual({ ...running, ...expected });
    expect(records.updateDeconJobCost("decon-00000000000f", cost, "2036")).toBe(false);
  });
});

test("failures of a whole pass that works unit by unit can be removed, and no other state", () => {
  // These passes work by chapter, arc or domain, so a failed state for the unit all is a leftover.
  // The passes in the next list do have all as a real unit.
  const leftOver = ["p1b", "p2", "p3a", "p3b", "p4:huoke", "p5:chapter_review"];
  const real = ["p1a", "p1c", "p4:style", "p5:book_reading", "p6"];
  for (const pass of [...leftOver, ...real]) addState(pass, "all", "failed");
  // Three near misses that must survive: a state that is done, a failure of a real unit, and a
  // leftover of another job.
  addState("p4:fubi", "all", "done");
  addState("p2", "world", "failed");
  addState("p2", "all", "failed", "decon-000000000002");
  expect(records.deleteDeconIllegalAllFailedPassStates(JOB)).toBe(leftOver.length);
  const kept = records.listDeconPassStates(JOB).map(({ pass }) => pass);
  // Five real states plus two of the near misses. The p2 that remains is the one for world, since
  // its state for all was removed.
  expect(kept).toEqual([...real, "p2", "p4:fubi"].sort());
  expect(records.listDeconPassStates("decon-000000000002")).toHaveLength(1);
});

test("products are taken only in the form of their pass and unit", () => {
  const store = (pass: string, unit: string, payload: unknown = findings) =>
    records.upsertDeconProduct({ jobId: JOB, pass, unit, payload, updatedAt: TIME });
  expect([store("p4:huoke", "all"), store("p4:huoke", "ch:10"), store("p4:fubi", "arc:2")]).toEqual([true, true, true]);
  // Refusals cover passes that store no such product, a unit without its prefix, findings that are
  // not a list, and a payload left out altogether. The cast lets that last call compile.
  const refused = [
    store("p3a", "ch:1"),
    store("p3b", "all"),
    store("p4:style", "ch:1"),
    store("p2", "all"),
    store("p4:huoke", "12"),
    store("p4:huoke", "ch:10", { findings: "none" }),
    records.upsertDeconProduct({ jobId: JOB, pass: "p4:huoke", unit: "all", updatedAt: TIME } as never),
  ];
  // A refused product is reported by false and does not throw.
  expect(refused).toEqual(refused.map(() => false));
  expect(records.listDeconProducts(JOB, { unit: "ch:10" })).toEqual([
    records.getDeconProduct(JOB, "p4:huoke", "ch:10"),
  ]);
  // Only the three accepted products are stored; the refused payload for ch:10 has not replaced
  // the good one.
  expect(records.listDeconProducts(JOB)).toHaveLength(3);
});

test("a report needs a text, and is listed even when its anchors are damaged", () => {
  const report = { jobId: JOB, unit: "all", contentMd: "# 读法", anchors: [], dimension: null, updatedAt: TIME };
  expect(records.upsertDeconReport({ ...report, kind: "book_reading" })).toBe(true);
  // An empty text is refused, so only one report exists when the anchors are damaged below.
  expect(records.upsertDeconReport({ ...report, kind: "style_report", contentMd: "" })).toBe(false);
  database.getDb().prepare("UPDATE tessary_decon_report SET anchors_json = '{'").run();
  // Reading the full report needs its anchors and gives null, while the list of metas does without
  // them and still shows it.
  expect(records.getDeconReport(JOB, "book_reading", "all")).toBeNull();
  const meta = { kind: "book_reading", unit: "all", dimension: null, updatedAt: TIME };
  expect([records.listDeconReportMetas(JOB), records.listDeconReportMetas(JOB, "style_report")]).toEqual([[meta], []]);
});

test("a result and its state are stored together or not at all", () => {
  const state = { jobId: JOB, pass: "p1c", unit: "all", outputRef: null, outputHash: null, updatedAt: TIME } as const;
  records.replaceDeconEntities(REF, HASH, [entity("李四")]);
  // The same name twice for one text breaks the unique key partway through the insert.
  const twice = [entity("张三"), entity("张三")];
  const store = () => records.replaceDeconEntitiesWithPassState(REF, HASH, twice, { ...state, status: "done" });
  expect(store).toThrow(/UNIQUE/);
  // The old entity is back although a replacement removes it first, which shows that the whole
  // transaction was undone.
  expect(records.listDeconEntities(REF, HASH)).toEqual([entity("李四")]);
  expect(records.getDeconPassState(JOB, "p1c", "all")).toBeNull();
});

test("the facts of a run are read again only after a change", async () => {
  const store = (chapterIndex: number) =>
    records.upsertDeconChapterFacts({ materialRef: REF, derivedHash: HASH, chapterIndex, facts: factsOf() });
  // Stored as 10 and then 2, numbers whose order as texts would differ from their order as
  // chapters.
  for (const index of [10, 2]) store(index);
  const read = records.createDeconFactsReader();
  const first = await read(REF, HASH);
  expect(first).toEqual(records.listDeconChapterFacts(REF, HASH));
  // The check is for the same array, not an equal one, so the second call must not have read the
  // rows again.
  expect(await read(REF, HASH)).toBe(first);
  store(3);
  // Storing chapter 3 makes the kept array outdated. The new one is in numeric order: 2, 3, 10.
  expect((await read(REF, HASH)).map(({ chapterIndex }) => chapterIndex)).toEqual([2, 3, 10]);
});

describe("deletion", () => {
  // Two jobs on two materials, so each deletion can also be seen to spare the neighbour.
  beforeEach(() => {
    fillTables(JOB, MATERIAL);
    fillTables("decon-000000000002", OTHER_MATERIAL);
  });
  //                 job, states, dictionary, facts, entities, products, reports, reviews, canon
  const BOTH = [2, 4, 2, 2, 2, 2, 2, 4, 2];

  it("of a job leaves what belongs to the text", () => {
    expect(rowCounts()).toEqual(BOTH);
    records.deleteDeconJobCascade(JOB);
    // Dictionary, facts and entities stay at two because they are keyed by the text and its hash,
    // which other jobs may share. Everything keyed by the job falls by half.
    expect(rowCounts()).toEqual([1, 2, 2, 2, 2, 1, 1, 2, 1]);
  });

  it("of a material leaves nothing of it", () => {
    // Rows that only the job, or only the provenance, ties to the material.
    records.replaceDeconCanonEntries(JOB, "world", [canonEntry("王城", JOB, OTHER_MATERIAL.replace("2", "3"))]);
    // Its job id has no row in the job table, so only the provenance leads to it.
    records.replaceDeconCanonEntries("decon-00000000000f", "world", [canonEntry("旧王城", "decon-00000000000f")]);
    records.deleteDeconProductsByMaterial(MATERIAL);
    // Three canon entries stood before the deletion and one is left. Every table is down to the
    // rows of the other material.
    expect(rowCounts()).toEqual(BOTH.map((count) => count / 2));
    expect(records.listDeconJobsByMaterial(OTHER_MATERIAL)).toHaveLength(1);
  });

  it("of the results before a rerun keeps the first readings and asks for each approval again", () => {
    records.resetDeconRerunState(JOB, "2032");
    // States drop from four to three, as p2 goes and p1a stays. Products, reports and canon
    // entries of the job are gone, while the reviews keep their rows.
    expect(rowCounts()).toEqual([2, 3, 2, 2, 2, 1, 1, 4, 1]);
    expect(records.getDeconPassState(JOB, "p1a", "all")?.status).toBe("done");
    // An approval goes back to pending with the new time; a gate that is off stays off and keeps
    // its old time.
    const gates = records.listDeconReviews(JOB).map(({ status, updatedAt }) => [status, updatedAt]);
    expect(gates).toEqual([
      ["pending", "2032"],
      ["off", TIME],
    ]);
  });

  it("that fails leaves jobs that say so", () => {
    addJob("decon-000000000003", { status: "stale" });
    addJob("decon-000000000004", { status: "done" });
    // Two of three jobs are changed, the pending one and the finished one. A stale job is left as
    // it is and gets no error text.
    expect(records.failDeconJobsByMaterialForCleanup(MATERIAL, "请逐个删除", "2032")).toBe(2);
    const jobs = records.listDeconJobsByMaterial(MATERIAL).map(({ status, error }) => [status, error]);
    expect(jobs).toEqual([
      ["failed", "请逐个删除"],
      ["stale", null],
      ["failed", "请逐个删除"],
    ]);
  });
});
