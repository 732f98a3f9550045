/*
 * Takes the findings of a job's craft dimensions, has the model condense each into a general
 * claim, and stores the claims as new cards, as further teachings of existing cards, or as merge
 * questions to the author. Candidates go through in batches: a batch is first planned, with all
 * its questions to the model, and then landed in one step. The set of landed teaching ids and the
 * cards made so far are shared by all batches, so later candidates see what earlier ones led to. A
 * batch that fails to land does not stop the others, but the pass then ends as failed and is not
 * marked as complete. One stats object is filled on the way and returned with whatever outcome.
 */
import { batchesOf, cutText, errorMessage, parseDeconMaterialRef } from "@tessary/shared-contracts";
import { teachingIdFor } from "../../craft/cards/new-card";
import type { PlannedCard } from "../../craft/new-claims";
import { craftDimensionsOf } from "../jobs/dimension-choice";
import { sha256DeconContent } from "../jobs/output-hashes";
import { enterPass, type OpenedPass, openBook, type PassForm, stopIfCancelled } from "../pass-frame/open-pass";
import type { PassDeps, PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, letWindowWork, openUnit } from "../pass-frame/run-unit";
import { type Candidate, collectDeconP6Candidates, type FindingsSource, verifyDeconP6Anchors } from "./candidates";
import { condenseClaim } from "./condense-claim";
import { resolveDeconP6TermSelection } from "./find-term";
import { type BatchPlan, type ClaimComparison, landBatch, newBatch, placeClaim } from "./land-batch";

/**
 * This bounds what one failed landing can undo: 60 candidates make a batch of 50 and one of 10,
 * and either can fail alone.
 */
const DECON_P6_BATCH_SIZE = 50;
/**
 * Above this number there is only a log entry. No candidate is cut off.
 */
const LARGE_CANDIDATE_SET = 200;
const LOGGED_CHARACTERS = 40;

const FORM: PassForm = {
  pass: "p6",
  isOneUnit: true,
  announcesUnits: true,
  missing: "——P6 无落卡基面",
  unreadable: "无法锚定落卡基面",
  blank: "不可落卡",
  cutOff: { status: "failed", addition: "——已挂起（不落半程主张）" },
};

/**
 * The steps change this object in place, so a run that is paused or fails still reports the counts
 * it had reached.
 */
const newStats = () => ({
  candidates: 0,
  findingsWithoutHint: 0,
  /** Candidates whose teaching stands on a card, or waits for the author's decision. */
  skippedLanded: 0,
  droppedNoAnchor: 0,
  /** Quotations of candidates that have kept another one. */
  droppedEvidence: 0,
  droppedNoCategory: 0,
  appended: 0,
  mergeReviews: 0,
  /** Also those in place of an appended teaching. */
  newCards: 0,
  /** Cards that were deleted before their new teaching came. */
  appendTargetGone: 0,
  batchesFailed: 0,
  /** No claim was compared with any card. */
  dedupOff: false,
});

interface Run {
  pass: OpenedPass;
  unit: DeconUnit;
  source: FindingsSource;
  /** Teaching ids. */
  landed: Set<string>;
  /**
   * Holds the cards landed in this run besides the model, so that claims of later batches can be
   * compared with them.
   */
  comparison: ClaimComparison;
  stats: ReturnType<typeof newStats>;
}

