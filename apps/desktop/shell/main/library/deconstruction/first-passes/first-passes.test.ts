/*
 * Runs the three passes on a desk with real records and scripted replies in place of a model, and
 * checks results, stored rows and the questions asked. Each test opens its own desk, and most of
 * them then put their own answer in place of the default one. The list of questions on the desk
 * serves as the bill: its length shows whether work was paid for again. Tests of a later pass
 * store the output of the earlier one directly, or run that pass first.
 */
import { afterEach, describe, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
  type ScriptedReply,
} from "../../../../../../../tests/support/deconstruction-desk";
import { chooseNames, judgePairs, readFacts } from "../../../../../../../tests/support/novel-analyst/first-passes";
import { sampleNames } from "../../../../../../../tests/support/novel-analyst/known-names";
import { sampleNovel } from "../../../../../../../tests/support/sample-project";
import type { DeconGenerationInput } from "../pass-frame/model-core";
import { runDeconP1b } from "./chapter-facts-pass";
import { runDeconP1a } from "./dictionary-pass";
import { DECON_P1A_SYSTEM_PROMPT } from "./dictionary-prompt";
import { runDeconP1c } from "./entity-pass";
import { DECON_P1B_SYSTEM_PROMPT } from "./facts-prompt";

let desk: DeconstructionDesk;
const open = async (options?: DeskOptions) => {
  desk = await openDeconstructionDesk(options);
  // Set at every opening, so a test that wants other replies has to assign its own after this
  // call.
  desk.answer = analyst;
};
afterEach(() => desk.close());

const names = sampleNames();
/**
 * Tells the passes apart by their system prompt. Whatever is neither the dictionary nor the facts
 * is answered as a question about pairs.
 */
const analyst = ({ system = "", user }: DeconGenerationInput): ScriptedReply => {
  if (system === DECON_P1A_SYSTEM_PROMPT) return JSON.stringify(chooseNames(user, names));
  if (system === DECON_P1B_SYSTEM_PROMPT) return JSON.stringify(readFacts(user, names));
  return JSON.stringify(judgePairs(user));
};

const storedEntities = () => desk.records.listDeconEntities(desk.job().materialRef, desk.job().derivedHash);
const storedFacts = () => desk.records.listDeconChapterFacts(desk.job().materialRef, desk.job().derivedHash);
const storedDictionary = () => desk.records.getDeconDictionary(desk.job().materialRef, desk.job().derivedHash);

test.each(["\n\n", "\n"])("reads a novel whose paragraphs are parted by %j, and pays for it once", async (parting) => {
  const novel = sampleNovel({ chapters: 6, charactersPerChapter: 800 }).replaceAll("\n\n", parting);
  await open({ novel });
  const run = async () => {
    // New deps for each run, so the second run can spare its questions only through what the desk
    // has kept.
    const deps = desk.newDeps();
    return [
      await runDeconP1a(desk.jobId, deps),
      await runDeconP1b(desk.jobId, deps),
      await runDeconP1c(desk.jobId, deps),
    ];
  };
  const [dictionary, facts, entities] = await run();
  expect([dictionary?.status, entities?.status]).toEqual(["done", "done"]);
  expect(facts).toMatchObject({
    status: "done",
    stats: { chapters: 6, extracted: 6, droppedNoAnchor: 0, droppedMalformed: 0 },
  });
  expect(storedDictionary()?.entries.length).toBeGreaterThan(0);
  expect(storedEntities().every(({ audit }) => !audit.hallucinationFiltered)).toBe(true);
  expect(storedFacts().every((row) => row.facts.entities.length > 0 && row.facts.events.length > 0)).toBe(true);

  // The count after the first run. The second run has to end as done with the very same number of
  // questions.
  const asked = desk.questions.length;
  expect((await run()).map(({ status }) => status)).toEqual(["done", "done", "done"]);
  expect(desk.questions).toHaveLength(asked);
});

