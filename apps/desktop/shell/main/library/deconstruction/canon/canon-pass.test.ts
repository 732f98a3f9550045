/*
 * Runs the whole canon pass against a scripted model and checks what it stores, what it asks and
 * how it ends. Each test calls `open` first, which fills `desk` with a novel and the results of
 * the earlier passes; the helpers that read `desk` are of no use before that. Replies are chosen
 * by a word in the question, and a test that needs others sets `desk.answer` after `open`, which
 * would otherwise overwrite it. Second runs on the same desk show which domains are skipped and
 * which are worked out again.
 */
import type { DeconCanonDomain, DeconEntity, DeconFacts, DeconSpan } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
  type ScriptedReply,
} from "../../../../../../../tests/support/deconstruction-desk";
import type { DeconGenerationInput } from "../pass-frame/model-core";
import { runDeconP2 } from "./canon-pass";

/**
 * The blank lines make these strings paragraphs 0 to 5, and the scripted `paraRanges` count by
 * them: start 4, end 5 is the paragraph with the rule alone, since the end is not part of the
 * range.
 */
const NOVEL = [
  "第十一章 赎船",
  "田秀禾到白茅渡赎父亲的船，邱老六把欠条一张张排开。",
  "“一笔一笔都在这儿。”六爷说。",
  "第十二章 夜规",
  "漕帮的规矩，戌时以后不得载客，违者除名。",
  "田秀禾想起十年前父亲沉船的那一夜。",
].join("\n\n");

let desk: DeconstructionDesk;
afterEach(() => desk.close());

/**
 * Takes the first place where the text occurs, so it has to be long enough to occur once. For
 * "漕帮的规矩" four separators stand before it, which gives `paraStart` 4, `paraEnd` 5 and chapter 1. A
 * text that the novel lacks raises no error but gives a start of -1.
 */
const spanOf = (text: string): DeconSpan => {
  const charStart = NOVEL.indexOf(text);
  const paraStart = NOVEL.slice(0, charStart).split("\n\n").length - 1;
  const chapterIndex = charStart < NOVEL.indexOf("第十二章") ? 0 : 1;
  return { chapterIndex, charStart, charEnd: charStart + text.length, paraStart, paraEnd: paraStart + 1 };
};
const [pier, receipts, rule, memory] = ["田秀禾到白茅渡", "一笔一笔都在这儿", "漕帮的规矩", "田秀禾想起"].map(
  spanOf,
) as [DeconSpan, DeconSpan, DeconSpan, DeconSpan];

const person = (canonicalName: string, aliases: string[] = []) => ({ canonicalName, type: "person" as const, aliases });
/**
 * "六爷" and "影子" are there to be resolved to their owners. "鬼影" is marked as not found in the text
 * and must get neither an entry nor a relationship.
 */
const CAST = [
  person("田秀禾"),
  person("邱老六", ["六爷"]),
  { canonicalName: "漕帮", type: "organization" as const, aliases: [] },
  { ...person("鬼影", ["影子"]), audit: { hallucinationFiltered: true } },
];
/**
 * Of the edges in the first chapter only the first two may survive: the third joins 邱老六 to himself
 * by his alias, the fourth leads to the filtered "鬼影", and the fifth to "老王", whom the cast does
 * not have. "六爷" is noted as a concept on purpose: a mention is matched by name, whatever type the
 * chapter gave it.
 */
const FACTS: Partial<DeconFacts>[] = [
  {
    entities: [
      { name: "田秀禾", type: "person", span: pier },
      { name: "六爷", type: "concept", span: receipts },
    ],
    events: [{ what: "田秀禾赎船", span: pier, kernel: true }],
    relationshipEdges: [
      { from: "六爷", to: "田秀禾", kind: "债主", span: receipts },
      { from: "田秀禾", to: "邱老六", kind: "仇人", span: pier },
      { from: "六爷", to: "邱老六", kind: "自己", span: pier },
      { from: "田秀禾", to: "影子", kind: "怕", span: pier },
      { from: "田秀禾", to: "老王", kind: "邻居", span: pier },
    ],
  },
  {
    events: [
      { what: "漕帮夜里封船", span: rule },
      { what: "父亲沉船", span: memory, kernel: true },
    ],
    relationshipEdges: [{ from: "田秀禾", to: "漕帮", kind: "客人", span: rule }],
  },
];

