/*
 * Runs the craft card pass against a scripted model and a desk whose records and library outlive a
 * single run. A test stores findings as products of the p4 passes, runs the pass, and then looks
 * at its counts, the cards and the number of questions that were asked. The scripted reply repeats
 * the insight of the finding as the condensed claim, so a card can be found again by the insight
 * it came from. The number of questions matters as much as the cards, since it shows which
 * candidates were asked about again. Desk, book, quotations and replies are made anew before each
 * test.
 */
import { type CraftCardCategory, type DeconFindings, withoutWhiteSpace } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  openDeconstructionDesk,
  type ScriptedReply,
} from "../../../../../../../tests/support/deconstruction-desk";
import { sampleNovel } from "../../../../../../../tests/support/sample-project";
import { type Book, openPass } from "../pass-frame/open-pass";
import { runDeconP6 } from "./card-pass";

type Finding = DeconFindings["findings"][number];

let desk: DeconstructionDesk;
let book: Book;
/** Paragraphs by which a finding can be borne out, each with another text. */
let quotable: Finding["evidence"];
/** What the model makes of a finding, by its insight. */
let replies: Record<string, ScriptedReply>;

beforeEach(async () => {
  const novel = sampleNovel({ chapters: 3, charactersPerChapter: 4000 });
  desk = await openDeconstructionDesk({ novel, tier: "fine", dimensions: ["qingxu", "fubi"] });
  book = (await openPass(desk.jobId, desk.deps, { pass: "p4", unreadable: "" })).book;
  const texts = book.blocks.map(({ start, end }) => book.derived.slice(start, end));
  // A teaching id is made from the quotation, so two findings that quote the same text would fold
  // into one candidate. Only the first of several equal paragraphs is therefore kept, and only if
  // it has more than 12 characters.
  quotable = texts.flatMap((quote, start) =>
    quote.length > 12 && texts.indexOf(quote) === start ? { paraRange: { start, end: start + 1 }, quote } : [],
  );
  replies = {};
  // The prompt carries the insight on a line of its own after "结论：", and that line selects the
  // reply. An insight without an entry in the replies gets a usable claim.
  desk.answer = ({ user }) => {
    const insight = /^结论：(.*)$/m.exec(user)?.[1] ?? "";
    return replies[insight] ?? claim(insight);
  };
});
afterEach(() => desk.close());

/**
 * The second argument decides how the claim is filed. By default it proposes a term "小物件" that no
 * active list contains, and it names no confidence, so cards get the default of 0.5.
 */
const claim = (condensed: string, filed: object = { proposedTerm: { category: "fubi", name: "小物件" } }) =>
  JSON.stringify({ condensed, points: ["先写"], scenarios: [], counterexamples: [], tags: ["道具"], ...filed });
const place = (at: number) => quotable[at] ?? { paraRange: { start: 0, end: 0 }, quote: "" };
const finding = (insight: string, at: number, changes: Partial<Finding> = {}): Finding => ({
  insight,
  elaboration: "读者没有留意，所以后来才惊。",
  evidence: [place(at)],
  craftHint: { termHint: "先当玩具后当钥匙" },
  ...changes,
});
/**
 * Writing the same pass and unit again would address the same product, so a test that adds
 * findings later stores them under another unit, such as "ch:1".
 */
const store = (pass: string, findings: Finding[], unit = "ch:0") => {
  const row = { jobId: desk.jobId, pass, unit, payload: { findings, synthesis: "" }, updatedAt: "2031-01-01" };
  expect(desk.records.upsertDeconProduct(row)).toBe(true);
};
/**
 * Each run gets new deps but works on the same records and library, so a second run meets what the
 * first has stored.
 */
const run = () => runDeconP6(desk.jobId, desk.newDeps());
const state = () => desk.records.getDeconPassState(desk.jobId, "p6", "all")?.status;
const cards = async () => {
  const listed = await desk.library.cards.listCraftCards({ sort: "created-desc" });
  return listed.flatMap(({ cardId }) => desk.library.cards.getCraftCard(cardId) ?? []);
};
const cardOf = async (condensed: string) =>
  (await cards()).find(({ claim: { condensed: said } }) => said === condensed);

/** The meaning of a claim as an angle: the cosine of what lies between two of them is their similarity. */
const embedAs = (angles: Record<string, number>) => {
  desk.library.provider.model = "embed-1";
  // Cosine and sine fill the first two of 1024 places and the rest are zero, so the vector has
  // length 1 and the angle alone decides. A text without an angle gets 1.5, whose cosine to angle
  // 0 is about 0.07, far from any match.
  desk.library.provider.embed = async (_, texts) =>
    texts.map((text) => [Math.cos(angles[text] ?? 1.5), Math.sin(angles[text] ?? 1.5), ...Array<number>(1022).fill(0)]);
};

