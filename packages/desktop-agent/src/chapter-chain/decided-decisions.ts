import { collectRelevantDecisions, storyDecisionSchema, validItems } from "@tessary/shared-contracts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { resolveEpisodeId } from "./artifact-keys";

const MAX_DECISIONS = 10;

/** What the author has settled for the whole story or for the run's episode, the newest first. */
export function selectDecided({ story_decisions, chapter_brief_input }: RunSnapshot["artifacts"]) {
  const decided = collectRelevantDecisions(validItems(storyDecisionSchema, story_decisions), {
    status: "decided",
    episodeId: resolveEpisodeId(chapter_brief_input),
    newestFirst: true,
  });
  return {
    decisions: decided.slice(0, MAX_DECISIONS),
    truncated: decided.length > MAX_DECISIONS,
    total: decided.length,
  };
}

/** The same, a line each. */
export const decidedInWords = (artifacts: RunSnapshot["artifacts"]): string =>
  selectDecided(artifacts)
    .decisions.map(({ summary, reason }) => `- ${summary}（${reason}）`)
    .join("\n");