/** A job whose first passes are done, with what they have stored. */
async function open({
  facts = FACTS,
  entities = CAST,
  ...options
}: DeskOptions & {
  facts?: readonly Partial<DeconFacts>[];
  entities?: readonly (Pick<DeconEntity, "canonicalName" | "type" | "aliases"> & Partial<DeconEntity>)[];
} = {}) {
  desk = await openDeconstructionDesk({ novel: NOVEL, ...options });
  const { records, jobId } = desk;
  const { materialRef, derivedHash } = desk.job();
  // The place in the list is the chapter's index, so an empty list leaves the job without any
  // facts.
  for (const [chapterIndex, found] of facts.entries()) desk.storeFacts(chapterIndex, found);
  const rows = entities.map((entity) => ({ materialRef, derivedHash, mentions: [], audit: {}, ...entity }));
  const done = { status: "done", outputRef: "entity:all", outputHash: derivedHash, updatedAt: "2031-01-01" } as const;
  // Entities and the finished state of "p1c" go in together, because the pass refuses to start
  // unless that state is "done".
  records.replaceDeconEntitiesWithPassState(materialRef, derivedHash, rows, {
    jobId,
    pass: "p1c",
    unit: "all",
    ...done,
  });
  desk.answer = (question) => answer(question);
}

const entriesOf = (domain: DeconCanonDomain) => desk.records.listDeconCanonEntries(desk.jobId, domain);
const questionsWith = (mark: string) => desk.questions.filter(({ user }) => user.includes(mark));
const stateOf = (domain: DeconCanonDomain) => desk.records.getDeconPassState(desk.jobId, "p2", domain)?.status;
/**
 * Makes a finished unit count as unfinished while its stored entries stay, so that the next run
 * works on it again.
 */
const markPending = (pass: string, unit: string) => {
  const state = { jobId: desk.jobId, pass, unit, outputRef: null, outputHash: null, updatedAt: "2031-01-01" };
  desk.records.upsertDeconPassState({ ...state, status: "pending" });
};

/** By a word that only one question of the pass has. */
const REPLIES: Record<string, ScriptedReply> = {
  世界层面: '{"entries":[{"name":"漕帮","summary":"管着渡口","paraRanges":[{"start":4,"end":5}]}]}',
  规则层面:
    '{"entries":[{"name":"夜规","summary":"戌时封船","paraRanges":[{"start":4,"end":5}],"quote":"戌时以后不得 载客"},{"name":"夜规","summary":"又一条","paraRanges":[{"start":4,"end":5}]}]}',
  基调: '{"entries":[{"name":"冷面","summary":"短句收住","paraRanges":[{"start":1,"end":3}]}]}',
  "【角色】":
    '{"characters":[{"traits":[{"mutability":"immutable","name":"倔"},{"name":"美","mutability":"总是"}],"name":"田秀禾","identity":" 船家女 ","arc":["长大"]}]}',
  "【全书事件":
    '{"events":[{"id":"e0","storyTimeLabel":"头一天","timeOrder":5},{"id":"e1","storyTimeLabel":"前一夜","timeOrder":4.9},{"id":"e2","storyTimeLabel":"十年前","timeOrder":-10,"device":"flashback"}]}',
  待判的时间倒退: '[{"id":"e2","intentional":true}]',
};
/**
 * The first mark found in the question decides. A question that no mark fits gets an error as its
 * reply, so an unforeseen call shows up as a failure with the question's text in it.
 */
const answer = ({ user }: DeconGenerationInput): ScriptedReply =>
  Object.entries(REPLIES).find(([mark]) => user.includes(mark))?.[1] ?? new Error(`No reply to ${user}`);

