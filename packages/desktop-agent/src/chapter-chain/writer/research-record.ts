import {
  errorMessage,
  givenFields,
  type ResearchBrief,
  type ResearchSuspension,
  recordOf,
  type VerificationVerdict,
} from "@tessary/shared-contracts";
import type { NodeResult, RunSnapshot } from "../../contracts/chapter-chain";
import { logger } from "../../runs/logger";
import { resolveEpisodeId } from "../artifact-keys";
import { type ArchivedResearchBrief, type ArchiveIo, computeBriefHash } from "../chapter-archive";
import { isAmong } from "./escalate-belt";

const RESEARCH_KEY = "research_brief";
const CAST_KEY = "cast_declaration";

/** The artifact "research_brief" of a chapter that was researched. Which fields it has depends on how far that came. */
export interface ResearchArtifact {
  brief: ResearchBrief;
  /** Of the chapter card that the research was made for. */
  briefHash: string;
  /** Model replies that this run spent on research. */
  rounds?: number;
  /** The research is that of an earlier run. */
  reused?: true;
  verifyRounds?: number;
  verdict?: VerificationVerdict;
  verified?: true;
  /** It was used without a check, because the check itself failed. */
  verifyDegraded?: true;
  suspended?: ResearchSuspension;
}

export type ResearchRecord = Awaited<ReturnType<typeof openResearchRecord>>;

/** What is known of the chapter's research: in the run, and, where the episode is known, in its archive for later runs. */
export async function openResearchRecord(
  run: RunSnapshot,
  { archive, now }: { archive: ArchiveIo; now: () => string },
) {
  const { artifacts, projectPath } = run;
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const briefHash = computeBriefHash(artifacts.chapter_brief);
  const stored = episodeId ? await archive.read(projectPath, episodeId) : undefined;
  const isSameCard = stored?.briefHash === briefHash;
  const decision = stored && decisionOf(stored, isSameCard, now());

  return {
    episodeId,
    /** Of an earlier run, for the same chapter card. */
    former: isSameCard ? stored : undefined,
    approvedDeviations: decision?.approvedDeviations,

    begin(research: Omit<ResearchArtifact, "briefHash">): void {
      artifacts[RESEARCH_KEY] = givenFields({ ...research, briefHash });
    },

    note(progress: Partial<ResearchArtifact>): void {
      artifacts[RESEARCH_KEY] = { ...recordOf(artifacts[RESEARCH_KEY]), ...givenFields(progress) };
    },

    /** A failure costs the next run its shortcut, never this one its chapter. */
    async save(
      research: Pick<ArchivedResearchBrief, "brief" | "verified" | "verifyDegraded" | "verdict"> & {
        suspension?: ResearchSuspension;
      },
    ): Promise<void> {
      if (!episodeId) return;
      const savedAt = now();
      const suspension = research.suspension && { ...research.suspension, suspendedAt: savedAt };
      try {
        await archive.write(
          projectPath,
          givenFields({ ...research, suspension, episodeId, briefHash, decision, savedAt }),
        );
      } catch (error) {
        logger.warn(
          { episodeId, err: errorMessage(error) },
          "writer-node: research archive not written → the next run researches again",
        );
      }
    },
  };
}

/**
 * Going on with a suspended chapter is the author's answer: with the card unchanged, they agree to the deviations that
 * they were shown. That holds for as long as the card does, since the writer is told not to declare them again.
 */
function decisionOf(
  { episodeId, suspension, decision: former }: ArchivedResearchBrief,
  isSameCard: boolean,
  decidedAt: string,
): ArchivedResearchBrief["decision"] {
  if (!suspension) return isSameCard ? former : undefined;
  const shown = (isSameCard && suspension.evidence?.deviations) || [];
  const agreedBefore = (isSameCard && former?.approvedDeviations) || [];
  const approvedDeviations = [...agreedBefore.filter((deviation) => !isAmong(deviation, shown)), ...shown];
  const cardChanged = !isSameCard;
  logger.info(
    { episodeId, cardChanged, approved: approvedDeviations.length },
    "writer-node: the author has answered the suspension",
  );
  return { cardChanged, decidedAt, ...(approvedDeviations.length > 0 && { approvedDeviations }) };
}

/** The chapter is written without research. */
export function markResearchDegraded(run: RunSnapshot, reason: string): void {
  logger.warn({ runId: run.runId, reason }, "writer-node: no research → the chapter is written in one answer");
  run.artifacts[RESEARCH_KEY] = { degraded: true, reason };
}

/** The chapter stands, but nobody says who is in it. */
export function markCastDeclarationDegraded(run: RunSnapshot, reason: string): void {
  logger.warn({ runId: run.runId, reason }, "writer-node: no cast declaration");
  run.artifacts[CAST_KEY] = { degraded: true, reason };
}

/** It told of the text before this one. */
export function clearStaleCastDeclaration(run: RunSnapshot, where: string): void {
  if (!Object.hasOwn(run.artifacts, CAST_KEY)) return;
  delete run.artifacts[CAST_KEY];
  logger.info({ runId: run.runId, where }, "writer-node: stale cast declaration removed");
}

/** That the writer runs again is the answer to it. */
export function clearStaleSuspension(run: RunSnapshot, where: string): void {
  const { suspended, ...research } = recordOf(run.artifacts[RESEARCH_KEY]) ?? {};
  if (suspended === undefined) return;
  run.artifacts[RESEARCH_KEY] = research;
  logger.info({ runId: run.runId, where }, "writer-node: stale suspension removed");
}

/** Nothing is written until the author has decided. */
export function suspensionResult(
  nodeId: string,
  { kind, rounds }: ResearchSuspension,
  researchArtifact: unknown,
): NodeResult {
  logger.warn({ nodeId, kind, rounds }, "writer-node: research suspended → the author decides");
  return { stateKey: RESEARCH_KEY, artifact: researchArtifact };
}
