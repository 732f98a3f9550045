/*
 * Runs whole distillations on a test library, with functions in place of the models. The material,
 * its text and the answers are shared variables that are set afresh before each test; a test
 * changes them, runs a batch or the queue, and then looks at the ledger, cards, events and
 * recorded requests. Because the distillation reads these variables through closures, a test can
 * also delete the material or correct its text while a run is under way.
 */
import { CircuitOpenError } from "@tessary/model-protocols";
import {
  type CraftDistillProgressEvent,
  type CraftDistillStats,
  type Material,
  materialSchema,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CraftLibrary, openCraftLibrary } from "../../../../../../../tests/support/craft-library";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import type { SlotText } from "../../../models/model-gateway/slot-text";
import { parseCategorizationResponse } from "./categorise";
import type { DistillTextRequest } from "./distill-model";
import { createCraftDistillation } from "./distillation";
import { CATEGORIZATION_SYSTEM_PROMPT } from "./prompts/categorise-claim";
import { CLAIM_EXTRACTION_SYSTEM_PROMPT } from "./prompts/extract-claims";
import { DISPUTE_SYSTEM_PROMPT } from "./prompts/judge-dispute";
import { queueDistillations } from "./queue-distillations";

const ID = "mat-00000000000a";
/**
 * Different digits stand for different versions of the source: hash("1") is the lecture as first
 * read, hash("2") a changed one.
 */
const hash = (digit: string) => `sha256:${digit.repeat(64)}`;
/**
 * Changes pass through the schema too, so a test cannot set up a material of an invalid shape.
 */
const lecture = (changes: object = {}): Material =>
  materialSchema.parse({
    materialId: ID,
    scope: "global",
    projectId: null,
    kind: "prose",
    name: "写作课",
    format: "txt",
    provenance: {
      medium: "text",
      tier: "criticism",
      sourcePath: "写作课.txt",
      via: "direct",
      extractor: "text",
      ingestedAt: "2031-01-01",
      author: "老何",
      lang: null,
      originDate: null,
    },
    quality: {
      ok: true,
      scanned: false,
      nonUtf8: false,
      parseNotes: [],
      charCount: 30,
      chapterDetection: { method: "none", confidence: "low", matchedFormats: [] },
    },
    chapters: [],
    chunkSpans: [],
    contentHash: hash("1"),
    status: "ready",
    ...changes,
  });

/** What the lecture says, one claim a paragraph. */
const SAID = ["先压后扬", "压得越久越痛快", "压久了读者会走", "人物要有对照"] as const;
/**
 * The end of the range is exclusive: claim(3) has the range 3 to 4, which is the fourth paragraph
 * alone.
 */
const claim = (at: 0 | 1 | 2 | 3, changes: object = {}) => ({
  condensed: SAID[at],
  points: [],
  scenarios: [],
  counterexamples: [],
  paraRange: { start: at, end: at + 1 },
  quote: SAID[at],
  tags: [],
  ...changes,
});

const { log } = createRecordedLog();
type Answer = string | SlotText | Error;
let library: CraftLibrary;
let material: Material | undefined;
let derivedText: string | undefined;
let events: CraftDistillProgressEvent[];
let requests: DistillTextRequest[];
/** By the step that asks. */
let answers: Record<"extract" | "categorise" | "judge", (user: string) => Answer>;
let distillation: ReturnType<typeof createCraftDistillation>;

