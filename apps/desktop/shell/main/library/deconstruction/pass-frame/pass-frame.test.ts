/*
 * Runs a small pass over a real desk of records, jobs and a library to pin down the rules that the
 * pass frame keeps: where a run stops, what it charges, what it stores and what it asks again. The
 * helper pass walks the chapters in order, and for each opens a unit, asks one question and stores
 * a fixed product. The scripted `desk.answer` stands for the model, and it also pauses, cancels or
 * deletes the job in the middle of a call. `desk` is shared by the helpers and the tests, so
 * `open` has to run before anything reads it. Later tests call `askTwice` inside a unit directly,
 * once through `askInBatches`.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { composeDerivedText } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { labelsOf } from "../../../../../../../tests/support/deconstruction-products";
import { askInBatches } from "./ask-in-batches";
import { askTwice } from "./ask-twice";
import type { DeconQuestion } from "./budgeted-call";
import { openPass, type PassForm } from "./open-pass";
import type { PassDeps } from "./pass-deps";
import { resultOf } from "./pass-result";
import { type DeconUnit, openProductUnit, openUnit } from "./run-unit";

let desk: DeconstructionDesk;
const open = async (options?: DeskOptions) => {
  // Replaces the shared desk, and `afterEach` closes only the last one. A test that opens several
  // must close the earlier ones itself.
  desk = await openDeconstructionDesk(options);
};
afterEach(() => desk.close());

/**
 * `cutOff` decides how a twice truncated reply ends: the job fails, and the addition is appended
 * to the note of the call.
 */
const FORM: PassForm = {
  pass: "p3a",
  announcesUnits: true,
  unreadable: "无法锚定打标基面",
  blank: "不可打标",
  cutOff: { status: "failed", addition: "——已挂起" },
};
const question = { slot: "extraction", user: "读这一章", maxTokens: 100, label: "p3a 打标" } as const;

/** Takes the first reply as it is. */
async function ask(unit: DeconUnit, asked: DeconQuestion): Promise<string> {
  const result = await unit.call(asked);
  // `endOn` turns the kind of failure into the end of the run, so that one budget note leads to
  // "capped" and an error to "failed".
  if (!result.ok) throw unit.endOn(result);
  return result.text;
}

/** Asks one question a chapter, and stores the same product for each. */
const runPass = (deps: PassDeps = desk.deps, form: PassForm = FORM) => {
  // Counted in place while the pass runs, so a run that is stopped by a throw still reports what
  // it had done by then.
  const stats = { labeled: 0, skipped: 0 };
  return resultOf(stats, async () => {
    const pass = await openPass(desk.jobId, deps, form);
    for (const { index } of pass.book.material.chapters) {
      const unit = await openProductUnit(pass, String(index));
      // Undefined for a unit whose product is already stored. This is what lets a later run pass
      // over paid work without a question.
      if (!unit) {
        stats.skipped += 1;
        continue;
      }
      unit.begin();
      await ask(unit, { ...question, user: `读${pass.book.shortLabel(index)}` });
      if (!unit.storeProduct(labelsOf())) throw unit.fail("落库被拒收");
      stats.labeled += 1;
    }
  });
};

const stateOf = (unit: string) => desk.records.getDeconPassState(desk.jobId, "p3a", unit)?.status;

test("goes on where it was stopped, and pays for nothing twice", async () => {
  await open();
  desk.answer = (_, count) => {
    // `count` starts at 0, so the pause falls into the second call. That reply is still charged
    // and stored, and the run stops only before chapter 2: two labeled, none skipped.
    if (count === 1) desk.jobs.transitionDeconJob(desk.jobId, "pause");
    return "好";
  };
  expect(await runPass()).toEqual({ status: "paused", stats: { labeled: 2, skipped: 0 } });
  expect((await runPass()).status).toBe("paused");
  await desk.restart();
  expect(await runPass(desk.newDeps())).toEqual({ status: "done", stats: { labeled: 1, skipped: 2 } });
  // Two calls before the pause and one after the restart. The run on the paused job ends at the
  // gate and asks nothing.
  expect(desk.questions).toHaveLength(3);
  // Once when it is opened, and once for its call.
  expect(desk.events.map(({ unit }) => unit)).toEqual(["0", "0", "1", "1", "0", "1", "2", "2"]);
  expect(desk.job().cost).toMatchObject({ calls: 3, byPass: { p3a: { calls: 3 } } });
});

