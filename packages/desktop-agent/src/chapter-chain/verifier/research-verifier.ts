/*
 * Has a second agent judge the research brief and turns its verdict into pass, gaps or escalate. A
 * check first makes sure that the tools are there, then gets the counted facts, then runs a loop
 * whose reply must parse as a verdict. Failures other than an abort end in a degraded pass, which
 * callers can tell from a real one by its mark. Between checks only the last count of facts is
 * kept.
 */
import {
  errorMessage,
  isAbortError,
  type ResearchBrief,
  type ResearchBriefDeviation,
  scenesForPrompt,
  scenesOfEpisode,
  type VerificationVerdict,
  verificationVerdictSchema,
} from "@tessary/shared-contracts";
import type { GenerateOptions } from "../../contracts/model-call";
import { loadAgentPrompt, renderTask } from "../../model-calls/agent-prompts";
import { extractJson } from "../../model-calls/extract-json";
import { logger } from "../../runs/logger";
import { type AgentLoopConfig, type AgentLoopDeps, makeAgentLoop } from "../agent-loop/run-agent-loop";
import { promptMessage } from "../ask-for-json";
import { DRAFT_WRITER_CONTRACT } from "../draft/single-shot-writer";
import { readSceneGraph } from "../story-artifacts";
import { fetchAmmoViaTools, type ResearchAmmo } from "../story-reads/research-ammo";
import { applyEscalateBelt, type VerificationOutcome } from "../writer/escalate-belt";
import { runPhaseWithParse } from "../writer/phases";
import type { ResearchVerifier, VerifierInput } from "../writer/research-chapter";
import { findToolLack, WRITER_READONLY_TOOL_IDS } from "../writer/research-tools";
import { buildAmmoText } from "./ammo-text";
import { VERIFICATION_PROMPT, VERIFIER_STOP_MARKER, verdictRetryPrompt } from "./verification-prompts";

/** Model replies that one check may use. */
export const VERIFIER_MAX_ROUNDS = 20;

const ROLE = "retrieval-agent";
const UNCHECKED: VerificationOutcome = { kind: "pass", degraded: true };

export interface VerifierDependencies extends Omit<AgentLoopDeps, "nodeId" | "onFallback"> {
  projectPath: string;
  contextWindowTokens?: number;
  redlinePercent?: number;
  /**
   * Handed to the loop as its onFallback, which is left out of this interface.
   */
  onModelFallback?: GenerateOptions["onFallback"];
  maxRounds?: number;
  /**
   * Replaces the counting through the story tools.
   */
  gatherAmmo?: (input: VerifierInput) => Promise<ResearchAmmo>;
}

/**
 * A second agent checks the research before a word is written. It sees the chapter card and the research, not how the
 * writer came by it. When the check itself fails, the research passes unchecked: it must not hold up the chapter.
 */
export function createResearchVerifier(deps: VerifierDependencies): ResearchVerifier {
  // Made once, outside the returned function, so that repeated checks share one count.
  const ammoOf = rememberAmmo(deps);
  return async (input) => {
    try {
      // Looked up before anything is counted or asked, so that a lack of tools costs no model
      // reply.
      const lack = findToolLack(deps.resolveTool);
      if (lack) {
        logger.warn(
          { missing: lack.missing },
          "research-verifier: tools unavailable → graceful pass (verification enhancement skipped)",
        );
        return UNCHECKED;
      }
      // The await is needed here: without it a rejected check would leave the function past the
      // catch below.
      return await checkResearch(deps, input, await ammoOf(input));
    } catch (thrown) {
      // Turned into a pass, an abort would let the chapter go on after it was called off.
      if (isAbortError(thrown)) throw thrown;
      logger.warn(
        { err: errorMessage(thrown) },
        "research-verifier: unexpected error → graceful pass (enhancement unavailable)",
      );
      return UNCHECKED;
    }
  };
}

