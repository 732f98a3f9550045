import { type Adjudication, type EscalateFinding, errorMessage } from "@tessary/shared-contracts";
import { dispatchAdjudicator } from "../adjudication/dispatch-adjudicator";
import { peekSuspensionStreak } from "../batch-writing/suspension";
import { isAuditLoopCapError, isPlanLoopCapError } from "../chapter-chain/loop-cap-errors";
import type { ChainRunOptions, ChainRunSummary } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { type ChapterCall, runChain } from "./chapter-call";

const PLANNER = "brief-compiler-node";
const WRITER = "draft-writer-agent";
const ONWARDS = { resume: { fromSnapshot: true } } as const;

/** As many suspensions of one chapter in a row mean that it will not be written without the author. */
export const HOPELESS_STREAK = 2;

/**
 * How far the tool may go without the author. Told by the run as it first came back: a redo that fails again must not be
 * judged by milder rules.
 */
export interface Leeway {
  isEscalatePause: boolean;
  /** Nobody but the author lets such a text pass. */
  hasBlockFinding: boolean;
  /** The adjudicator's first opinion may be followed, unless something grave stands against it. */
  isTrusting: boolean;
  /** Without an opinion, too, the chapter goes on or is given up. */
  goesOnAlone: boolean;
  isRevisionCapExhausted: boolean;
  isPlanCapExhausted: boolean;
  suspensionStreak: number;
  /** The chapter does not converge. */
  isHardStop: boolean;
}

export interface Escalation {
  /** Of the last run. */
  summary: ChainRunSummary;
  leeway: Leeway;
  plan: Decision;
  route: Decision;
  /** No text is kept. */
  isAbandoned?: true;
}

/** On one of the chain's two loops. */
export interface Decision {
  adjudication?: Adjudication;
  /** What the tool did by itself; the author decides when it is absent. */
  action?: Adjudication["recommendation"];
  /** It went on although the loop had not converged and nobody had advised it. */
  isConservative?: true;
}

/** Decides what the run could not, as far as the author's settings allow. Everything else stays for the author. */
export async function handleEscalation(call: ChapterCall, first: ChainRunSummary): Promise<Escalation> {
  const escalation: Escalation = { summary: first, leeway: measureLeeway(call, first), plan: {}, route: {} };
  // Whoever stopped the turn wants nothing more to happen to the chapter.
  if (call.context.abort.aborted) return escalation;
  const isEscalated = () => escalation.summary.routeDecision?.decision === "escalate_user";
  if (first.planEscalate && escalation.leeway.isEscalatePause && !isEscalated()) await decideOnPlan(call, escalation);
  if (isEscalated()) await decideOnText(call, escalation);
  return escalation;
}

function measureLeeway({ context, episodeId, session, mode }: ChapterCall, summary: ChainRunSummary): Leeway {
  const { status, escalatePause, escalateFindings = [], errors } = summary;
  const isRevisionCapExhausted = errors.some(isAuditLoopCapError);
  const suspensionStreak = peekSuspensionStreak(context.sessionId, episodeId);
  const hasBlockFinding = escalateFindings.some(isBlocking);
  return {
    isEscalatePause: status === "paused" && escalatePause === true,
    hasBlockFinding,
    isTrusting: session?.participationGear === "hands_off" && session.trustAdjudication === true && !hasBlockFinding,
    goesOnAlone: mode === "auto" && session?.hardEscalatePolicy === "auto",
    isRevisionCapExhausted,
    isPlanCapExhausted: errors.some(isPlanLoopCapError),
    suspensionStreak,
    isHardStop: isRevisionCapExhausted || suspensionStreak >= HOPELESS_STREAK,
  };
}

const isBlocking = ({ severity }: EscalateFinding): boolean => severity === "block";