/** Turns what the job has found of the craft into cards that wait for the author, each with the novel as its source. */
export const runDeconP6: PassRunner = (jobId, deps) => {
  const stats = newStats();
  return resultOf(stats, async () => {
    const entered = enterPass(jobId, deps, FORM);
    const { materialRef, materialContentHash, dimensions } = entered.job;
    if (craftDimensionsOf(dimensions).length === 0) return;
    const materialId = parseDeconMaterialRef(materialRef)?.materialId ?? "";
    const source = { jobId, materialId, materialContentHash };
    const { candidates, findingsWithoutHint } = await collectDeconP6Candidates(deps.records, source);
    Object.assign(stats, { candidates: candidates.length, findingsWithoutHint });
    // Returns before a unit is opened, so a job with nothing to file is done without leaving a
    // state for the pass.
    if (candidates.length === 0) {
      deps.log.info({ jobId }, "decon p6: no craftHint candidates - pass completes without landing");
      return;
    }
    if (candidates.length > LARGE_CANDIDATE_SET) {
      const counts = { candidates: candidates.length, batchSize: DECON_P6_BATCH_SIZE };
      deps.log.info({ jobId, ...counts }, "decon p6: large candidate set - landing in batches (no hard ceiling)");
    }

    // The hash stands for the set of candidates, not for their wording: a finding whose first
    // quotation stays the same leaves it unchanged.
    const outputHash = hashDeconP6Output(candidates.map(({ teachingId }) => teachingId));
    const unit = await openUnit(entered, "all", () => outputHash);
    // No unit means that this very set was completed before. Then every candidate counts as
    // skipped, including those that were dropped at that time.
    if (!unit) {
      stats.skippedLanded = candidates.length;
      return;
    }
    const pass = { ...entered, book: await openBook(entered) };
    const { model, dedupeOff } = deps.craft.newClaims.chooseModel("本次全部新建卡");
    if (dedupeOff) {
      stats.dedupOff = true;
      deps.log.warn({ jobId }, `decon p6: ${dedupeOff}`);
    }
    const comparison = { model, madeCards: new Map<string, PlannedCard>() };
    const landed = findLandedTeachings(deps, source);
    await landAll({ pass, unit, source, landed, comparison, stats }, candidates);
    // Reached only if every batch has landed, because landAll throws otherwise. A failed pass
    // therefore keeps no output hash and goes through its candidates again on the next run.
    unit.store("craft:all", () => outputHash);

    const { droppedNoAnchor, droppedNoCategory, droppedEvidence } = stats;
    if (droppedNoAnchor + droppedNoCategory + droppedEvidence > 0) {
      const warning =
        "decon p6: candidates/evidence dropped (anchor verification / condense failures - counted, not silent)";
      deps.log.warn({ jobId, droppedNoAnchor, droppedNoCategory, droppedEvidence }, warning);
    }
  });
};

/**
 * Sorting makes the hash independent of the order in which the findings were collected. It works
 * on a copy, so the caller's list keeps its order.
 */
export const hashDeconP6Output = (teachingIds: readonly string[]): string =>
  sha256DeconContent(JSON.stringify(teachingIds.toSorted()));

/** What the material teaches already, whoever has found it, and what the author was asked about. */
function findLandedTeachings({ craft }: PassDeps, { materialId, materialContentHash }: FindingsSource): Set<string> {
  // Reviews are listed by their quotations, so the ids are computed here in the same way as for
  // candidates. Otherwise a claim that waits for a decision would be asked about again.
  const quotes = craft.mergeReviews.listReviewedQuotes(materialId, materialContentHash);
  return new Set([
    ...craft.tessaryCraftCardRepository.listCraftTeachingIdsByMaterial(materialId),
    ...quotes.map((quote) => teachingIdFor(materialId, materialContentHash, quote)),
  ]);
}

async function landAll(run: Run, candidates: readonly Candidate[]): Promise<void> {
  const { pass, unit, stats, comparison } = run;
  const { jobId, deps } = pass;
  const batches = batchesOf(candidates, DECON_P6_BATCH_SIZE);
  for (const [at, batch] of batches.entries()) {
    // Planning stays outside the try block: a pause or a failed model call ends the pass, and only
    // a failure to store moves on to the next batch.
    const plan = await planBatch(run, batch, { before: at * DECON_P6_BATCH_SIZE, all: candidates.length });
    // The job may have been cancelled during the last question. Landing follows without an await,
    // so nothing can come in between.
    stopIfCancelled(deps);
    try {
      const counted = landBatch(deps.craft, plan);
      // The counts are added only after the batch has landed, so a batch that was rolled back adds
      // nothing to them.
      stats.appended += counted.appended;
      stats.mergeReviews += counted.mergeReviews;
      stats.newCards += counted.newCards;
      stats.appendTargetGone += counted.appendTargetGone;
      // Cards become comparable for later batches only once they are stored. Registered any
      // earlier, a card that was rolled back could be chosen as the target of a new teaching.
      for (const [cardId, card] of plan.newCards) comparison.madeCards.set(cardId, card);
    } catch (error) {
      stats.batchesFailed += 1;
      const message =
        "decon p6: batch landing failed - batch rolled back (landed batches preserved), continuing next batch";
      deps.log.error({ err: errorMessage(error), jobId, batch: at + 1, candidates: batch.length }, message);
    }
  }
  const { batchesFailed, appended, mergeReviews, newCards } = stats;
  if (batchesFailed === 0) return;
  // For 60 candidates whose first batch fails, the message names 1 of 2 batches and 10 landed
  // claims.
  const landed = appended + mergeReviews + newCards;
  const kept = `已落批次保留——已落 ${landed} 条；重试只重付失败批候选`;
  throw unit.fail(`p6 落库 ${batchesFailed}/${batches.length} 批事务失败（${kept}）`);
}

