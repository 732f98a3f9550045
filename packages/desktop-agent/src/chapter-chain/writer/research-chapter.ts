/*
 * Brings a chapter from no research to a brief that may be written from, or to a reason to stop. A
 * verified brief from an earlier run is used at once, one left unchecked goes straight to the
 * check, and otherwise the writer researches anew. Check and follow-up then alternate until the
 * brief passes, needs the author or runs out of rounds. Brief and conversation move on together,
 * and the record is saved along the way so that a later run can tell how far this one came.
 */
import type {
  ResearchBrief,
  ResearchBriefDeviation,
  ResearchSuspension,
  SessionMessage,
} from "@tessary/shared-contracts";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import { logger } from "../../runs/logger";
import { promptMessage } from "../ask-for-json";
import { applyEscalateBelt, type VerificationOutcome } from "./escalate-belt";
import {
  briefRetryPrompt,
  buildPhase1Prompt,
  gapFollowUpPrompt,
  reusedBriefPrompt,
  uncheckedBriefPrompt,
} from "./phase-prompts";
import { tryParseBrief } from "./phases";
import type { ResearchRecord } from "./research-record";
import type { AskWriter } from "./writer-loops";

/** How often the research of one run is checked. */
export const WRITER_MAX_VERIFY_ROUNDS = 3;

export interface VerifierInput {
  brief: ResearchBrief;
  episodeId?: string;
  /** The chapter card. */
  chapterBrief: unknown;
  sceneGraph: unknown;
  episodeOutlines: unknown;
  assetCards?: unknown;
  approvedDeviations?: readonly ResearchBriefDeviation[];
}

/** Says whether the research is good enough to write from. */
export type ResearchVerifier = (input: VerifierInput) => Promise<VerificationOutcome>;

/**
 * Passes whatever it is given; contradictions and unapproved deviations in the brief still
 * escalate, since checkResearch applies the belt afterwards.
 */
export const NOOP_WRITER_VERIFIER: ResearchVerifier = async () => ({ kind: "pass" });

export interface ResearchDesk {
  run: RunSnapshot;
  ask: AskWriter;
  record: ResearchRecord;
  verifier: ResearchVerifier;
}

/**
 * Suspended waits for a decision by the author; degraded means that no readable brief was
 * obtained.
 */
export type ResearchEnd =
  | ({ kind: "ready" } & Research)
  | { kind: "suspended"; suspension: ResearchSuspension }
  | { kind: "degraded"; reason: string };

interface Research {
  brief: ResearchBrief;
  /** The writing goes on from here. */
  conversation: SessionMessage[];
}

/** Finds out what the chapter needs, unless an earlier run has, and has it checked by somebody else. */
export async function researchChapter(desk: ResearchDesk): Promise<ResearchEnd> {
  const { ask, record } = desk;
  const { former, approvedDeviations } = record;
  // Tested before verifyDegraded: a verified brief needs neither a model reply nor a check.
  if (former?.verified) {
    const { brief, verdict } = former;
    record.begin({ brief, reused: true, verified: true, verdict });
    return { kind: "ready", brief, conversation: [promptMessage(reusedBriefPrompt(brief))] };
  }
  if (former?.verifyDegraded) {
    const { brief, verdict } = former;
    record.begin({ brief, reused: true, verifyDegraded: true, verdict });
    // Starts at 0 because this run has spent no replies on research yet.
    return haveResearchChecked(desk, { brief, conversation: [promptMessage(uncheckedBriefPrompt(brief))] }, 0);
  }
  const selfCheck = await ask("research", {
    firstPrompt: buildPhase1Prompt(approvedDeviations),
    retryPrompt: briefRetryPrompt,
    parse: tryParseBrief,
  });
  if (!selfCheck.ok) {
    const isBroken = selfCheck.kind === "consecutive_errors";
    return { kind: "degraded", reason: isBroken ? "research_consecutive_errors" : "research_brief_parse_failed" };
  }
  const { value: brief, messages: conversation, rounds } = selfCheck;
  // Saved before the check, with neither of the marks that are tested above. A former record in
  // that state leads to fresh research.
  await record.save({ brief, verified: false });
  record.begin({ brief, rounds });
  return haveResearchChecked(desk, { brief, conversation }, rounds);
}