test("makes cards of findings, joins what says the same, asks about what is close, and pays once", async () => {
  // Measured against 甲, 乙 has the similarity cos 0.1 = 0.995 and is appended to its card, while 丙
  // has 0.9 and becomes a question to the author.
  embedAs({ 甲: 0, 乙: 0.1, 丙: Math.acos(0.9) });
  // The same quotation with other white space must give the same teaching id, so "同一处" folds into
  // 甲 and is not counted as a candidate.
  const spaced = { ...place(0), quote: ` ${place(0).quote.replace("，", "，\n")}` };
  store("p4:fubi", [finding("甲", 0, { evidence: [place(0), place(5)] }), finding("乙", 1)]);
  store("p4:qingxu", [
    finding("同一处", 9, { evidence: [spaced] }),
    finding("丙", 2, { evidence: [{ ...place(2), quote: "书里没有这一句" }, place(3)] }),
    finding("丁", 4, { evidence: [{ paraRange: { start: 1, end: 99_999 }, quote: place(4).quote }] }),
    finding("不成卡", 6, { craftHint: null }),
  ]);
  // Six findings give four candidates: one is folded and one has no hint. 丁 cites paragraphs
  // beyond the end of the book and loses its only anchor. 丙 loses one quotation and keeps the
  // other.
  const counts = { candidates: 4, findingsWithoutHint: 1, droppedNoAnchor: 1, droppedEvidence: 1, dedupOff: false };
  expect(await run()).toMatchObject({
    status: "done",
    stats: { ...counts, newCards: 1, appended: 1, mergeReviews: 1, skippedLanded: 0 },
  });

  const { materialContentHash, derivedHash } = desk.job();
  const source = { materialContentHash, originKind: "decon_instance", bookTitle: "小说" };
  const [card, ...others] = await cards();
  expect(others).toEqual([]);
  expect(card).toMatchObject({ status: "pending_review", claim: { condensed: "甲" }, confidence: 0.5 });
  expect(card?.teachings).toMatchObject([
    { ...source, quote: place(0).quote, note: null, evidence: { level: "strong", derivedHash } },
    { ...source, quote: place(1).quote, note: "拆书落卡：相似度 0.995 自动挂候选（来源《小说》拆书）" },
  ]);
  const [review] = desk.library.mergeReviews.listCraftMergeReviews();
  expect(review).toMatchObject({ existingCardId: card?.cardId, newClaim: { quote: "书里没有这一句", ...source } });
  // The claim keeps its first quotation, from which its id was made, although the anchor comes
  // from the second one, the first that could be verified.
  expect(review?.newClaim.anchor.paraStart).toBe(place(3).paraRange.start);
  expect(review).not.toHaveProperty("disputeHint");
  const term = desk.library.terms.findCraftTermByName("fubi", "小物件");
  expect([term?.status, term?.termId]).toEqual(["pending", card?.termId]);

  // 丁 was dropped before the model was asked, hence three questions for four candidates.
  expect(desk.questions).toHaveLength(3);
  // With unchanged candidates the whole pass is skipped, so all four count, even 丁, which never
  // became a card.
  expect(await run()).toMatchObject({ status: "done", stats: { skippedLanded: 4 } });
  store("p4:fubi", [finding("戊", 7)], "ch:1");
  // The new finding opens the pass again. Now the candidates are looked at one by one: 甲, 乙 and 丙
  // are skipped, 丁 is dropped again, and only 戊 costs a question.
  expect(await run()).toMatchObject({ status: "done", stats: { skippedLanded: 3, newCards: 1 } });
  expect(desk.questions).toHaveLength(4);
});

test("without an embedding model all claims become cards, under a term that somebody else has made meanwhile", async () => {
  const { terms } = desk.library;
  store("p4:fubi", [finding("甲", 0), finding("乙", 1)]);
  const [active] = terms.listCraftTerms({ status: "active" });
  const reply = claim("乙");
  desk.answer = (_, count) => {
    if (count === 0) return claim("甲");
    // This happens during the second question, when 甲 has already been planned with a pending term
    // of the same name. Landing has to notice the stored term and follow its merge to the active
    // one.
    const termId = "term-0000000a";
    const own = { category: "fubi" as CraftCardCategory, name: "小物件", note: null };
    terms.insertCraftTerm({ ...own, termId, status: "merged", mergedInto: active?.termId ?? "" });
    return reply;
  };
  expect(await run()).toMatchObject({ status: "done", stats: { newCards: 2, dedupOff: true } });
  expect((await cards()).map(({ termId, category }) => [termId, category])).toEqual(
    Array(2).fill([active?.termId, active?.category]),
  );
  expect(desk.logged.map(({ msg }) => msg)).toContain(
    "decon p6: 去重不可用（未配置 embedding 模型）——本次全部新建卡，人审时请留意重复主张",
  );
});