test("gives a reply that was cut off more room once, and charges what the provider says", async () => {
  await open();
  // Without `totalTokens` the two parts are added: 1234 a call, and 2468 for the call and its
  // retry.
  const usage = { promptTokens: 1000, completionTokens: 234 };
  desk.answer = () => ({ text: "", finishReason: "length", usage });
  const note = "p3a 打标输出因 token 上限截断（finishReason=length，已升帽重试一次仍截断）——已挂起";
  expect(await runPass()).toMatchObject({ status: "failed", message: note });
  expect(desk.questions.map(({ maxTokens }) => maxTokens)).toEqual([100, 200]);
  expect(desk.events.at(-1)?.note).toMatch("升帽重试 1/1（输出上限 100 → 200）");
  expect(desk.job()).toMatchObject({ status: "failed", error: note, cost: { totalTokens: 2468, calls: 2 } });
  expect(stateOf("0")).toBe("failed");
});

test("makes no call beyond the budget, which the author may raise", async () => {
  await open({ budget: { totalTokens: 110 } });
  // A reported total of 0 counts as no report, so each call is charged by estimate, here 5 tokens.
  // The third call would need 10 + 104 = 114 of the 110 allowed; the second still fitted with 5 +
  // 104 = 109.
  desk.answer = () => ({ text: "好", usage: { totalTokens: 0 } });
  const note = "p3a 打标预算超限（本次预估 104 tokens，已累计 10）——已诚实挂起（不烧 token），调整预算后续跑";
  expect(await runPass()).toEqual({ status: "capped", message: note, stats: { labeled: 2, skipped: 0 } });
  expect(desk.job().error).toBe(note);
  expect(stateOf("2")).toBe("capped");
  await desk.jobs.startDeconJob(desk.jobId, { totalTokens: null, perPass: {} });
  expect((await runPass()).status).toBe("done");
});

test("stores and says nothing once another pipeline is to begin, however the call ends", async () => {
  for (const reply of ["好", new Error("offline")]) {
    await open();
    desk.answer = () => {
      desk.isCancelled = true;
      return reply;
    };
    await expect(runPass()).rejects.toThrow("取消");
    expect(desk.job().status).toBe("running");
    // A reply is charged before the cancellation is looked at, because it has been paid for. A
    // call that throws has no reply to charge.
    expect(desk.job().cost.calls).toBe(reply === "好" ? 1 : 0);
    expect(stateOf("0")).toBe("running");
    // The loop opens a second desk, and `afterEach` will see only that one.
    if (reply === "好") desk.close();
  }
});

test("does not bring a deleted job back", async () => {
  await open();
  desk.answer = () => {
    desk.records.deleteDeconJobCascade(desk.jobId);
    return "好";
  };
  // Writing the cost finds no job any more and throws, which happens before the product could be
  // stored.
  await expect(runPass()).rejects.toThrow(`拆解会话 ${desk.jobId} 已删除`);
  expect(desk.records.getDeconJob(desk.jobId)).toBeNull();
  expect(desk.records.listDeconPassStates(desk.jobId)).toEqual([]);
});

test("takes no text but the one that the job was made for", async () => {
  await open();
  const { library } = desk;
  const [file] = library.materialIndexer.listMaterialRowsForLane({ scope: "global" });
  library.write(library.globalRoot, ".derived/小说.md", `${file?.name}：改过的正文`);
  expect(await runPass()).toMatchObject({ status: "stale" });
  // The reason is in the result of the run only; going stale leaves no error on the job.
  expect(desk.job()).toMatchObject({ status: "stale", error: null });
});

test("knows the chapters of a text that was corrected just now, before the register does", async () => {
  await open();
  const { library, jobs, jobId } = desk;
  const path = ".derived/小说.md";
  const text = readFileSync(join(library.globalRoot, path), "utf8");
  // Only the first full stop is replaced, which makes the text 11 characters longer. Everything
  // after it moves, so offsets from before the correction would cut the later headings in the
  // wrong place.
  library.write(library.globalRoot, path, text.replace("。", "，这一句比原来长了许多。"));
  jobs.transitionDeconJob(jobId, "stale");
  await jobs.confirmDeconRerun(jobId);
  await desk.restart();
  const { book } = await openPass(jobId, desk.deps, FORM);
  const openings = book.material.chapters.map(({ charStart }) => book.derived.slice(charStart, charStart + 5));
  expect(openings).toEqual(["# 第一章", "# 第二章", "# 第三章"]);
});