async function decideOnPlan(call: ChapterCall, escalation: Escalation): Promise<void> {
  const { summary, leeway, plan } = escalation;
  const findings = summary.planEscalate?.findings ?? [];
  const isHard = findings.some(({ severity }) => severity === "hard");
  const { isPlanCapExhausted, goesOnAlone, isTrusting } = leeway;

  if (isPlanCapExhausted && goesOnAlone && !isHard) {
    const failure = "hardEscalate=auto plan-cap conservative accept resume failed";
    const hasGoneOn = await goOn(call, escalation, ONWARDS, failure);
    if (hasGoneOn) Object.assign(plan, { action: "accept", isConservative: true } satisfies Decision);
    return;
  }
  plan.adjudication = await adjudicate(call, { ...summary, escalateFindings: findings });
  const isFollowed = isTrusting && !isHard && !(isPlanCapExhausted && !goesOnAlone);
  if (isFollowed) await follow(call, escalation, plan, PLANNER, "plan auto-trust");
}

async function decideOnText(call: ChapterCall, escalation: Escalation): Promise<void> {
  const { summary, leeway, route } = escalation;
  // The text may have been written only after its plan was let through.
  if (summary.escalateFindings?.some(isBlocking)) Object.assign(leeway, { hasBlockFinding: true, isTrusting: false });
  const { isEscalatePause, isHardStop, goesOnAlone, hasBlockFinding, suspensionStreak } = leeway;

  if (isHardStop && goesOnAlone && !hasBlockFinding && isEscalatePause) {
    if (suspensionStreak >= HOPELESS_STREAK || summary.lintUnresolved) {
      escalation.isAbandoned = true;
      return;
    }
    const hasRun = await goOn(call, escalation, ONWARDS, "hardEscalate=auto cap-accept resume failed");
    if (hasRun && hasCompleted(escalation)) route.isConservative = true;
    return;
  }
  route.adjudication = await adjudicate(call, summary);
  if (!leeway.isTrusting || (isHardStop && !goesOnAlone)) return;
  // The author has let this text pass before: it is not written again unasked.
  if (!isEscalatePause && route.adjudication?.recommendation === "revise") return;
  if (route.adjudication) {
    await follow(call, escalation, route, WRITER, "auto-trust");
  } else if (goesOnAlone && isEscalatePause) {
    const failure = "hardEscalate=auto adjudication-null conservative accept resume failed";
    if (!(await goOn(call, escalation, ONWARDS, failure)) || !hasCompleted(escalation)) return;
    route.isConservative = true;
    route.action = "accept";
  }
}

const hasCompleted = ({ summary }: Escalation): boolean => summary.status === "completed";

const adjudicate = ({ brief, context, artifacts }: ChapterCall, summary: Parameters<typeof dispatchAdjudicator>[0]) =>
  dispatchAdjudicator(summary, brief, context, artifacts);

async function follow(
  call: ChapterCall,
  escalation: Escalation,
  decision: Decision,
  redoFrom: string,
  trust: string,
): Promise<void> {
  const { adjudication } = decision;
  if (!adjudication) return;
  const { recommendation: action, analysis: feedback } = adjudication;
  if (action === "accept") {
    const needsRun = escalation.leeway.isEscalatePause;
    if (needsRun && !(await goOn(call, escalation, ONWARDS, `${trust} accept resume failed`))) return;
  } else {
    const redo = { resume: { fromSnapshot: true, redoFrom }, redo: { nodeId: redoFrom, feedback } };
    if (!(await goOn(call, escalation, redo, `${trust} revise redo failed`))) return;
  }
  decision.action = action;
}

/** False when the run failed; what was known before then still holds. A stopped turn does nothing by itself any more. */
async function goOn(
  call: ChapterCall,
  escalation: Escalation,
  options: Pick<ChainRunOptions, "resume" | "redo">,
  failure: string,
): Promise<boolean> {
  if (call.context.abort.aborted) return false;
  try {
    escalation.summary = await runChain(call, options);
    return true;
  } catch (error) {
    const { episodeId } = call;
    logger.warn({ episodeId, err: errorMessage(error) }, `write_chapter: ${failure} → degrade to escalate surface`);
    return false;
  }
}
