/*
 * Compiles the review into a revision directive by way of a model, while the code itself decides
 * which passage is to be rewritten. A run without a review or draft, or with a directive of the
 * author's, skips the model and keeps the directive it has or stores a no-op marker. Otherwise the
 * first finding whose quote can be located sets both the passage in the prompt and the anchor in
 * the stored intent. Both are worked out from the run's artifacts, so these must not change
 * between the two steps. A failed model call is turned into a signal under a key of its own.
 */
import {
  buildSelectionAnchor,
  isFilledText,
  parseRevisionIntent,
  type RevisionIntent,
  recordOf,
  type SelectionAnchor,
} from "@tessary/shared-contracts";
import { OPTIMIZER_FAILED_KEY } from "../chapter-runs/chain-start";
import type { ChainNode, NodeContract, NodeResult, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { DRAFT_KEY, REVIEW_KEY } from "./artifact-keys";
import type { JsonCallDependencies } from "./ask-for-json";
import { readRevisionIntent } from "./draft/revision-directive";
import { locateQuote } from "./locate-quote";
import { createLlmNode } from "./model-node";
import { projectAuditFindings } from "./review-findings";

export const REVISION_INTENT_KEY = "revision_intent";

/**
 * No artifact is required, because a missing review or draft is a reason to skip and not an error.
 * Two keys are produced, since a failure is stored apart from the intent.
 */
export const REVISION_OPTIMIZER_CONTRACT = {
  nodeId: "revision-optimizer-node",
  displayName: "Revision Optimizer Node",
  inputSchemaName: "revisionOptimizerInput",
  outputSchemaName: "revisionIntentSchema",
  requiredArtifactKeys: [],
  producedArtifactKeys: [REVISION_INTENT_KEY, OPTIMIZER_FAILED_KEY],
  sideEffects: ["call_model"],
} as const satisfies NodeContract;

const { nodeId } = REVISION_OPTIMIZER_CONTRACT;

const USER_INSTRUCTION = "据 Reader-Audit 审核发现修订本章明确缺陷（auto_revise route decision）";
const WHOLE_CHAPTER_NOTE =
  "〔机械附注〕findings 引文未能在正文逐字定位段落选区——降级整章改稿路径（revision-guard 整章 skip 语义）";

type RunArtifacts = Pick<RunSnapshot, "artifacts">;

/**
 * Opens every lap of the self-review: turns what the reviewer found into a directive for the writer, for one passage
 * where a finding's quote stands in the draft. The author's own directive goes before it.
 */
export function createRevisionOptimizerNode(dependencies: JsonCallDependencies): ChainNode {
  const optimizer = createLlmNode(
    {
      nodeId,
      role: "revision-optimizer-agent",
      contract: REVISION_OPTIMIZER_CONTRACT,
      buildPrompt: buildRevisionOptimizerVars,
      parseOutput: parseIntentOutput,
      shouldSkip: hasNothingToCompile,
      skipResult: keepIntent,
    },
    dependencies,
  );
  return {
    contract: REVISION_OPTIMIZER_CONTRACT,
    async run(input) {
      const result = await optimizer.run(input);
      // The model node files an error under its own node id, and a good or skipped result under
      // the intent key. The key alone therefore tells a failure apart.
      return result.stateKey === nodeId ? failureSignal(result) : result;
    },
  };
}

/** An error would end the run. This lets the lap finish and then has the author decide. */
function failureSignal({ artifact }: NodeResult): NodeResult {
  const { message = "unknown error" } = recordOf(artifact) ?? {};
  logger.warn(
    { nodeId, err: message },
    "revision-optimizer: LLM failed after retries → optimizer_failed signal (route escalates, never silent)",
  );
  // Stored under another key, the signal leaves an earlier intent as it was.
  return { stateKey: OPTIMIZER_FAILED_KEY, artifact: { optimizer_failed: true, nodeId, message } };
}

function hasNothingToCompile(run: RunArtifacts): boolean {
  const { [REVIEW_KEY]: review, [REVISION_INTENT_KEY]: intent } = run.artifacts;
  // The author's directive must stop the model here, or the compiled one would be stored over it.
  return !review || isExternallyPlacedIntent(intent) || draftTextOf(run).trim() === "";
}

/** Without an intent the writer takes the whole chapter. */
function keepIntent({ artifacts }: RunArtifacts): NodeResult {
  // With a review present and no intent to keep, an empty draft is the only reason left for
  // skipping.
  const reason = artifacts[REVIEW_KEY] ? "empty-draft-initial" : "no-review-latest";
  const artifact = readRevisionIntent(artifacts[REVISION_INTENT_KEY]) ?? { optimizerNoOp: true, nodeId, reason };
  return { stateKey: REVISION_INTENT_KEY, artifact };
}

/** The author's, not this node's from an earlier lap. */
export function isExternallyPlacedIntent(raw: unknown): boolean {
  const intent = readRevisionIntent(raw);
  return intent !== undefined && intent.rationale.source !== "audit-finding";
}

export function buildRevisionOptimizerVars(run: RunArtifacts) {
  const { artifacts } = run;
  // The names must match the placeholders of the prompt template. When no quote is located the
  // whole draft is the passage.
  return {
    selectedPassage: locateAuditFindingPassage(run)?.passage ?? draftTextOf(run),
    userInstruction: USER_INSTRUCTION,
    chapterContext: JSON.stringify(artifacts.chapter_brief ?? {}),
    auditFindings: JSON.stringify(projectAuditFindings(artifacts[REVIEW_KEY])),
  };
}

/** Throws when the reply holds no intent. Where to revise is never the model's to say. */
function parseIntentOutput(content: string, run: RunSnapshot): NodeResult {
  const parsed = parseRevisionIntent(content);
  if (!parsed) throw new Error("parseRevisionIntent 返 null（无合法 RevisionIntent JSON 或 shape 不符）");
  // The model's scope is dropped even when no passage is located, so a range it made up never
  // reaches the stored intent.
  const { scope: _untrusted, ...directive } = parsed;
  const { rationale, provenance } = directive;
  // The source is overwritten whatever the model wrote. If "user-directive" were kept, the next
  // lap would take this intent for the author's and skip compiling.
  const intent: RevisionIntent = { ...directive, rationale: { ...rationale, source: "audit-finding" } };
  const located = locateAuditFindingPassage(run);
  // The anchor belongs to the same passage the prompt showed.
  if (located) intent.scope = { anchor: located.anchor };
  else intent.provenance = { ...provenance, compilerNote: provenance.compilerNote + WHOLE_CHAPTER_NOTE };
  return { stateKey: REVISION_INTENT_KEY, artifact: intent };
}

export interface LocatedPassage {
  /** Whole lines. */
  passage: string;
  anchor: SelectionAnchor;
}

/** The lines that the first finding speaks of whose quote stands in the draft. */
export function locateAuditFindingPassage(run: RunArtifacts): LocatedPassage | undefined {
  const text = draftTextOf(run);
  for (const { quote } of projectAuditFindings(run.artifacts[REVIEW_KEY])) {
    // A quote that cannot be located passes the turn to the next finding.
    const place = locateQuote(text, quote);
    if (!place) continue;
    // A negative start index counts as 0 in lastIndexOf, so a draft that opens with a line break
    // would lose it without the check for 0. For a quote at 14 with breaks at 6 and 20, the search
    // from 13 finds 6 and the passage starts at 7.
    const from = place.from === 0 ? 0 : text.lastIndexOf("\n", place.from - 1) + 1;
    const lineEnd = text.indexOf("\n", place.to);
    // The last line may have no break after it, and then the passage runs to the end of the text.
    const to = lineEnd === -1 ? text.length : lineEnd;
    const passage = text.slice(from, to);
    // A blank passage gives the writer nothing to revise, so the search goes on.
    if (passage.trim() !== "") return { passage, anchor: buildSelectionAnchor(text, passage, from, to) };
  }
  return undefined;
}

export function draftTextOf({ artifacts }: RunArtifacts): string {
  const text = recordOf(artifacts[DRAFT_KEY])?.text;
  // Callers can slice and trim the result without a check, as a missing or malformed draft yields
  // an empty string.
  return isFilledText(text) ? text : "";
}