test("a batch that cannot be stored leaves nothing, and is not paid for again", async () => {
  const all = Array.from({ length: 60 }, (_, at) => finding(`${at}`, at));
  // Guards the test itself: with fewer than 60 distinct quotations some findings would fold, and
  // the counts below would mean something else.
  expect(new Set(all.map(({ evidence }) => withoutWhiteSpace(evidence[0]?.quote ?? ""))).size).toBe(60);
  store("p4:fubi", all);
  const db = desk.library.database.getDb();
  // Finding 7 is in the first batch of 50, so its failure rolls back 49 others too, while the
  // second batch of 10 still lands.
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON tessary_craft_card WHEN NEW.title = '7'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  const message = "p6 落库 1/2 批事务失败（已落批次保留——已落 10 条；重试只重付失败批候选）";
  expect(await run()).toMatchObject({ status: "failed", message, stats: { batchesFailed: 1, newCards: 10 } });
  expect([(await cards()).length, state()]).toEqual([10, "failed"]);

  db.exec("DROP TRIGGER full");
  await desk.restart();
  expect(await run()).toMatchObject({ status: "done", stats: { skippedLanded: 10, newCards: 50 } });
  // Still 60 questions in all: the 50 answers of the failed batch are used again, even after a
  // restart.
  expect([(await cards()).length, desk.questions.length]).toEqual([60, 60]);
});

test("a pause keeps the batches that are stored", async () => {
  store(
    "p4:fubi",
    Array.from({ length: 60 }, (_, at) => finding(`${at}`, at)),
  );
  desk.answer = ({ user }, count) => {
    // Counting starts at 0, so the pause comes during the 53rd question, the third of the second
    // batch. The first batch has landed by then, and no 54th question follows.
    if (count === 52) desk.jobs.transitionDeconJob(desk.jobId, "pause");
    return claim(/^结论：(.*)$/m.exec(user)?.[1] ?? "");
  };
  expect(await run()).toMatchObject({ status: "paused", stats: { newCards: 50 } });
  expect([(await cards()).length, state(), desk.questions.length]).toEqual([50, "pending", 53]);
});

test("nothing is stored for a pipeline that was cancelled during its last call", async () => {
  store("p4:fubi", [finding("甲", 0)]);
  desk.answer = () => {
    // The only answer still arrives, so the cancellation has to be noticed between planning and
    // landing. The run then rejects instead of returning a result.
    desk.isCancelled = true;
    return claim("甲");
  };
  await expect(run()).rejects.toThrow("拆解会话被取消");
  expect(await cards()).toEqual([]);
});

test("a card that the author deletes before its new teaching comes is replaced", async () => {
  embedAs({ 旧: 0, 甲: 0, 乙: 0.01 });
  const embedding = await desk.library.cards.embedClaimCondensed("旧");
  const old = desk.library.addCard("旧");
  desk.library.cards.deleteCraftCardRow(old.cardId);
  // The card is inserted again together with its vector, so that new claims can be compared with
  // it.
  desk.library.cards.insertCraftCardRowSync(old, embedding);
  store("p4:fubi", [finding("甲", 0), finding("乙", 1)]);
  desk.answer = ({ user }, count) => {
    // 甲 is already planned as a teaching of the old card when that card disappears, so landing has
    // to turn it into a new card. 乙 is placed after the deletion and has no target to lose.
    if (count === 1) desk.library.cards.deleteCraftCardRow(old.cardId);
    return claim(/^结论：(.*)$/m.exec(user)?.[1] ?? "");
  };
  expect(await run()).toMatchObject({ status: "done", stats: { newCards: 2, appended: 0, appendTargetGone: 1 } });
  expect((await cardOf("甲"))?.teachings[0]?.note).toBe(
    "拆书落卡：目标卡在落库前已被删除，降级转新建卡（来源《小说》拆书）",
  );
});

test("a finding of which the model makes nothing is dropped, a call that fails ends the pass", async () => {
  store("p4:fubi", [finding("甲", 0), finding("乙", 1)]);
  replies.甲 = { text: " ", finishReason: "stop" };
  expect(await run()).toMatchObject({ status: "done", stats: { droppedNoCategory: 1, newCards: 1 } });
  // 甲 is asked about twice because its blank reply is given a second chance, and 乙 once.
  expect(desk.questions).toHaveLength(3);
  expect(desk.questions[1]?.user).toMatch(/\n\n上一次的输出不能用：/);

  store("p4:fubi", [finding("丙", 2)], "ch:1");
  // A reply cut off at the token limit is not treated like an empty one: it fails the pass instead
  // of dropping the candidate.
  replies.丙 = { text: "{", finishReason: "length" };
  expect(await run()).toMatchObject({
    status: "failed",
    message: "p6 落卡整理输出因 token 上限截断（finishReason=length，已升帽重试一次仍截断）——已挂起（不落半程主张）",
  });
});

test("a job without anything to file is done at once", async () => {
  store("p4:fubi", [finding("甲", 0, { craftHint: null })]);
  expect(await run()).toMatchObject({ status: "done", stats: { findingsWithoutHint: 1 } });
  // The pass returns before it opens its unit, so there is neither a state nor an event.
  expect([state(), desk.events]).toEqual([undefined, []]);
});