/** Asks about each candidate that is new. Nothing is written to the cards. */
async function planBatch(
  run: Run,
  candidates: readonly Candidate[],
  counts: { before: number; all: number },
): Promise<BatchPlan> {
  const { pass, unit, source, landed, comparison, stats } = run;
  const { jobId, book, deps } = pass;
  const { tessaryCraftTermRepository: terms } = deps.craft;
  const { name: bookTitle, chapters, provenance } = book.material;
  const activeTerms = terms.listCraftTerms({ status: "active" });
  const plan = newBatch();
  for (const [at, candidate] of candidates.entries()) {
    await letWindowWork(pass);
    unit.checkBoundary();
    // Comes before the checks below, so skipped candidates move the progress on too. The first
    // candidate of the second batch is number 50 + 0 + 1 = 51.
    unit.atQuestion(counts.before + at + 1, counts.all);
    const { teachingId, quote, craftHint } = candidate;
    if (landed.has(teachingId)) {
      stats.skippedLanded += 1;
      continue;
    }
    const insight = cutText(candidate.insight, LOGGED_CHARACTERS, "");
    // The quotations are checked before the model is asked, so a candidate that cannot be anchored
    // costs no question.
    const verified = verifyDeconP6Anchors(candidate, book.blocks, chapters, book.derived);
    if (!verified) {
      stats.droppedNoAnchor += 1;
      const warning =
        "decon p6: candidate dropped for missing anchor (fabricated paraRange or quote) - no-anchor-no-keep discipline";
      deps.log.warn({ jobId, insight }, warning);
      continue;
    }
    stats.droppedEvidence += verified.droppedEvidence;

    // Asked for only now, so a batch whose candidates have all landed or been dropped gets by
    // without a model.
    unit.requireModel();
    unit.begin();
    const condensed = await condenseClaim(unit, { bookTitle, candidate, activeTerms });
    // A dropped candidate is not added to the landed ids, so it gets another try when new findings
    // open the pass again.
    if ("reason" in condensed) {
      stats.droppedNoCategory += 1;
      const warning = "decon p6: claim condense failed - dropping candidate (pass continues)";
      deps.log.warn({ jobId, insight, reason: condensed.reason }, warning);
      continue;
    }
    const { selection, claim, tags, confidence } = condensed;
    const term = resolveDeconP6TermSelection(terms, selection, craftHint?.termHint);
    const { mainAnchor, anchors } = verified;
    // The quotation is the one that gave the teaching id, while the anchor is the first that was
    // verified, so the two can stem from different pieces of evidence. Two verified places make
    // the evidence strong, a single one weak.
    const passage = {
      materialId: source.materialId,
      materialContentHash: source.materialContentHash,
      author: provenance.author,
      quote,
      anchor: mainAnchor,
      originKind: "decon_instance" as const,
      bookTitle,
      evidence: {
        anchors,
        level: anchors.length >= 2 ? ("strong" as const) : ("weak" as const),
        derivedHash: book.hash,
      },
    };
    await placeClaim(plan, { passage, term, claim, tags, confidence }, { comparison, jobId, deps });
    // Marked once the claim is planned, before it is stored. If its batch fails the mark does no
    // harm: ids are unique among the candidates, and the next run reads the landed ones afresh.
    landed.add(teachingId);
  }
  return plan;
}