beforeEach(() => {
  library = openCraftLibrary();
  material = lecture();
  derivedText = SAID.join("\n\n");
  events = [];
  requests = [];
  // The first active term of the library's own vocabulary, so the default filing answer passes the
  // check against the active list.
  const [term] = library.terms.listCraftTerms({ status: "active" });
  answers = {
    // The words before the list are there on purpose: extraction has to find the JSON inside a
    // chatty reply.
    extract: () => `好的：${JSON.stringify(([0, 1, 2, 3] as const).map((at) => claim(at)))}`,
    categorise: () => JSON.stringify({ category: term?.category, termId: term?.termId, confidence: 0.8 }),
    judge: () => '{"dispute":false,"reason":"意思一致"}',
  };
  // Extraction and filing share a slot, so the system prompt is what tells the steps apart.
  const steps: Record<string, keyof typeof answers> = {
    [CLAIM_EXTRACTION_SYSTEM_PROMPT]: "extract",
    [CATEGORIZATION_SYSTEM_PROMPT]: "categorise",
    [DISPUTE_SYSTEM_PROMPT]: "judge",
  };
  distillation = createCraftDistillation({
    craft: library,
    database: library.database,
    materials: {
      // Functions instead of fixed values, so that what a test assigns later, even in the middle
      // of a run, is seen at the next call.
      getMaterialRow: () => material,
      isRegistered: () => material !== undefined,
      readDerivedTextForMaterial: async () => derivedText,
    },
    notify: (event) => events.push(event),
    async generateText(request) {
      requests.push(request);
      const answer = answers[steps[request.system] ?? "extract"](request.user);
      // An Error stands for a call that failed, a plain string for a reply without a finish
      // reason, and a SlotText for a reply that sets its own.
      if (answer instanceof Error) throw answer;
      return typeof answer === "string" ? { text: answer } : answer;
    },
    // Without a model on the provider there is no search for duplicates. That is the state of each
    // test until it calls embedAs.
    resolveEmbeddingModel: () => (library.provider.model ? ({ modelId: library.provider.model } as never) : undefined),
    // Looks up embed at each call, since embedAs replaces it after the distillation has been
    // built.
    embed: (...call) => library.provider.embed(...call),
    log,
  });
});
afterEach(() => library.close());

/**
 * The outcome of the only material in the batch, or undefined when the batch gives none for it.
 */
const run = async () => (await distillation.runCraftDistillBatch([ID]))[0];
const queue = (...ids: string[]) => queueDistillations(ids, { ...library, craftDistillation: distillation, log });
const ledger = () => library.distillLedgers.getCraftDistillLedger(ID);
const cards = () => library.cards.listCraftCards({ sort: "created-desc" });

/** The meaning of a claim as an angle: the cosine of what lies between two of them is their similarity. */
const embedAs = (angles: Record<string, number>) => {
  library.provider.model = "embed-1";
  library.provider.embed = async (_, texts) =>
    texts.map((text) => {
      // A text without an angle lies at a right angle to angle 0, so its similarity to a text
      // placed there is 0.
      const angle = angles[text] ?? Math.PI / 2;
      // Two coordinates carry the angle and 1022 zeros fill the vector up to 1024. Its length is
      // 1, so the cosine depends on the angles alone.
      return [Math.cos(angle), Math.sin(angle), ...Array<number>(1022).fill(0)];
    });
};

it("makes cards of a lecture, joins what says the same and asks about what is close", async () => {
  // Measured against the first claim, the second has cos 0.05, about 0.999, and is joined; the
  // third has 0.9 and raises a question; the fourth has 0 and becomes a card of its own. That
  // gives two new cards, one merge and one review.
  embedAs({ [SAID[0]]: 0, [SAID[1]]: 0.05, [SAID[2]]: Math.acos(0.9) });
  // The judge sees a dispute only when the new claim, which ends the prompt, is the second one. A
  // dispute does not prevent the join: it marks the card and leaves a note on the teaching.
  answers.judge = (user) => JSON.stringify({ dispute: user.endsWith(SAID[1]), reason: "一条说久，一条说短" });
  expect(await run()).toMatchObject({ ok: true, outcome: "done" });

  const stats: Partial<CraftDistillStats> = { claims: 4, anchored: 4, newCards: 2, mergedAuto: 1, mergeReviews: 1 };
  expect(ledger()).toMatchObject({ status: "done", phase: null, error: null, stats: { ...stats, disputes: 1 } });
  expect(events.map(({ status, phase }) => phase ?? status)).toEqual([
    "extracting",
    "categorizing",
    "dedup",
    "landing",
    "done",
  ]);
  const joined = (await cards()).find(({ condensed }) => condensed === SAID[0]);
  expect(library.cards.getCraftCard(joined?.cardId ?? "")).toMatchObject({
    status: "pending_review",
    dispute: true,
    teachings: [
      { author: "老何", originTier: "criticism", note: null, anchor: { chapterIndex: 0, paraStart: 0, paraEnd: 1 } },
      { quote: SAID[1], note: "疑似分歧（LLM 判定）：一条说久，一条说短" },
    ],
  });
  expect(library.vectorOf(joined?.cardId ?? "")).toBeDefined();
  // The third claim has no card yet. It waits in the review with its quote, next to the card it
  // resembles.
  const [review] = library.mergeReviews.listCraftMergeReviews();
  expect(review).toMatchObject({
    existingCardId: joined?.cardId,
    newClaim: { quote: SAID[2] },
    disputeHint: { dispute: false },
  });
  expect(review?.similarity).toBeCloseTo(0.9);
});