async function haveResearchChecked(desk: ResearchDesk, research: Research, spentRounds: number): Promise<ResearchEnd> {
  const { ask, record } = desk;
  let { brief, conversation } = research;
  let rounds = spentRounds;
  let outcome = await checkResearch(desk, brief);
  // Counts checks, not follow-ups: with a limit of 3 there are at most two searches for gaps
  // between them.
  let verifyRounds = 1;
  while (outcome.kind === "gaps" && verifyRounds < WRITER_MAX_VERIFY_ROUNDS) {
    const followUp = await ask("research", {
      firstPrompt: gapFollowUpPrompt(outcome.verdict?.gaps ?? []),
      retryPrompt: briefRetryPrompt,
      priorMessages: conversation,
      parse: tryParseBrief,
    });
    // The outcome still says gaps, so a failed follow-up ends in a suspension with the brief and
    // verdict from before it.
    if (!followUp.ok) break;
    // Both are replaced together. The next follow-up must continue from the conversation in which
    // this brief was given.
    ({ value: brief, messages: conversation } = followUp);
    rounds += followUp.rounds;
    // The verdict saved here is the one that asked for the follow-up; the new brief has not been
    // judged yet.
    await record.save({ brief, verified: false, verdict: outcome.verdict });
    record.note({ brief, rounds, verifyRounds });
    outcome = await checkResearch(desk, brief);
    verifyRounds++;
  }

  const { verdict } = outcome;
  record.note({ verifyRounds, verdict });
  // Left here are gaps, after the last check or a failed follow-up, and escalate, which ends the
  // loop at once.
  if (outcome.kind !== "pass") {
    const suspension = suspensionOf(outcome, brief, verifyRounds);
    record.note({ suspended: suspension });
    await record.save({ brief, verified: false, verdict, suspension });
    return { kind: "suspended", suspension };
  }
  // A degraded pass lets the writing begin but is never saved as verified, so the next run takes
  // the branch for unchecked briefs.
  if (outcome.degraded) {
    logger.warn({ runId: desk.run.runId }, "writer-node: research used unchecked → the next run has it checked");
    record.note({ verifyDegraded: true });
    await record.save({ brief, verified: false, verifyDegraded: true, verdict });
  } else {
    record.note({ verified: true });
    await record.save({ brief, verified: true, verdict });
  }
  return { kind: "ready", brief, conversation };
}

async function checkResearch({ run, record, verifier }: ResearchDesk, brief: ResearchBrief) {
  const { chapter_brief, scene_graph, episode_outlines, asset_cards } = run.artifacts;
  const { episodeId, approvedDeviations } = record;
  const outcome = await verifier({
    brief,
    episodeId,
    chapterBrief: chapter_brief,
    sceneGraph: scene_graph,
    episodeOutlines: episode_outlines,
    assetCards: asset_cards,
    approvedDeviations,
  });
  // Keeps the verdict as the verifier gave it, before the belt is applied. The caller saves once
  // more with the final state.
  await record.save({ brief, verified: false, verdict: outcome.verdict });
  // Applying the belt to an outcome that already went through it changes nothing, because an
  // escalation is returned as it is.
  return applyEscalateBelt(brief, outcome, approvedDeviations);
}

/** What the author is asked to decide. */
function suspensionOf(
  { kind, verdict }: VerificationOutcome,
  { issues, deviations }: ResearchBrief,
  rounds: number,
): ResearchSuspension {
  if (kind === "gaps") return { kind: "verify_exhausted", rounds, gaps: verdict?.gaps ?? [] };
  // May be empty: an unapproved deviation or the verdict alone can be the cause. The deviations
  // are passed on in full, approved ones included.
  const contradictions = issues.filter(({ severity }) => severity === "contradiction");
  return {
    kind: "research_contradiction",
    rounds,
    evidence: { contradictions, deviations, ...(verdict && { verdict }) },
  };
}
