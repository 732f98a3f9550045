import {
  type Adjudication,
  type ChapterBrief,
  collectRelevantDecisions,
  parseAdjudication,
  type StoryDecision,
  storyDecisionSchema,
  validItems,
} from "@tessary/shared-contracts";
import { type AgentCaller, askAgent } from "../child-agents/ask-agent";

/** Newest first. */
const MOST_DECIDED = 8;
const MOST_OPEN = 4;

/** The text that could not be decided on, and what speaks against it. */
export interface EscalatedText {
  draftText?: string;
  escalateFindings?: readonly unknown[];
}

/**
 * Asks for a second opinion before the author is asked. Never throws: without an answer the decision stays where it was.
 * `arcContext` is JSON on the findings of an arc's audit, when it is these that need an opinion.
 */
export async function dispatchAdjudicator(
  { draftText = "", escalateFindings = [] }: EscalatedText,
  chapterBrief: ChapterBrief | undefined,
  caller: AgentCaller,
  initialArtifacts: Readonly<Record<string, unknown>> = {},
  arcContext = "",
): Promise<Adjudication | undefined> {
  const { content } = await askAgent(caller, "adjudicator-agent", {
    variables: {
      chapterBrief: JSON.stringify(chapterBrief ?? {}),
      draftText,
      escalateFindings: JSON.stringify(escalateFindings),
      existingDecisions: JSON.stringify(selectDecisions(initialArtifacts.story_decisions)),
      arcContext,
    },
    allowedTools: [],
    warning: "write_chapter: adjudicator dispatch failed → graceful skip adjudication block",
  });
  return content === undefined ? undefined : parseAdjudication(content);
}

function selectDecisions(stored: unknown): Pick<StoryDecision, "id" | "summary" | "status" | "reason">[] {
  const decisions = validItems(storyDecisionSchema, stored);
  const newest = (status: "decided" | "open", most: number) =>
    collectRelevantDecisions(decisions, { status, includeEpisodeScoped: true, newestFirst: true }).slice(0, most);
  return [...newest("decided", MOST_DECIDED), ...newest("open", MOST_OPEN)].map(({ id, summary, status, reason }) => ({
    id,
    summary,
    status,
    reason,
  }));
}