it("asks the models again only when the source has changed", async () => {
  // The closest pair has a similarity of cos 0.6, about 0.83, which is too little for a join or a
  // question, so each of the four claims becomes a card.
  embedAs({ [SAID[0]]: 0, [SAID[1]]: 0.6, [SAID[2]]: -0.6 });
  await run();
  const asked = requests.length;
  const first = ledger();
  events = [];

  // A plain batch gives no outcome for an unchanged material. With the slot claimed, the run
  // itself reaches the hash gate and says why it stops. In both cases no event is sent and the
  // ledger stays as it was.
  expect(await run()).toBeUndefined();
  distillation.claimCraftDistillSlot(ID);
  expect(await run()).toMatchObject({ reason: "hash-unchanged" });
  expect([events, ledger()]).toEqual([[], first]);

  // One typo less: only what is no longer said that way waits for another look.
  derivedText = derivedText?.replace(SAID[3], "人物要有对比");
  const stale = async () => (await cards()).filter((card) => card.staleTeachingCount > 0);
  // The source hash is the same and only the derived text differs, so the quotes are checked on
  // the spot and nothing is queued. The ledger then holds the new text's hash, which is why the
  // second call finds nothing changed.
  expect(await queue(ID)).toEqual({ ok: true, queued: [], skipped: [{ materialId: ID, reason: "text-corrected" }] });
  expect(await queue(ID)).toMatchObject({ queued: [], skipped: [{ reason: "hash-unchanged" }] });
  expect(ledger()).toMatchObject({ status: "done", distilledAt: first?.distilledAt, stats: first?.stats });
  expect((await stale()).map(({ condensed }) => condensed)).toEqual([SAID[3]]);
  // The count from the first run still holds: the correction was handled without a model.
  expect(requests).toHaveLength(asked);

  const [{ cardId = "" } = {}] = await stale();
  await library.cards.reviewCraftCard(cardId, "verify");
  // Called without a text, it marks the teachings of all four cards as stale, including the one
  // just verified.
  library.cards.markCraftTeachingsStaleByMaterial(ID);
  expect(await stale()).toHaveLength(4);
  // A verified card can be verified again while a teaching is stale, and that clears the mark.
  // With nothing stale left, the next attempt is refused.
  expect(await library.cards.reviewCraftCard(cardId, "verify")).toMatchObject({
    card: { status: "verified", teachings: [{ stale: false }] },
  });
  expect(await library.cards.reviewCraftCard(cardId, "verify")).toMatchObject({ error: "invalid-state" });

  derivedText = SAID.join("\n\n");
  // A new source hash leads to a full run, unlike the correction above.
  material = lecture({ contentHash: hash("2") });
  await run();
  // What the new version says in the same words is no second teaching, and what the author has settled stays so.
  expect((await cards()).map(({ teachingCount, staleTeachingCount }) => [teachingCount, staleTeachingCount])).toEqual(
    Array(4).fill([1, 0]),
  );
  // The same quote from the new version took the place of the old teaching, as its hash shows, and
  // the card kept its verified status.
  expect(library.cards.getCraftCard(cardId)).toMatchObject({
    status: "verified",
    teachings: [{ materialContentHash: hash("2") }],
  });
});

// The last column counts the model calls. An unusable reply is asked for again in both portions of
// the text, which makes 4; a failed call or a flood of claims ends the run after 1.
it.each<[string, Answer, string, calls?: number]>([
  ["does not answer", new Error("连接中断"), "切条调用失败：连接中断"],
  ["is cut off", { text: "[]", finishReason: "length" }, "切条输出因 token 上限截断", 4],
  ["says nothing", " \n", "切条返回空回复", 4],
  ["answers no list", '{"claims":1}', "切条输出不可解析为 JSON 数组", 4],
  [
    "finds far too much",
    JSON.stringify(Array.from({ length: 300 }, () => claim(0))),
    "切条主张数 201 超过上限 200——为避免静默截断已挂起（材料可能异常，请人工检查）。",
  ],
])("lands nothing when the extracting model %s", async (_, answer, message, calls = 1) => {
  // The long paragraph makes the text too big for one portion, so the extraction has two to ask
  // about.
  derivedText = `${"长".repeat(18_000)}\n\n${derivedText}`;
  answers.extract = () => answer;
  expect(await run()).toMatchObject({ ok: false, reason: "failed" });
  expect(ledger()).toMatchObject({ status: "failed", phase: null, distilledAt: null });
  expect(ledger()?.error).toContain(message);
  // The page hears the same message that stands in the ledger, and the phase is cleared in both.
  expect(events.at(-1)).toMatchObject({ status: "failed", phase: null, error: ledger()?.error });
  expect([requests.length, await cards()]).toEqual([calls, []]);
});