test("writes down the novel's world with the places that show it, and pays for it once", async () => {
  await open();
  // The second "夜规" in the scripted rule reply is the duplicate name. Of the three unusable edges
  // just one is counted as a ghost.
  const audit = { canonDroppedDuplicateNames: 1, ghostPairEdgesDropped: 1 };
  // Eight entries: one each for world, rule, tone and timeline, two characters and two
  // relationships.
  expect(await runDeconP2(desk.jobId, desk.deps)).toEqual({
    status: "done",
    stats: { domains: 6, skippedDomains: 0, entries: 8, audit },
  });
  const payloads = (domain: DeconCanonDomain) => entriesOf(domain).map(({ name, payload }) => [name, payload]);
  expect(payloads("world")).toEqual([["漕帮", { evidence: "inferred", summary: "管着渡口" }]]);
  // The scripted quote has a blank inside that the novel lacks, and still counts as exact.
  expect(payloads("rule")).toEqual([["夜规", { evidence: "exact", statement: "戌时封船", summary: "戌时封船" }]]);
  expect(payloads("tone")).toEqual([["冷面", { evidence: "inferred", baseline: "短句收住", summary: "短句收住" }]]);
  expect(entriesOf("world")[0]).toMatchObject({
    anchors: [{ chapterIndex: 1, paraStart: 4, paraEnd: 5 }],
    provenance: { source: "decon", materialId: desk.materialId, bookTitle: "小说" },
  });
  // The reply's identity loses its blanks, the trait with an unknown mutability is dropped, and an
  // arc of the wrong type becomes null, all without rejecting the reply.
  expect(payloads("character")).toMatchObject([
    ["田秀禾", { portrait: { identity: "船家女", traits: [{ name: "倔", mutability: "immutable" }], arc: null } }],
    [
      "邱老六",
      {
        aliases: ["六爷"],
        relationships: [
          { with: "田秀禾", kind: "债主" },
          { with: "田秀禾", kind: "仇人" },
        ],
      },
    ],
  ]);
  // The reply left 邱老六 out, but his batch was answered. The mark is only for batches that got no
  // usable answer at all.
  expect(entriesOf("character")[1]?.payload).not.toHaveProperty("portraitDegraded");
  const chapters = [0];
  // "漕帮" is no person, so this edge appears here and not among the relationships of the character
  // entries. The two edges between 田秀禾 and 邱老六 become one pair, though they point in opposite
  // directions.
  expect(payloads("relationship")).toEqual([
    ["漕帮 × 田秀禾", { evidence: "exact", pair: expect.objectContaining({ from: "田秀禾", to: "漕帮" }) }],
    [
      "田秀禾 × 邱老六",
      {
        evidence: "exact",
        pair: {
          from: "田秀禾",
          to: "邱老六",
          kind: "仇人",
          evidence: { edgeCount: 2, chapters, kinds: ["仇人", "债主"] },
        },
      },
    ],
  ]);
  // Story time runs 5, 4.9, -10, so both later events step back. Only e2 is declared intentional
  // by a reply; e1 is left as a contradiction, and one of those is enough for "conflict".
  expect(entriesOf("timeline")[0]?.payload).toMatchObject({
    consistency: "conflict",
    conflictNote: "有意打乱时间 1 处：「父亲沉船」（第 12 章内）。前后矛盾 1 处：「漕帮夜里封船」（第 12 章）。",
    anomalies: [
      { eventId: "e2", device: "flashback", intentional: true },
      { eventId: "e1", intentional: false },
    ],
  });

  const { length } = desk.questions;
  const again = await runDeconP2(desk.jobId, desk.newDeps());
  // Skipped domains still count as finished and bring their stored entries along, while the audit
  // covers this run alone and is therefore empty.
  expect(again).toEqual({ status: "done", stats: { domains: 6, skippedDomains: 6, entries: 8, audit: {} } });
  expect(desk.questions).toHaveLength(length);
});

test("finishes the domains of a novel in which there is nothing to find", async () => {
  // One empty row of facts is needed here: with no rows at all the pass would fail and ask for
  // P1b.
  await open({ novel: "第一章 雨\n\n下雨了。\n\n第二章 晴\n\n天晴了。", facts: [{}], entities: [] });
  desk.answer = () => '{"entries":[]}';
  expect(await runDeconP2(desk.jobId, desk.deps)).toMatchObject({ status: "done", stats: { domains: 6, entries: 0 } });
  expect(desk.questions.map(({ user }) => user)).toEqual([expect.stringContaining("基调")]);
  // Domains without a single entry are remembered as finished too.
  expect(await runDeconP2(desk.jobId, desk.deps)).toMatchObject({ stats: { skippedDomains: 6 } });
});

/**
 * Seventeen people make batches of 8, 8 and 1. Names differ in their last character, so none is
 * contained in another and a question can be told by a name in it.
 */
const CROWD = Array.from({ length: 17 }, (_, at) => person(`船工${String.fromCharCode(0x7532 + at)}`));
const crowdFacts = [{ entities: CROWD.map(({ canonicalName: name, type }) => ({ name, type, span: pier })) }];
const portraitsOf = ({ user }: DeconGenerationInput) => {
  const characters = [...user.matchAll(/【角色】(.+)/g)].map(([, name]) => ({ name, identity: "船工" }));
  return JSON.stringify({ characters });
};

