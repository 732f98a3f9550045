/*
 * Asks a model to judge the chapter's brief before the writing begins and stores its verdict under
 * `plan_review`. The run's artifacts are turned into prompt variables, and the reply is parsed,
 * checked against a schema and brought to a small set of verdicts, severities and dimensions. A
 * reply that cannot be read throws, which the model node underneath turns into an error artifact
 * once it gives up. The node made here replaces that artifact with a pass marked as skipped, so a
 * failed review does not hold up the chapter.
 */
import { nonEmptyText, recordOf } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ChainNode, NodeContract, NodeResult, RunSnapshot } from "../contracts/chapter-chain";
import { extractJson } from "../model-calls/extract-json";
import { logger } from "../runs/logger";
import { soundsAccepting } from "./acceptance-words";
import { PREVIOUS_ENDING_KEY, resolveEpisodeId } from "./artifact-keys";
import type { JsonCallDependencies } from "./ask-for-json";
import { decidedInWords } from "./decided-decisions";
import { emotionCurveForPrompt } from "./emotion-curve-for-prompt";
import { selectEpisodeOutlineWindow } from "./episode-order";
import { createLlmNode } from "./model-node";
import { chapterScenesForPrompt } from "./story-artifacts";

export const PLAN_REVIEW_KEY = "plan_review";

/**
 * `as const` keeps the literal names while `satisfies` checks the shape, so the node id can be
 * reused below without being widened to a string.
 */
export const BRIEF_REVIEWER_CONTRACT = {
  nodeId: "brief-reviewer-node",
  displayName: "Brief Reviewer Node",
  inputSchemaName: "chapterBriefSchema",
  outputSchemaName: "planReview",
  requiredArtifactKeys: ["chapter_brief"],
  producedArtifactKeys: [PLAN_REVIEW_KEY],
  sideEffects: ["call_model"],
} as const satisfies NodeContract;

export type PlanReviewVerdict = "pass" | "revise" | "escalate";

export interface PlanReviewFinding {
  /** One of the six dimensions, or the model's own word. */
  dimension: string;
  /** Only a hard finding sends the plan back. */
  severity: "hard" | "soft";
  /** The part of the brief that the finding rests on. */
  grounding: string;
  note: string;
}

/**
 * A reader who needs to know whether the plan was really approved has to look at `skipped` as
 * well, since a failed review also carries the verdict "pass".
 */
export interface PlanReview {
  verdict: PlanReviewVerdict;
  summary: string;
  findings: PlanReviewFinding[];
  /** Nobody has reviewed the plan: the model failed. */
  skipped?: true;
}

/**
 * Matched against the whole verdict after trimming and lowercasing, so a new Latin key must be in
 * lower case. "合格" is accepted here alone: the looser search does not know it, which keeps "不合格"
 * from passing.
 */
export const PLAN_VERDICT_ALIASES: ReadonlyMap<string, PlanReviewVerdict> = new Map([
  ["pass", "pass"],
  ["approve", "pass"],
  ["通过", "pass"],
  ["放行", "pass"],
  ["合格", "pass"],
  ["revise", "revise"],
  ["修订", "revise"],
  ["重编", "revise"],
  ["需改", "revise"],
  ["escalate", "escalate"],
  ["escalate_user", "escalate"],
  ["灰区", "escalate"],
  ["上报", "escalate"],
  ["升级", "escalate"],
]);

/**
 * The proper names map to themselves so that a spelling such as "Pacing" finds its way to "pacing"
 * through the lowercase lookup.
 */
export const PLAN_DIMENSION_ALIASES: ReadonlyMap<string, string> = new Map([
  ["drama-quality", "drama-quality"],
  ["戏剧质量", "drama-quality"],
  ["戏剧", "drama-quality"],
  ["book-fit", "book-fit"],
  ["全书契合", "book-fit"],
  ["契合", "book-fit"],
  ["pacing", "pacing"],
  ["节奏", "pacing"],
  ["info-gap-control", "info-gap-control"],
  ["信息差操控", "info-gap-control"],
  ["信息差", "info-gap-control"],
  ["writability", "writability"],
  ["可写性", "writability"],
  ["red-line", "red-line"],
  ["红线一致", "red-line"],
  ["红线", "red-line"],
]);

/**
 * Summary and severity may be empty, but the other texts may not. A missing `findings` becomes an
 * empty list, while null is refused, as the default stands in for undefined only.
 */
const planReviewRawSchema = z.object({
  verdict: nonEmptyText,
  summary: z.string(),
  findings: z
    .array(z.object({ dimension: nonEmptyText, severity: z.string(), grounding: nonEmptyText, note: nonEmptyText }))
    .default([]),
});

const SOFT_ONLY_REMARK = "（soft-only findings——无 hard 缺陷不触发重编回环，随任务卡附注呈现）";