it("asks once more for a portion that it cannot read, and else keeps what the others gave", async () => {
  // The long paragraph comes last here, so the first portion holds all four claims and the second
  // has none to give.
  derivedText = `${SAID.join("\n\n")}\n\n${"长".repeat(18_000)}`;
  const { extract } = answers;
  // Only the corrective second question carries 【注意】, so the first portion succeeds on its second
  // try and the other portion fails twice.
  answers.extract = (user) => (user.includes(SAID[0]) && user.includes("【注意】") ? extract(user) : "抱歉");
  expect(await run()).toMatchObject({ ok: true, outcome: "done" });
  expect(await cards()).toHaveLength(4);
  // The run still counts as done. The portion that was lost is named by its first 20 characters,
  // so the author can find it.
  expect(ledger()?.error).toContain(
    `有 1 段正文，模型两次都没有给出能读的回答，没有成卡（开头是：${"长".repeat(20)}）`,
  );
});

it("makes up for what it could not use when the author asks again, and for nothing else", async () => {
  const unread = "长".repeat(18_000);
  derivedText = `${SAID.join("\n\n")}\n\n${unread}`;
  const { extract, categorise } = answers;
  // Two things are left over from this run: the long portion that was never read, and the third
  // claim, which found no term. Hence four claims but only three cards.
  answers.extract = (user) => (user.includes(unread) ? "抱歉" : extract(user));
  answers.categorise = (user) => (user.includes(`主张：${SAID[2]}`) ? "不知道" : categorise(user));
  await run();
  const first = ledger();
  expect(first?.stats).toMatchObject({ claims: 4, newCards: 3, droppedNoCategory: 1 });

  // A run that the model leaves in the lurch takes nothing away.
  requests = [];
  answers.extract = () => new Error("连接中断");
  expect(await run()).toMatchObject({ ok: false });
  // The failed run in between carries the left-overs on unchanged; otherwise the next run would
  // have nothing to make up for.
  expect(ledger()).toMatchObject({ status: "failed", rest: first?.rest });

  requests = [];
  // The two paragraphs put in front below move the long one from index 4 to 6, so the left-over
  // portion must be found at its new place for this range to hold.
  answers.extract = (user) =>
    user.includes(unread) ? JSON.stringify([claim(0, { paraRange: { start: 6, end: 7 }, quote: "长长" })]) : "[]";
  answers.categorise = categorise;
  // Meanwhile the author has corrected the text, also before what was left over.
  derivedText = `第一讲\n\n开场白\n\n${derivedText.replace(SAID[0], "先压后放")}`;
  // The text has been corrected as well, but with left-overs waiting the material is queued and
  // not merely rechecked.
  expect(await queue(ID)).toMatchObject({ queued: [ID] });
  await expect.poll(() => ledger()?.status).toBe("done");
  // Three requests: one extraction of the long portion and one filing each for the new claim and
  // the one dropped before. None of them shows the paragraph that was already used.
  expect(requests.map(({ user }) => user.includes(SAID[1]))).toEqual([false, false, false]);
  // The counts go on from the first run: 4 claims and 1 make 5, 3 cards and 2 make 5, and the
  // dropped claim no longer counts as dropped.
  expect(ledger()).toMatchObject({ rest: undefined, stats: { claims: 5, newCards: 5, droppedNoCategory: 0 } });
  // Only the first claim's quote was reworded by the correction, so only its card is stale.
  expect((await cards()).filter(({ staleTeachingCount }) => staleTeachingCount > 0)).toHaveLength(1);
  expect(await queue(ID)).toMatchObject({ skipped: [{ reason: "hash-unchanged" }] });
});

it("waits for a model that is left alone once there is something to lose", async () => {
  const { categorise } = answers;
  let asked = 0;
  // The second filing finds the model left alone. The model has answered before, so the run waits
  // out the cooldown and asks again: one extraction, four filings and one repeat make 6 requests.
  answers.categorise = (user) => (asked++ === 1 ? new CircuitOpenError("key", "model", 1) : categorise(user));
  expect(await run()).toMatchObject({ ok: true, outcome: "done" });
  expect([requests.length, (await cards()).length]).toEqual([6, 4]);
});