async function checkResearch(
  deps: VerifierDependencies,
  { brief, episodeId, chapterBrief, sceneGraph, assetCards, approvedDeviations }: VerifierInput,
  ammo: ResearchAmmo,
): Promise<VerificationOutcome> {
  const { system, userTemplate } = await loadAgentPrompt(ROLE);
  const { onDelta, onModelFallback, projectPath, contextWindowTokens, redlinePercent } = deps;
  const task = renderTask(userTemplate, {
    chapterTask: JSON.stringify(chapterBrief ?? {}, null, 2),
    chapterScenes: JSON.stringify(scenesForPrompt(scenesOfEpisode(readSceneGraph(sceneGraph), episodeId), assetCards)),
    researchBrief: JSON.stringify(brief, null, 2),
    ammo: buildAmmoText(ammo),
  });
  // The overrides must follow the spread. Only reasoning is streamed on; the answer, which is the
  // verdict's JSON, is kept from whoever reads along.
  const loopDeps: AgentLoopDeps = {
    ...deps,
    nodeId: DRAFT_WRITER_CONTRACT.nodeId,
    onFallback: onModelFallback,
    onDelta: onDelta && ((piece) => piece.channel === "reasoning" && onDelta(piece)),
  };
  // The round limit is missing because it differs by attempt: when the first uses 6 of 20 rounds,
  // the second is built with 14.
  const config: Omit<AgentLoopConfig, "maxRounds"> = {
    toolIds: WRITER_READONLY_TOOL_IDS,
    systemPrompt: system,
    stablePrefix: [promptMessage(task)],
    stopMarkers: [VERIFIER_STOP_MARKER],
    projectPath,
    contextWindowTokens,
    redlinePercent,
  };
  const check = await runPhaseWithParse({
    buildLoop: (maxRounds) => makeAgentLoop(loopDeps, { ...config, maxRounds }),
    firstPrompt: VERIFICATION_PROMPT,
    retryPrompt: verdictRetryPrompt,
    budget: deps.maxRounds ?? VERIFIER_MAX_ROUNDS,
    // What is thrown here, by JSON.parse or by the schema, becomes the error text of the retry
    // prompt.
    parse: (content) => verificationVerdictSchema.parse(JSON.parse(extractJson(content))),
  });
  if (check.ok) return mapVerdictToOutcome(brief, check.value, approvedDeviations);

  // Reached after repeated errors in the loop or two unreadable verdicts. A used-up budget throws
  // instead and is caught by the caller.
  const { kind, lastError } = check;
  logger.warn(
    { kind, err: lastError },
    "research-verifier: verification loop failed → graceful pass (enhancement unavailable)",
  );
  return UNCHECKED;
}

export function mapVerdictToOutcome(
  brief: ResearchBrief,
  verdict: VerificationVerdict,
  approvedDeviations?: readonly ResearchBriefDeviation[],
): VerificationOutcome {
  // The verdict's own call to escalate comes before its pass flag. After that the brief still
  // counts: pass true with an unapproved deviation comes to escalate.
  if (verdict.escalate) return { kind: "escalate", verdict };
  return applyEscalateBelt(brief, { kind: verdict.pass ? "pass" : "gaps", verdict }, approvedDeviations);
}

/**
 * Counting reads the whole ledgers, and nothing in them changes while a chapter is being written: one count serves all
 * checks of it.
 */
function rememberAmmo({
  projectPath,
  gatherAmmo = (input) => fetchAmmoViaTools(projectPath, input),
}: VerifierDependencies): (input: VerifierInput) => Promise<ResearchAmmo> {
  // Holds the promise, not its result, so that a check starting while the count is still running
  // waits for the same one.
  let latest: { input: VerifierInput; ammo: Promise<ResearchAmmo> } | undefined;
  return (input) => {
    // The scene graph is compared by identity, so an equal copy is counted anew. The test for
    // latest below is needed as well: an input with neither episode id nor scene graph would
    // otherwise match the empty start.
    const isSameChapter = latest?.input.episodeId === input.episodeId && latest?.input.sceneGraph === input.sceneGraph;
    if (!latest || !isSameChapter) latest = { input, ammo: gatherAmmo(input) };
    return latest.ammo;
  };
}