test("people whose portraits fail are kept without one", async () => {
  await open({ facts: crowdFacts, entities: CROWD });
  let isFirst = true;
  desk.answer = (question) => {
    if (!question.user.includes("【角色】")) return answer(question);
    if (question.user.includes(CROWD[0]?.canonicalName ?? "")) return '{"characters":[{"name":"别人"}]}';
    if (!isFirst) return portraitsOf(question);
    isFirst = false;
    return new Error("offline");
  };
  const result = await runDeconP2(desk.jobId, desk.deps);
  expect(result).toMatchObject({ status: "done", stats: { audit: { portraitDegradedCharacters: 16 } } });
  // The batch with the first name is rejected and asked again, which makes two calls; the offline
  // batch is not repeated, and the last person takes one: 2 + 1 + 1. Both failed batches have
  // eight people, hence the 16 above.
  expect(questionsWith("【角色】")).toHaveLength(4);
  expect(questionsWith("已被整体拒收")).toHaveLength(1);
  const degraded = entriesOf("character").filter(({ payload }) => payload.portraitDegraded);
  expect(degraded).toHaveLength(16);
  expect(degraded.some(({ payload }) => "portrait" in payload)).toBe(false);
});

test("a person whose name was noted with a blank gets a portrait all the same", async () => {
  const name = "田秀禾 ";
  await open({ facts: [{ entities: [{ name, type: "person", span: pier }] }], entities: [person(name)] });
  desk.answer = answer;
  await runDeconP2(desk.jobId, desk.deps);
  // The entry keeps the blank in its name; only the comparison with the reply ignores it.
  expect(entriesOf("character")).toMatchObject([{ name, payload: { portrait: { identity: "船家女" } } }]);
});

// A cancel stops before the second batch and leaves the domain without a state. A pause lets all
// three batches finish and be stored, and ends the pass only then.
test.each([
  ["cancel", "cancelled", 1, undefined],
  ["pause", "paused", 3, "done"],
] as const)("between portraits a %s ends as it should: %s", async (action, status, calls, state) => {
  await open({ facts: crowdFacts, entities: CROWD });
  desk.answer = (question) => {
    if (!question.user.includes("【角色】")) return answer(question);
    if (questionsWith("【角色】").length === 1) desk.jobs.transitionDeconJob(desk.jobId, action);
    return portraitsOf(question);
  };
  expect((await runDeconP2(desk.jobId, desk.deps)).status).toBe(status);
  expect(questionsWith("【角色】")).toHaveLength(calls);
  expect(stateOf("character")).toBe(state);
});

test("stops where the budget ends, and goes on there with a larger one", async () => {
  // Two domains at 10,000 tokens each leave 3,000, which is not enough for the portraits. Running
  // out must end the pass here and not degrade the characters.
  await open({ budget: { totalTokens: null, perPass: { p2: 23_000 } } });
  desk.answer = (question) => ({ text: String(answer(question)), usage: { totalTokens: 10_000 } });
  expect(await runDeconP2(desk.jobId, desk.deps)).toMatchObject({ status: "capped", stats: { domains: 2 } });
  expect([stateOf("rule"), stateOf("character")]).toEqual(["done", "capped"]);
  await desk.jobs.startDeconJob(desk.jobId, { totalTokens: null, perPass: {} });
  expect(await runDeconP2(desk.jobId, desk.newDeps())).toMatchObject({ status: "done", stats: { skippedDomains: 2 } });
});

test("a domain whose replies are rejected twice fails the job and keeps what was there", async () => {
  await open();
  await runDeconP2(desk.jobId, desk.deps);
  // Only this domain is open again, so the reply below has to fit no other question.
  markPending("p2", "timeline");
  // `timeOrder` is a string here, which rejects the whole reply, the first time and the second.
  desk.answer = () => '{"events":[{"id":"e0","storyTimeLabel":"头一天","timeOrder":"1"}]}';
  const message = "canon 装配两次整体拒收（约束式校验失败），不硬给条目";
  expect(await runDeconP2(desk.jobId, desk.deps)).toMatchObject({ status: "failed", message });
  expect(desk.job()).toMatchObject({ status: "failed", error: message });
  // Stored entries are replaced only after a domain has been built, so the failure leaves the old
  // one in place.
  expect(entriesOf("timeline")).toHaveLength(1);
});

test("waits for the passes before it", async () => {
  await open({ facts: [] });
  expect(await runDeconP2(desk.jobId, desk.deps)).toMatchObject({ message: expect.stringContaining("先跑 P1b") });
  // The second `open` replaces `desk`, and `afterEach` closes only the last one.
  desk.close();
  await open();
  markPending("p1c", "all");
  expect(await runDeconP2(desk.jobId, desk.deps)).toMatchObject({ message: expect.stringContaining("先跑 P1c") });
});