describe("the dictionary", () => {
  // 250 different names, each one character from a running range followed by 铁, and each written
  // five times so that it is frequent enough to be found.
  const novel = `${Array.from({ length: 250 }, (_, at) => `${String.fromCharCode(0x5000 + at)}铁，`.repeat(5)).join("")}`;

  test("asks in portions, a second time where a name is not from the list", async () => {
    await open({ novel });
    const nameAt = (user: string, at: number) => user.split("\n")[at + 1]?.split(" | ")[1];
    // Counting starts at 0, so the second question is the one answered with a name that the novel
    // does not contain.
    desk.answer = ({ user }, count) =>
      JSON.stringify([{ name: count === 1 ? "周阿贵" : nameAt(user, 0), type: "item", confidence: 0.5 }]);
    const result = await runDeconP1a(desk.jobId, desk.deps);
    expect(result).toEqual({
      status: "done",
      stats: { candidateCount: 250, truncatedCandidates: 0, classifyAttempts: 4 },
    });
    // Three batches and one repeat. The repeat is third, before the last batch is asked, and may
    // use twice the tokens: 8192 instead of 4096.
    expect(desk.questions.map(({ maxTokens }) => maxTokens)).toEqual([4096, 4096, 8192, 4096]);
    expect(desk.questions[2]?.user).toMatch(
      "共 100 行候选。挑出其中的实体并分类，输出 JSON 数组。\n\n注意：上一次输出包含候选表之外的名字",
    );
    // One entry for each of the three batches; the rejected name is not among them.
    expect(storedDictionary()?.entries).toHaveLength(3);
  });

  test("is not stored in part", async () => {
    await open({ novel });
    // The first batch gets a good reply and a later one is cut off at the token limit. The stored
    // dictionary must then be null, not the result of the first batch.
    desk.answer = (_, count) => (count === 0 ? "[]" : { text: "[", finishReason: "length" });
    const message = "词典分类输出因 token 上限截断（finishReason=length）——已挂起，不落半程词典";
    expect(await runDeconP1a(desk.jobId, desk.deps)).toMatchObject({ status: "failed", message });
    expect(storedDictionary()).toBeNull();
  });

  test("of a text without any is empty and costs nothing", async () => {
    await open({ novel: "Once upon a time." });
    expect(await runDeconP1a(desk.jobId, desk.deps)).toMatchObject({ status: "done", stats: { classifyAttempts: 0 } });
    // An empty list, not null: the dictionary exists, and the next pass can go on from it.
    expect(storedDictionary()?.entries).toEqual([]);
  });
});

