/*
 * Makes the dictionary of names for a novel and stores it as a single unit of work. Candidates are
 * taken from the text in a text thread, a model picks the real entities out of them in batches,
 * and the entries of all batches are stored together. If a batch fails, the error leaves before
 * the store, so there is no dictionary with only some of the batches. A dictionary that is already
 * there ends the pass early.
 */
import {
  batchesOf,
  DECON_PASS_UNIT_ALL,
  type DeconDictionary,
  type DeconDictionaryEntry,
} from "@tessary/shared-contracts";
import { hashDeconDictionaryOutput } from "../jobs/output-hashes";
import { askInBatches } from "../pass-frame/ask-in-batches";
import { askTwice } from "../pass-frame/ask-twice";
import { openPass, type PassForm } from "../pass-frame/open-pass";
import type { PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, openUnit } from "../pass-frame/run-unit";
import {
  buildDeconDictionaryUserPrompt,
  DECON_P1A_SYSTEM_PROMPT,
  parseDeconDictionaryClassifyResponse,
  REJECTED_CLASSIFICATION,
} from "./dictionary-prompt";
import { type NameCandidate, nameCandidatesJob } from "./name-candidates";

export const DECON_P1A_CANDIDATE_BUDGET = 300;
/**
 * 250 candidates make three questions, of 100, 100 and 50 names.
 */
const DECON_P1A_CLASSIFY_BATCH_SIZE = 100;
const DECON_P1A_CLASSIFY_MAX_TOKENS = 4096;

const FORM: PassForm = {
  pass: "p1a",
  isOneUnit: true,
  unreadable: "无法锚定词典基面",
  cutOff: { status: "failed", addition: "——已挂起，不落半程词典" },
};

/** Finds the names of a novel, so that every chapter is read with the same spelling of them. */
export const runDeconP1a: PassRunner = (jobId, deps) => {
  const stats = { candidateCount: 0, truncatedCandidates: 0, classifyAttempts: 0 };
  return resultOf(stats, async () => {
    const pass = await openPass(jobId, deps, FORM);
    const { materialRef, derivedHash } = pass.job;
    const stored = deps.records.getDeconDictionary(materialRef, derivedHash);
    const unit = await openUnit(pass, DECON_PASS_UNIT_ALL, () =>
      stored ? hashDeconDictionaryOutput(stored) : undefined,
    );
    if (!unit) {
      // No candidates are searched for in this case, so the figure reported is the number of
      // stored entries.
      stats.candidateCount = stored?.entries.length ?? 0;
      return;
    }
    unit.requireModel();
    const { candidates, truncated } = await deps.textThreads.run(nameCandidatesJob, {
      text: pass.book.shared,
      maxCandidates: DECON_P1A_CANDIDATE_BUDGET,
    });
    stats.candidateCount = candidates.length;
    stats.truncatedCandidates = truncated;

    let entries: DeconDictionaryEntry[] = [];
    // Without candidates no question is asked, but the empty dictionary is still stored below. The
    // chapter pass needs that: it goes on with an empty dictionary and stops at a missing one.
    if (candidates.length > 0) {
      unit.begin();
      try {
        entries = await classify(unit, candidates);
      } finally {
        // Set in a finally block so that a failed run also reports how often the model was asked.
        stats.classifyAttempts = unit.caller.attempts;
      }
    }
    landDictionary(unit, { materialRef, derivedHash, entries });
    if (truncated > 0) {
      const warning =
        "decon p1a: candidates truncated to budget (top-N by frequency) - lower-value recall loss reported honestly";
      deps.log.warn({ jobId, truncated }, warning);
    }
  });
};

async function classify(unit: DeconUnit, candidates: readonly NameCandidate[]): Promise<DeconDictionaryEntry[]> {
  // Holds the names of all batches: a reply is checked against every candidate of the novel, not
  // just those in its own question.
  const names = new Set(candidates.map(({ name }) => name));
  const batches = batchesOf(candidates, DECON_P1A_CLASSIFY_BATCH_SIZE);
  const replies = await askInBatches(unit, batches, async (batch) => {
    const answer = await askTwice(unit, {
      slot: "extraction",
      system: DECON_P1A_SYSTEM_PROMPT,
      user: buildDeconDictionaryUserPrompt(batch),
      maxTokens: DECON_P1A_CLASSIFY_MAX_TOKENS,
      label: "词典分类",
      repeats: "anything",
      parse: (reply) => parseDeconDictionaryClassifyResponse(reply, names),
      correction: REJECTED_CLASSIFICATION,
      rejected: "词典分类两次整体拒收（候选外名字或坏形状——约束式校验失败），不硬给词典",
      warning: "decon p1a: classify response rejected (out-of-candidate or malformed) - retrying once",
    });
    // Reached when no usable answer came of asking. Throwing ends the whole pass, and the replies
    // of earlier batches do not get into the records.
    if (!answer.ok) throw unit.endOn(answer);
    return answer.reply;
  });
  return replies.flat();
}

function landDictionary(unit: DeconUnit, dictionary: DeconDictionary): void {
  // Writing and hashing the same object keeps the hash in step with the stored entries.
  unit.store("dictionary:all", () => {
    unit.pass.deps.records.upsertDeconDictionary(dictionary);
    return hashDeconDictionaryOutput(dictionary);
  });
}