it("leaves the rest of a batch as it was when the model stays away", async () => {
  const other = "mat-00000000000b";
  // The extraction is answered, so the first refusal is waited out. The repeat is refused as well,
  // with no answer in between, and that ends the run and the batch.
  answers.categorise = () => new CircuitOpenError("key", "model", 1);
  expect(await queue(ID, other)).toMatchObject({ queued: [ID, other] });
  await expect.poll(() => ledger()?.status).toBe("failed");
  expect(ledger()?.error).toContain("后面的材料都没有开始");
  // Both materials can be queued again: the first has failed, and the second has no ledger at all
  // because it was never started.
  expect([ID, other].map((id) => distillation.evaluateCraftDistillGateSync(id).ok)).toEqual([true, true]);
  expect([library.distillLedgers.getCraftDistillLedger(other), await cards()]).toEqual([null, []]);
});

it("says what is missing before it asks a model", async () => {
  // Blank lines and a lone rule give no paragraph, so there is a text but nothing in it to distil.
  derivedText = " \n\n---\n";
  expect(await run()).toMatchObject({ reason: "failed", message: "材料无有效段落（派生 .md 全空白）——不可蒸馏。" });
  // An undefined text means that it could not be read, which has a reason of its own, apart from
  // an empty one.
  derivedText = undefined;
  expect(await run()).toMatchObject({ reason: "missing-derived" });
  expect(ledger()).toMatchObject({ status: "failed", derivedHash: hash("0") });
  // One failure event for each run and no phase before it, since both checks come before the first
  // phase.
  expect([events.map(({ status }) => status), requests]).toEqual([["failed", "failed"], []]);
});

it("keeps only claims that rest on the text", async () => {
  const { counterexamples: _, ...incomplete } = claim(0);
  // Six items, one malformed for want of a field. Of the other five, three find no anchor: an
  // empty range, a range past the fourth paragraph, and a quote pieced together from two
  // paragraphs. A stray space in a quote does no harm. The last item rests on the same quote as
  // the one before it, so two anchored claims make a single card.
  answers.extract = () =>
    JSON.stringify([
      incomplete,
      claim(0, { paraRange: { start: 0, end: 0 } }),
      claim(3, { paraRange: { start: 3, end: 5 } }),
      claim(0, { quote: "先压后扬，压久了读者会走" }),
      claim(0, { quote: "先压 后扬" }),
      claim(0, { condensed: "同一句引文" }),
    ]);
  await run();
  expect(ledger()?.stats).toMatchObject({
    droppedMalformed: 1,
    claims: 5,
    droppedNoAnchor: 3,
    anchored: 2,
    newCards: 1,
  });
  expect(ledger()?.error).toBe("去重不可用（未配置 embedding 模型）——全部按新建卡落库，人审时请留意重复主张");
});

it("files claims under terms that exist, and proposes each new one once", async () => {
  const [old, live] = library.terms.listCraftTerms({ category: "renshe" });
  // The old term is now merged into the live one, but its name can still be proposed by a model
  // that knows it.
  library.terms.mergeCraftTerm(old?.termId ?? "", live?.termId ?? "");
  const propose = (category: string, name: string) =>
    JSON.stringify({ proposedTerm: { category, name }, confidence: 0.5 });
  answers.categorise = (user) => {
    if (user.includes(`主张：${SAID[3]}`)) return propose("renshe", old?.name ?? "");
    // This id is not on the active list, so both tries fail and the claim is dropped.
    if (user.includes(`主张：${SAID[2]}`)) return '{"category":"qingxu","termId":"term-00000000","confidence":1}';
    // Meanwhile another run lands the same term, and the author merges it.
    const termId = library.terms.proposedCraftTermId("qingxu", "先抑后扬");
    // By now the first claim has already proposed this term, so the run holds it as new while the
    // library has it merged away. Both claims must still land under the live term.
    if (user.includes(`主张：${SAID[1]}`)) {
      const term = { termId, category: "qingxu" as const, name: "先抑后扬", status: "active" as const };
      library.terms.insertCraftTerm({ ...term, mergedInto: null, note: null });
      library.terms.mergeCraftTerm(termId, live?.termId ?? "");
    }
    return propose("qingxu", "先抑后扬");
  };
  await run();
  expect((await cards()).map(({ condensed, termId }) => [condensed, termId])).toEqual(
    expect.arrayContaining([SAID[0], SAID[1], SAID[3]].map((condensed) => [condensed, live?.termId])),
  );
  expect(ledger()?.stats).toMatchObject({ droppedNoCategory: 1, newCards: 3 });
  expect(ledger()?.error).toContain(`1 条主张归类失败已丢弃（${SAID[2]}）——词表校准后可重蒸找回；去重不可用`);
  // Index 1 is the corrective question, which has to show the model that it may propose a term.
  const secondTry = requests.filter(({ user }) => user.includes(`主张：${SAID[2]}`))[1];
  expect(secondTry?.user).toContain("proposedTerm");
});

