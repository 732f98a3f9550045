import type { SessionState } from "./session-state";
import { batchProtocol } from "./snapshot-sections/batch-protocol";
import { arcCoverageSection, characterCardReminder, settingCoverageSection } from "./snapshot-sections/coverage";
import {
  authorProfileSection,
  brokenOffChapterSection,
  genrePromiseGuide,
  journeySection,
  manuscriptSection,
  waitingChapterSection,
} from "./snapshot-sections/journey";
import { mentionSection } from "./snapshot-sections/mentions";
import { openDecisionSection, pendingResultSection } from "./snapshot-sections/open-matters";
import { rippleSection } from "./snapshot-sections/ripple";
import { structureSection } from "./snapshot-sections/structure";

/**
 * The state of the project and of the session's work, as plain checks see it, with what the leader should do about each
 * finding. The same state gives the same text, byte for byte: only a changed one is told again.
 */
export function buildSessionStateSnapshot(state: SessionState): string {
  return [
    "## Session State (Tessary 工作台)",
    ...journeySection(state),
    ...manuscriptSection(state),
    ...waitingChapterSection(state),
    ...brokenOffChapterSection(state),
    ...authorProfileSection(state),
    genrePromiseGuide,
    ...settingCoverageSection(state),
    ...characterCardReminder(state),
    ...arcCoverageSection(state),
    ...mentionSection(state),
    ...pendingResultSection(state),
    ...openDecisionSection(state),
    ...structureSection(state),
    ...rippleSection(state),
    ...batchProtocol(state),
  ].join("\n");
}
