import { isFilledText, recordOf } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ChainNode, NodeContract, NodeResult, RunSnapshot } from "../contracts/chapter-chain";
import { extractJson } from "../model-calls/extract-json";
import { soundsAccepting } from "./acceptance-words";
import { DRAFT_KEY, REVIEW_KEY } from "./artifact-keys";
import type { JsonCallDependencies } from "./ask-for-json";
import { isLintSourceMechanicallyConfirmed } from "./lint-findings";
import { createLlmNode } from "./model-node";
import { reviewDimensions } from "./review-findings";

export const ROUTE_DECISION_KEY = "route_decision";

export const ROUTE_CONTRACT = {
  nodeId: "route-agent",
  displayName: "Route Decision Node",
  inputSchemaName: "routeInput",
  outputSchemaName: "routeDecisionSchema",
  requiredArtifactKeys: [REVIEW_KEY, "chapter_brief", DRAFT_KEY],
  producedArtifactKeys: [ROUTE_DECISION_KEY],
  sideEffects: ["call_model"],
} as const satisfies NodeContract;

/** Revise once more, take the text as it is, or leave it to the author. */
export type RouteDecision = "auto_revise" | "accept_as_truth" | "escalate_user";

export const routeDecisionSchema = z.object({
  decision: z.string(),
  reason: z.string(),
  /** The text departs from its plan. */
  deviation: z.boolean().optional().catch(undefined),
});

export const ROUTE_DECISION_ALIASES: ReadonlyMap<string, RouteDecision> = new Map([
  ["auto_revise", "auto_revise"],
  ["auto-revise", "auto_revise"],
  ["autorevise", "auto_revise"],
  ["revise", "auto_revise"],
  ["自动修订", "auto_revise"],
  ["修订", "auto_revise"],
  ["accept_as_truth", "accept_as_truth"],
  ["accept-as-truth", "accept_as_truth"],
  ["accept", "accept_as_truth"],
  ["accept_astruth", "accept_as_truth"],
  ["通过", "accept_as_truth"],
  ["接受", "accept_as_truth"],
  ["采纳", "accept_as_truth"],
  ["escalate_user", "escalate_user"],
  ["escalate-user", "escalate_user"],
  ["escalate", "escalate_user"],
  ["升级", "escalate_user"],
  ["上报", "escalate_user"],
]);

/** How a story is told is a matter of taste. The reviewer names its dimensions itself. */
const NARRATIVE_FEATURE = /narrative|叙事|discourse|话语|anti-slop|风格|文风|imagery|agency|骨架/;

/** Decides what becomes of the draft after a lap of the self-review. */
export function createRouteNode(dependencies: JsonCallDependencies): ChainNode {
  const { nodeId } = ROUTE_CONTRACT;
  return createLlmNode(
    { nodeId, role: nodeId, contract: ROUTE_CONTRACT, buildPrompt: buildRouteVars, parseOutput: parseRouteOutput },
    dependencies,
  );
}

export function buildRouteVars({ artifacts }: Pick<RunSnapshot, "artifacts">) {
  const { verdict, reasons } = recordOf(artifacts[REVIEW_KEY]) ?? {};
  const text = recordOf(artifacts[DRAFT_KEY])?.text;
  return {
    verdict: isFilledText(verdict) ? verdict : "",
    reasons: JSON.stringify(reasons ?? []),
    chapterBrief: JSON.stringify(artifacts.chapter_brief ?? {}),
    draft: isFilledText(text) ? text : "",
  };
}

/** Throws when the reply is no decision. */
function parseRouteOutput(content: string, { artifacts }: RunSnapshot): NodeResult {
  const reply = routeDecisionSchema.parse(JSON.parse(extractJson(content)));
  const decision = normalizeRouteDecision(reply.decision);
  if (!decision) {
    throw new Error(
      `unrecognized route decision "${reply.decision}" (expected auto_revise/accept_as_truth/escalate_user or alias)`,
    );
  }
  const isForAuthor = hasNarrativeFeatureBlock(artifacts[REVIEW_KEY], artifacts.lint_report);
  const artifact = { ...reply, decision: isForAuthor ? "escalate_user" : decision };
  return { stateKey: ROUTE_DECISION_KEY, artifact };
}

export function normalizeRouteDecision(raw: unknown): RouteDecision | undefined {
  if (typeof raw !== "string") return undefined;
  const decision = raw.trim().toLowerCase();
  const named = ROUTE_DECISION_ALIASES.get(decision);
  if (named) return named;
  if (soundsAccepting(decision, ["accept", "通过", "采纳"])) return "accept_as_truth";
  if (/escalate|上报|升级/.test(decision)) return "escalate_user";
  return /revise|auto|修订/.test(decision) ? "auto_revise" : undefined;
}

/**
 * A blocking objection to how the story is told is the author's to judge. Only what the lint rules hit as well is a
 * mechanical fault, which the next lap can mend.
 */
export function hasNarrativeFeatureBlock(review: unknown, lintReport: unknown): boolean {
  return reviewDimensions(review)
    .filter(({ name }) => NARRATIVE_FEATURE.test(String(name)))
    .flatMap(({ findings }) => findings)
    .some(
      (finding) =>
        finding.severity === "block" &&
        !(finding.source === "lint" && isLintSourceMechanicallyConfirmed(finding, lintReport)),
    );
}