/** A second opinion on the brief before any prose is written. A model that fails lets the chapter through unreviewed. */
export function createBriefReviewerNode(dependencies: JsonCallDependencies): ChainNode {
  const reviewer = createLlmNode(
    {
      nodeId: BRIEF_REVIEWER_CONTRACT.nodeId,
      role: "brief-reviewer-agent",
      contract: BRIEF_REVIEWER_CONTRACT,
      buildPrompt: buildBriefReviewerVars,
      // An error thrown by the parser counts as a failed attempt, and its message is what the
      // skipped review later quotes.
      parseOutput: (content) => ({ stateKey: PLAN_REVIEW_KEY, artifact: parsePlanReviewOutput(content) }),
    },
    dependencies,
  );
  return {
    contract: BRIEF_REVIEWER_CONTRACT,
    async run(input) {
      const result = await reviewer.run(input);
      const artifact = recordOf(result.artifact);
      // The inner node reports failure as an artifact with `error: true` instead of throwing. An
      // abort is thrown, passes by this line and ends the run of the node.
      return artifact?.error === true ? skippedReview(artifact.message) : result;
    },
  };
}

function skippedReview(failure: unknown): NodeResult {
  const message = typeof failure === "string" ? failure : "unknown error";
  logger.warn({ err: message }, "brief-reviewer-node: review failed → the plan passes unreviewed");
  const summary = `规划审核失败（${message}），跳过审核直通写作——skipped 标记，非 clean pass`;
  // Keeps the shape of a real review, so that later nodes can read it without a special case.
  const review: PlanReview = { verdict: "pass", summary, findings: [], skipped: true };
  return { stateKey: PLAN_REVIEW_KEY, artifact: review };
}

/** What is missing is an empty text, and reads as one. */
export function buildBriefReviewerVars({ artifacts }: Pick<RunSnapshot, "artifacts">): Record<string, string> {
  // Without a known episode the id is undefined. The window is still asked for, and the prompt
  // then gets an empty id.
  const currentEpisodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const episodes = selectEpisodeOutlineWindow(artifacts.episode_outlines, currentEpisodeId);
  // The keys must match the placeholders of the prompt template. The defaults are needed because
  // `JSON.stringify(undefined)` gives undefined and not a string.
  return {
    chapterScenes: JSON.stringify(chapterScenesForPrompt(artifacts)),
    previousEnding: String(artifacts[PREVIOUS_ENDING_KEY] ?? ""),
    chapterBrief: JSON.stringify(artifacts.chapter_brief ?? {}),
    episodeOutlines: JSON.stringify({ currentEpisodeId: currentEpisodeId ?? "", episodes }),
    emotionCurve: emotionCurveForPrompt(artifacts),
    genreContract: JSON.stringify(artifacts.genreContract ?? ""),
    decidedDecisions: decidedInWords(artifacts),
  };
}

/** Throws when the reply is no review. */
export function parsePlanReviewOutput(content: string): PlanReview {
  const raw = planReviewRawSchema.parse(JSON.parse(extractJson(content)));
  const verdict = normalizePlanReviewVerdict(raw.verdict);
  if (!verdict) {
    // The message names the accepted verdicts because it is also shown to the model when it is
    // asked again.
    throw new Error(`unrecognized plan review verdict "${raw.verdict}" (expected pass/revise/escalate or alias)`);
  }
  const findings = raw.findings.map((finding) => ({
    ...finding,
    dimension: normalizePlanReviewDimension(finding.dimension),
    severity: normalizePlanReviewSeverity(finding.severity),
  }));
  // Only hard findings reach the next compilation: without one it would make the same brief again.
  if (verdict === "revise" && findings.every(({ severity }) => severity === "soft")) {
    // `every` is true for an empty list, so "revise" without any finding ends here too. The
    // findings are kept, and the remark tells why the verdict differs from the model's.
    return { verdict: "pass", summary: raw.summary + SOFT_ONLY_REMARK, findings };
  }
  return { verdict, summary: raw.summary, findings };
}

/**
 * Tries the exact names first, then looks for words inside a longer phrase. Escalation comes
 * before revision and both before acceptance, so "pass after revise" gives "revise". What fits
 * nowhere is undefined and never a silent pass.
 */
export function normalizePlanReviewVerdict(raw: unknown): PlanReviewVerdict | undefined {
  if (typeof raw !== "string") return undefined;
  const verdict = raw.trim().toLowerCase();
  const named = PLAN_VERDICT_ALIASES.get(verdict);
  if (named) return named;
  if (/escalat|上报|灰区/.test(verdict)) return "escalate";
  if (/revis|修订|重编/.test(verdict)) return "revise";
  return soundsAccepting(verdict, ["pass", "通过", "放行"]) ? "pass" : undefined;
}

export function normalizePlanReviewSeverity(raw: unknown): PlanReviewFinding["severity"] {
  // The pattern covers the whole word: " BLOCK " is hard, "hardly" is soft. As everything unknown
  // is soft, a plan goes back only for a fault that was clearly called hard.
  return typeof raw === "string" && /^(?:hard|block)$/i.test(raw.trim()) ? "hard" : "soft";
}

export function normalizePlanReviewDimension(raw: string): string {
  const dimension = raw.trim();
  // A dimension that no alias covers is kept as the model wrote it, apart from the outer spaces.
  return PLAN_DIMENSION_ALIASES.get(dimension) ?? PLAN_DIMENSION_ALIASES.get(dimension.toLowerCase()) ?? dimension;
}