it("lands all or nothing", async () => {
  const existing = library.addCard("旧卡");
  // The fourth claim and the old card share an angle, so the claim is due to be joined to that
  // card.
  embedAs({ 旧卡: 0, [SAID[3]]: 0 });
  await library.cards.reviewCraftCard(existing.cardId, "verify");
  answers.judge = (user) => {
    // The card disappears after the plan has chosen it, so attaching the teaching fails during the
    // landing. The unreadable verdict does not stop the run by itself.
    if (user.includes("旧卡")) library.cards.deleteCraftCardRow(existing.cardId);
    return "没有结论";
  };
  expect(await run()).toMatchObject({ ok: false, reason: "failed" });
  // The other claims needed no old card, yet they leave none behind either: the landing is rolled
  // back as a whole.
  expect(await cards()).toEqual([]);
  expect(ledger()?.error).toBe(`蒸馏异常中断：讲法挂载失败（${existing.cardId}: not-found）——整体回滚`);
});

it.each(["extract", "categorise"] as const)("stops when the author deletes the material during %s", async (step) => {
  // An empty reply would normally be asked for again. The check for deletion before each request
  // prevents that, so the count below stops at the step in which the material went.
  answers[step] = () => {
    material = undefined;
    return "";
  };
  expect(await run()).toMatchObject({ ok: false, reason: "not-found" });
  expect(requests).toHaveLength(step === "extract" ? 1 : 2);
  expect([ledger()?.status, ledger()?.phase, await cards()]).toEqual(["material-deleted", null, []]);
});

it("distils a material once at a time, and lets go of it whatever happens", async () => {
  const skipped = [{ materialId: ID, reason: "already-running" }];
  expect(await queue(ID, ID)).toEqual({ ok: true, queued: [ID], skipped });
  // The queue answers before any model is asked; the run itself goes on in the background.
  expect(requests).toEqual([]);
  const listed = () => distillation.listDistillations().map(({ materialId, status }) => [materialId, status]);
  expect(listed()).toEqual([[ID, "pending"]]);
  // Here ok means that the slot is free again, even though the finished material has not changed.
  await expect.poll(() => distillation.evaluateCraftDistillGateSync(ID).ok).toBe(true);
  expect(listed()).toEqual([[ID, "done"]]);

  material = lecture({ contentHash: hash("2") });
  await queue(ID);
  // Deleted after it was queued: the page still has to hear of a failure, or it would show the
  // material as waiting.
  material = undefined;
  await expect.poll(() => events.at(-1)).toMatchObject({ materialId: ID, status: "failed" });
  material = lecture({ status: "failed" });
  expect(await queue(ID)).toMatchObject({ queued: [], skipped: [{ reason: "not-ready" }] });
});

// Guards against a prompt whose own example the parser would refuse.
it("shows the models replies that it can read", () => {
  const jsonIn = (prompt: string, form: RegExp) => prompt.match(form)?.map(String) ?? [];
  // The pattern is tied to the end of the prompt, so the example list has to be the last thing the
  // model reads.
  const [extracted = ""] = jsonIn(CLAIM_EXTRACTION_SYSTEM_PROMPT, /\[\{"paraRange".*\]$/);
  expect(JSON.parse(extracted)).toHaveLength(1);
  // The global flag collects both examples, one with a known term and one with a proposal, and
  // each goes through the parser that reads real replies.
  const categorised = jsonIn(CATEGORIZATION_SYSTEM_PROMPT, /\{"(category|proposedTerm)".*\}/g);
  expect(categorised.map((reply) => parseCategorizationResponse(reply)?.category)).toEqual(["renshe", "qingxu"]);
});