describe("the facts of a chapter", () => {
  const paragraph = (at: number) => `第${at}段：柳四把钥匙压在碗底，出门去了。`;
  // The heading is paragraph 0, so the paragraph that calls itself 第0段 is number 1 in the
  // citations below.
  const novel = ["第一章 开门", ...Array.from({ length: 4 }, (_, at) => paragraph(at))].join("\n\n");
  const item = (start: number, end: number, quote: string) => ({ what: "柳四出门", paraRange: { start, end }, quote });

  const extract = async (reply: object) => {
    await open({ novel });
    const { materialRef, derivedHash } = desk.job();
    // The dictionary may be empty but has to be there, or the pass would fail before it asks
    // anything.
    desk.records.upsertDeconDictionary({ materialRef, derivedHash, entries: [] });
    desk.answer = () => JSON.stringify({ synopsis: "柳四出了门。", ...reply });
    return runDeconP1b(desk.jobId, desk.deps);
  };

  test("are kept where the text bears them out", async () => {
    // Eight events, of which the first two survive and the other six are split evenly between the
    // two counters. The first quotation differs from the text only by a space and a line break,
    // which does no harm. In the second, a kernel that is not true costs the mark but not the
    // event.
    const events = [
      { ...item(1, 2, "柳四把 钥匙\n压在碗底"), kernel: true },
      { ...item(1, 3, "出门去了。"), kernel: "yes" },
      item(1, 1, "柳四"),
      item(1, 2, "柳五把钥匙压在碗底"),
      item(3, 99, "柳四"),
      item(-1, 2, "柳四"),
      { what: "柳四出门", paraRange: { start: "1", end: "2" }, quote: "柳四" },
      item(1, 2, " "),
    ];
    expect(await extract({ events })).toMatchObject({
      status: "done",
      stats: { extracted: 1, droppedNoAnchor: 3, droppedMalformed: 3 },
    });
    const [first, second, ...others] = storedFacts()[0]?.facts.events ?? [];
    expect(first).toMatchObject({ kernel: true, span: { chapterIndex: 0, paraStart: 1, paraEnd: 2 } });
    expect(second).not.toHaveProperty("kernel");
    expect(others).toEqual([]);
  });

  // A blank synopsis spoils the whole reply, and 301 items are one more than allowed. In both
  // cases no facts may be stored for the chapter.
  test.each([
    [{ synopsis: " " }, "提取输出不可解析为 JSON 对象——整体拒收（不硬给 facts）"],
    [{ events: Array(301).fill(item(1, 1, "柳四")) }, "提取条目数 301 超过上限 300"],
  ])("are not stored in part: %#", async (reply, message) => {
    expect(await extract(reply)).toMatchObject({ status: "failed", message: expect.stringContaining(message) });
    expect(storedFacts()).toEqual([]);
  });

  test("need the dictionary", async () => {
    await open({ novel });
    expect(await runDeconP1b(desk.jobId, desk.deps)).toMatchObject({
      status: "failed",
      message: "实体词典不存在（tessary_decon_dictionary 无同指纹行）——先跑 P1a 再跑 P1b",
    });
  });

  test("follow on the synopses of the last three chapters", async () => {
    await open({ novel: sampleNovel({ chapters: 5, charactersPerChapter: 300 }) });
    await runDeconP1a(desk.jobId, desk.deps);
    // The dictionary pass has asked its questions already. Taking their number off makes the
    // synopses count from 0, in step with the chapters.
    const before = desk.questions.length;
    desk.answer = (question, count) =>
      JSON.stringify({ ...readFacts(question.user, names), synopsis: `这是第${count - before}次。` });
    await runDeconP1b(desk.jobId, desk.deps);
    // Looks only behind the colon that follows a chapter label, which is how the earlier synopses
    // are written into the question.
    const synopses = (at: number) => desk.questions[before + at]?.user.match(/(?<=：)这是第\d次。/g);
    // The fifth chapter sees the second to the fourth; the synopsis numbered 0 has dropped out of
    // the window.
    expect(synopses(4)).toEqual(["这是第1次。", "这是第2次。", "这是第3次。"]);
  });
});