test("the title of a volume that an older copy takes for a chapter keeps its place, and has no paragraphs", async () => {
  await open();
  const texts = ["第一卷 旧案\n\n第一章 开门\n\n", "第一章 开门\n\n他出门去了。\n\n"];
  const bounds = texts.map((text, at) => {
    // The first text is 16 characters long, so the ranges are 0 to 16 and 16 to 32. The first
    // holds nothing but two headings.
    const charStart = at === 0 ? 0 : (texts[0]?.length ?? 0);
    return { title: null, charStart, charEnd: charStart + text.length };
  });
  const { derived } = composeDerivedText(texts.join(""), bounds, { method: "regex", confidence: "high" });
  desk.library.write(desk.library.globalRoot, ".derived/小说.md", derived);
  await desk.jobs.confirmDeconRerun(desk.jobId);
  await desk.restart();
  const { book } = await openPass(desk.jobId, desk.deps, FORM);
  const sizes = book.material.chapters.map(book.blocksOverlapping).map(({ paraStart, paraEnd }) => paraEnd - paraStart);
  // The empty range stays in the list, so the real chapter is still at index 1.
  expect(sizes).toEqual([0, 2]);
});

test("keeps paid replies of a long unit, and stops it between two batches", async () => {
  await open();
  const batches = Array.from({ length: 12 }, (_, index) => `第 ${index} 批`);
  const askAll = (unit: DeconUnit) =>
    askInBatches(unit, batches, async (user) => {
      // An empty `repeats` allows no second try, so the failed call ends the unit at once.
      const answer = await askTwice(unit, { ...repeated, user, repeats: [], parse: (text) => text });
      if (!answer.ok) throw unit.endOn(answer);
      return answer.reply;
    });
  const run = () =>
    resultOf({}, async () => {
      const pass = await openPass(desk.jobId, desk.deps, FORM);
      const unit = await openUnit(pass, "0", () => undefined);
      if (unit) expect(await askAll(unit)).toEqual(batches);
    });
  desk.answer = ({ user }, count) => {
    if (count === 4) desk.jobs.transitionDeconJob(desk.jobId, "pause");
    // Counted over all three runs: the ninth question fails, after eight replies were kept.
    return count === 8 ? new Error("offline") : user;
  };
  expect((await run()).status).toBe("paused");
  await desk.restart();
  expect((await run()).status).toBe("failed");
  await desk.restart();
  expect((await run()).status).toBe("done");
  // Batch 8 is the only one asked twice, once for the failure and once in the last run. The
  // replies of batches 0 to 7 outlive both the pause and the failure.
  expect(desk.questions.map(({ user }) => user)).toEqual([...batches.slice(0, 9), ...batches.slice(8)]);
  // The place counts kept replies too: the last run makes four calls, yet ends at 12 of 12.
  expect(desk.events.at(-1)?.note).toBe("第 12/12 问");
});

const repeated = { ...question, correction: "只能输出列表。", rejected: "两次整体拒收", warning: "rejected" };

// With "anything" an error is worth a second call, with double the room. With a list only the
// named kinds are, at the same cap, so an error under ["rejected"] ends after one call.
test.each([
  { repeats: "anything", replies: [new Error("offline"), "[1]"], asked: 2, caps: [100, 200], ok: true },
  { repeats: "anything", replies: ["{", "{"], asked: 2, caps: [100, 200], ok: false },
  { repeats: ["rejected"], replies: ["{", "[1]"], asked: 2, caps: [100, 100], ok: true },
  { repeats: ["rejected"], replies: [new Error("offline")], asked: 1, caps: [100], ok: false },
] as const)("asks a second time where that helps: $repeats, $replies", async ({ repeats, replies, caps, ok }) => {
  await open();
  desk.answer = (_, count) => replies[count] ?? "";
  const parse = (text: string) => (text.startsWith("[") ? text : undefined);
  const pass = await openPass(desk.jobId, desk.deps, FORM);
  const unit = await openUnit(pass, "0", () => undefined);
  if (!unit) throw new Error("The unit is not done");
  expect((await askTwice(unit, { ...repeated, repeats, parse })).ok).toBe(ok);
  expect(desk.questions.map(({ maxTokens }) => maxTokens)).toEqual(caps);
  // Where no second question was asked, the fallback makes this hold; the caps above already show
  // the number of calls.
  expect(desk.questions[1]?.user ?? "读这一章\n\n只能输出列表。").toBe("读这一章\n\n只能输出列表。");
});
