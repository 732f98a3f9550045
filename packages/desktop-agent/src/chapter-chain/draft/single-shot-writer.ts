/*
 * Describes the node that writes a chapter with one model call, and turns the run's artifacts into
 * the variables of its prompt. The factory ties contract, prompt builder and parser together; the
 * builder only reads artifacts, so the same record gives the same revision texts each time.
 */
import { recordOf } from "@tessary/shared-contracts";
import type { ChainNode, NodeContract, RunSnapshot } from "../../contracts/chapter-chain";
import { DRAFT_KEY, NEXT_OPENING_KEY, PREVIOUS_ENDING_KEY } from "../artifact-keys";
import type { JsonCallDependencies } from "../ask-for-json";
import { decidedInWords } from "../decided-decisions";
import { createLlmNode } from "../model-node";
import { chapterScenesForPrompt, episodePlanForPrompt } from "../story-artifacts";
import { castCardsForPrompt } from "./cast-cards";
import { parseDraftOutput } from "./draft-output";
import { formatRevisionFeedback, formatRevisionIntent } from "./revision-directive";

export const DRAFT_WRITER_CONTRACT: NodeContract = {
  nodeId: "draft-writer-agent",
  displayName: "Draft Writer Node",
  inputSchemaName: "chapterBriefSchema",
  outputSchemaName: "draftOutputSchema",
  requiredArtifactKeys: ["chapter_brief", "scene_graph", "settings_context"],
  producedArtifactKeys: [DRAFT_KEY, "research_brief", "cast_declaration"],
  sideEffects: ["call_model"],
};

/** Writes the draft in one answer, without looking anything up. */
export function createDraftWriterNode(dependencies: JsonCallDependencies, parseOutput = parseDraftOutput): ChainNode {
  const { nodeId } = DRAFT_WRITER_CONTRACT;
  // The parser is a parameter, so a caller can keep this prompt and contract and yet read the
  // answer in another way.
  return createLlmNode(
    {
      nodeId,
      role: nodeId,
      contract: DRAFT_WRITER_CONTRACT,
      buildPrompt: buildDraftWriterVars,
      parseOutput,
    },
    dependencies,
  );
}

/** Serves every message that the writer is sent, whether it researches or writes. */
export function buildDraftWriterVars({ artifacts }: Pick<RunSnapshot, "artifacts">) {
  // Absent plain texts become "" and an absent brief "{}", so the word "undefined" doesn't reach
  // the prompt through them. The current draft goes along with the revision intent: a directive
  // for the whole chapter quotes it in full, one for a passage only takes up to 800 characters
  // before it and 500 after.
  return {
    chapterTask: JSON.stringify(artifacts.chapter_brief ?? {}),
    decidedDecisions: decidedInWords(artifacts),
    episodePlan: episodePlanForPrompt(artifacts),
    storyPlan: JSON.stringify(chapterScenesForPrompt(artifacts)),
    castCards: castCardsForPrompt({ artifacts }),
    castRelations: String(artifacts.cast_relations ?? ""),
    previousEnding: String(artifacts[PREVIOUS_ENDING_KEY] ?? ""),
    nextOpening: String(artifacts[NEXT_OPENING_KEY] ?? ""),
    projectContext: String(artifacts.settings_context ?? ""),
    styleContext: String(artifacts.style_context ?? ""),
    revisionFeedback: formatRevisionFeedback(artifacts.revision_feedback),
    revisionIntent: formatRevisionIntent(artifacts.revision_intent, recordOf(artifacts[DRAFT_KEY])?.text),
  };
}
