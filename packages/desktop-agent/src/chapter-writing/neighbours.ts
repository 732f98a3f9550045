/*
 * Sets out two groups of functions as interfaces and exports a constant for each function with a
 * neutral result. Each constant takes its type from its interface member, so the two are checked
 * against each other at compile time. The constants keep no state: a bump leaves the next peek at
 * 0.
 */
import type { ResearchSuspension } from "@tessary/shared-contracts";
import type { ToolContext } from "../contracts/tool";

/** `style-card/style-context` */
export interface StyleCard {
  readStyleCardBody(projectPath: string): Promise<string | undefined>;
  buildStyleContext(body: string): string;
}

/** `batch-writing/suspension`. None of them throws. */
export interface Suspensions {
  peekSuspensionStreak(sessionId: string, episodeId: string): number;
  bumpSuspensionStreak(sessionId: string, episodeId: string): number;
  clearSuspensionStreak(sessionId: string, episodeId: string): void;
  formatResearchSuspensionDetail(suspension: ResearchSuspension): string[];
  /**
   * Takes an undefined chapter id too. The strings it resolves to can be spread into a message as
   * lines.
   */
  markSuspendedChapterInBatch(
    ctx: ToolContext,
    chapterId: string | undefined,
    suspension: ResearchSuspension,
  ): Promise<string[]>;
  /** The chapter's text waits as a candidate: the batch does not write it again. */
  markWaitingChapterInBatch(ctx: ToolContext, chapterId: string): Promise<void>;
  abandonChapterForHardStop(args: {
    ctx: ToolContext;
    chapterId: string | undefined;
    episodeId: string;
    reason: string;
  }): Promise<string[]>;
}

// Until each of them stands, its work is left out.

export const readStyleCardBody: StyleCard["readStyleCardBody"] = async () => undefined;
export const buildStyleContext: StyleCard["buildStyleContext"] = () => "";
export const peekSuspensionStreak: Suspensions["peekSuspensionStreak"] = () => 0;
/**
 * Counts as the first suspension in a row whatever came before, so a caller that gives up at 2
 * does not get there.
 */
export const bumpSuspensionStreak: Suspensions["bumpSuspensionStreak"] = () => 1;
export const clearSuspensionStreak: Suspensions["clearSuspensionStreak"] = () => undefined;
/**
 * An empty list adds no lines where a caller spreads it.
 */
export const formatResearchSuspensionDetail: Suspensions["formatResearchSuspensionDetail"] = () => [];
export const markSuspendedChapterInBatch: Suspensions["markSuspendedChapterInBatch"] = async () => [];
export const markWaitingChapterInBatch: Suspensions["markWaitingChapterInBatch"] = async () => undefined;
export const abandonChapterForHardStop: Suspensions["abandonChapterForHardStop"] = async () => [];
