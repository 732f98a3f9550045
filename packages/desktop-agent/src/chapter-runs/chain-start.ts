import { givenFields, isFilledText, isRecord, listOf, recordOf } from "@tessary/shared-contracts";
import type { ChainRunOptions, ChapterChain, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";

/** The revision optimizer leaves it when it failed. */
export const OPTIMIZER_FAILED_KEY = "optimizer_failed";

const DRAFT_WRITER = "draft-writer-agent";
const PLANNER = "brief-compiler-node";
const REVISION_GUARD = "revision-guard-agent";

/** Set once the author was asked about a text that had been escalated before. Travels with the artifacts. */
export const SUPPLEMENTED_KEY = "final_checkpoint_supplemented";

export interface ChainStart {
  artifacts: Readonly<Record<string, unknown>>;
  /**
   * Absent at the head of the chain. The chain skips these nodes only up to the first one missing: taking a node out
   * runs the chain again from there.
   */
  completedNodes?: readonly string[];
}

export function goesOnWithStoredRun({ resume, redo }: ChainRunOptions): boolean {
  return resume?.fromSnapshot === true || redo !== undefined;
}

/** Where a call of the chapter chain begins: at the head, or in a stored run as far as that one still holds. */
export function prepareChainStart(
  chain: Pick<ChapterChain, "applyEditedDraft">,
  options: ChainRunOptions,
  initialArtifacts: ChainStart["artifacts"],
  latestRun: RunSnapshot | undefined,
): ChainStart {
  const stored = goesOnWithStoredRun(options) ? usableRun(options.resume?.run ?? latestRun) : undefined;
  const redo = stored ? options.redo : withoutDraft(options.redo);
  const start = {
    artifacts: revisedArtifacts(chain, { ...options, redo }, stored?.artifacts ?? initialArtifacts),
    completedNodes: stored && nodesStillDone(options, stored),
  };
  return withSuspensionLifted(start, redo !== undefined);
}

function usableRun(run: RunSnapshot | undefined): RunSnapshot | undefined {
  if (!Array.isArray(run?.completedNodes) || !isRecord(run.artifacts)) {
    logger.warn("chapter chain resume: chainSnapshot missing/invalid → degrade to from-head run");
    return undefined;
  }
  logger.info({ runId: run.runId, completedNodes: run.completedNodes }, "chapter chain goes on with its stored run");
  return run;
}

/** Without an earlier draft there is no passage to revise and none to let through. */
function withoutDraft(redo: ChainRunOptions["redo"]): ChainRunOptions["redo"] {
  if (redo?.revisionIntent) logger.warn("chapter chain resume: no stored draft → revision intent dropped");
  return redo && { nodeId: redo.nodeId, feedback: redo.feedback };
}

function nodesStillDone({ resume, redo }: ChainRunOptions, { completedNodes, pendingNodes }: RunSnapshot): string[] {
  const again = new Set([resume?.redoFrom, redo?.nodeId, ...(redo?.loopNodes ?? [])].filter((id) => id !== undefined));
  const unknown = [...again].filter((id) => !completedNodes.includes(id));
  if (unknown.length > 0) logger.warn({ unknown }, "chapter chain redo: nodes were not completed → nothing to undo");
  // The revised passage takes its place in the text there.
  if (redo?.revisionIntent || redo?.guardOverride) again.add(REVISION_GUARD);
  return completedNodes.filter((id) => !again.has(id) && !pendingNodes.includes(id));
}

/** A redo answers for the run's earlier findings and directives: what is left of them would steer the new text. */
function revisedArtifacts(
  chain: Pick<ChapterChain, "applyEditedDraft">,
  { resume, redo }: ChainRunOptions,
  former: ChainStart["artifacts"],
): Record<string, unknown> {
  const artifacts = { ...former };
  if (redo || resume?.redoFrom) {
    delete artifacts["review.latest"];
    delete artifacts[OPTIMIZER_FAILED_KEY];
    // It let one passage through, not those that come later.
    delete artifacts.revision_guard_override;
    delete artifacts.revision_feedback;
    delete artifacts[SUPPLEMENTED_KEY];
    if (!redo?.guardOverride) delete artifacts.revision_intent;
  }
  const { nodeId, feedback, revisionIntent, guardOverride } = redo ?? {};
  if (nodeId === PLANNER && feedback) artifacts.plan_review = withAuthorsNotes(artifacts.plan_review, feedback);
  Object.assign(
    artifacts,
    givenFields({
      revision_feedback: nodeId === DRAFT_WRITER && !revisionIntent ? feedbackOn(artifacts, feedback) : undefined,
      revision_intent: revisionIntent,
      revision_guard_override: guardOverride,
    }),
  );
  return resume?.editedDraft?.trim() ? chain.applyEditedDraft(artifacts, resume.editedDraft) : artifacts;
}

/** The compiler carries the hard findings of a review that sends the plan back into the next one. */
function withAuthorsNotes(review: unknown, notes: string): object {
  const { findings } = recordOf(review) ?? {};
  const finding = { dimension: "作者意见", severity: "hard", grounding: "作者看过这份计划", note: notes };
  return { ...recordOf(review), verdict: "revise", summary: notes, findings: [finding, ...listOf(findings)] };
}

function feedbackOn({ "draft.initial": draft }: ChainStart["artifacts"], feedback?: string): string | undefined {
  const { text, isCorrected } = recordOf(draft) ?? {};
  if (isCorrected !== true || !isFilledText(text)) return feedback;
  return [feedback, withAuthorsWords(text)].filter(isFilledText).join("\n\n");
}

/** The next text is written without sight of the one that the author has corrected, so their own words go along. */
export const withAuthorsWords = (text: string): string =>
  `作者亲手改过上一稿。没有要求改的地方，保留作者的字句：\n${text}`;

/**
 * A check of the research can suspend the writer, which then counts as done but has left no text. To go on means to
 * research and write again, without the old mark.
 */
function withSuspensionLifted(start: ChainStart, isRedo: boolean): ChainStart {
  const { suspended, ...research } = recordOf(start.artifacts.research_brief) ?? {};
  if (!suspended) return start;
  let { completedNodes } = start;
  if (completedNodes?.includes(DRAFT_WRITER)) {
    if (isRedo) return start;
    logger.warn("chapter chain resume: the writer was suspended → it researches and writes again");
    completedNodes = completedNodes.filter((id) => id !== DRAFT_WRITER);
  }
  return { artifacts: { ...start.artifacts, research_brief: research }, completedNodes };
}