describe("the entities", () => {
  // The same place for every entity will do, because names are counted by the chapter of their row
  // and not by the span.
  const span = { chapterIndex: 0, charStart: 0, charEnd: 1, paraStart: 0, paraEnd: 1 };
  /** Each chapter with the names of its people. */
  const openWith = async (text: string, chapters: readonly (readonly string[])[]) => {
    await open({ novel: text });
    for (const [chapterIndex, people] of chapters.entries()) {
      const entities = people.map((name) => ({ name, type: "person" as const, span }));
      desk.storeFacts(chapterIndex, { entities });
    }
  };

  test("have the most frequent name, and only aliases that the text knows", async () => {
    // Six names are left once 众人 is dropped. The three forms of 赵灵儿 become one group without a
    // question, and with 张三, 张四 and 没有此人 that makes four clusters. 赵灵儿儿 is not in the text and is
    // lost as an alias; 没有此人 is not there either and stays as a marked entity.
    await openWith("赵灵儿和灵儿，还有张三、张四。", [
      ["赵灵儿", "赵灵儿", "众人"],
      ["灵儿", "赵灵儿儿"],
      ["张三"],
      ["张四", "没有此人"],
    ]);
    desk.answer = ({ user }) => {
      // The only pair the model is asked about, so this also shows that the other names were
      // settled by code.
      expect(user).toMatch("0 | 张三 | person | 1 次 | 章 2 | 张四 | person | 1 次 | 章 3\n");
      return '[{"pairId":"0","sameEntity":false}]';
    };
    expect(await runDeconP1c(desk.jobId, desk.deps)).toEqual({
      status: "done",
      stats: {
        observedNames: 6,
        droppedCollective: 1,
        clusters: 4,
        mergedClusters: 1,
        adjudicationAttempts: 1,
        adjudicationApproved: 0,
        entities: 4,
        hallucinationFiltered: 1,
        droppedAliases: 1,
      },
    });
    // The dropped alias still counts: chapter 1 has two mentions, one of 灵儿 and one of 赵灵儿儿, and
    // all four notes vote for person.
    expect(storedEntities().find(({ canonicalName }) => canonicalName === "赵灵儿")).toMatchObject({
      aliases: ["灵儿"],
      mentions: [
        { chapterIndex: 0, count: 2 },
        { chapterIndex: 1, count: 2 },
      ],
      audit: { mergedFrom: ["灵儿", "赵灵儿儿"], typeVotes: { person: 4 } },
    });
    expect(storedEntities().find(({ canonicalName }) => canonicalName === "没有此人")?.audit).toMatchObject({
      hallucinationFiltered: true,
    });
  });

  test("of a long novel are asked about without a list of all chapters, and are not paid for twice", async () => {
    // 27 names with the same first character give 27 × 26 / 2 = 351 pairs, which are twelve
    // batches of at most 30.
    const people = Array.from({ length: 27 }, (_, at) => `张${String.fromCharCode(0x5000 + at)}`);
    // The first 27 chapters name everybody and the other 123 only the first person, who is thus in
    // all 150.
    const chapters = Array.from({ length: 150 }, (_, at) => (at < people.length ? people : people.slice(0, 1)));
    await openWith(people.join("，"), chapters);
    let isOffline = true;
    desk.answer = ({ user }, count) => {
      // The job is paused while the fourth question is being answered. That reply is still given,
      // and it is not asked for again later.
      if (count === 3) desk.jobs.transitionDeconJob(desk.jobId, "pause");
      return isOffline && count >= 6 ? new Error("offline") : JSON.stringify(judgePairs(user));
    };
    expect((await runDeconP1c(desk.jobId, desk.deps)).status).toBe("paused");
    await desk.restart();
    // Two batches succeed after the restart, as questions 4 and 5. The next one fails as 6 and
    // again as 7, which makes the four attempts.
    expect(await runDeconP1c(desk.jobId, desk.deps)).toMatchObject({
      status: "failed",
      message: "别名裁决调用失败：offline",
      stats: { adjudicationAttempts: 4 },
    });
    isOffline = false;
    await desk.restart();
    expect((await runDeconP1c(desk.jobId, desk.newDeps())).status).toBe("done");
    // Twelve batches, and the one that failed twice.
    expect(desk.questions).toHaveLength(14);
    // The person in all 150 chapters is shown with the first fifty and the last fifty, and the
    // dots between.
    expect(desk.questions[0]?.user).toMatch(/ \| 150 次 \| 章 0,1,[\d,]+,49,……,100,[\d,]+,149 \| /);
  });

  test("are left alone once the job is cancelled", async () => {
    await openWith("张三、张四", [["张三"], ["张四"]]);
    // A copy, so that replacing the reader below leaves the desk's own deps as they are and the
    // original can still be called.
    const deps = { ...desk.deps, readChapterFacts: desk.deps.readChapterFacts };
    deps.readChapterFacts = async (...text) => {
      const facts = await desk.deps.readChapterFacts(...text);
      // The cancellation falls between reading the facts and asking about the pair 张三 and 张四. The
      // pass has to notice it before the first question and must not store anything.
      desk.jobs.transitionDeconJob(desk.jobId, "cancel");
      return facts;
    };
    expect((await runDeconP1c(desk.jobId, deps)).status).toBe("cancelled");
    expect(desk.questions).toEqual([]);
    expect(storedEntities()).toEqual([]);
  });
});
