/*
 * Gathers the functions of a chapter run into one object and binds the extraction into those that
 * use it. The nodes are assembled with or without an extraction, while the extraction segment and
 * the backfill go through requireExtraction. That check runs when they are called, not when the
 * chain is created, so a chain without extraction can be built and used for writing.
 */
import { writeDraftCheckpointArchive } from "../chapter-candidates/draft-archive";
import type { ChapterChain } from "../contracts/chapter-chain";
import { assembleNodes } from "./assemble-nodes";
import { decideCheckpointPause, deriveCheckpointPolicy } from "./checkpoint-policy";
import { applyEditedDraft, recountDraftWordCount } from "./draft/edited-draft";
import { resolveCheckpointStage, runChain } from "./engine/run-chain";
import { buildExtractionSegment, type ChapterExtraction } from "./extraction-segment";
import { blockedChainNodeArtifactLine } from "./node-lines/line-parts";
import { chainNodeArtifactRoleOf } from "./node-lines/node-artifact-specs";
import { emitChainNodeArtifactFor } from "./node-lines/with-node-artifact";
import { summarizeRunSnapshot } from "./run-summary";

/** Writes chapters. Without an extraction accepted chapters are not read back, and asking for that alone fails. */
export function createChapterChain({ extraction }: { extraction?: ChapterExtraction } = {}): ChapterChain {
  const requireExtraction = () => {
    if (!extraction) throw new Error("chapter extraction not installed");
    return extraction;
  };
  return {
    createChapterChainNodes: (setting) => assembleNodes(setting, extraction),
    buildExtractionSegment: (setting) => buildExtractionSegment(requireExtraction(), setting),
    runChain,
    summarizeRunSnapshot,
    deriveCheckpointPolicy,
    decideCheckpointPause,
    resolveCheckpointStage,
    applyEditedDraft,
    recountDraftWordCount,
    writeDraftCheckpointArchive,
    chainNodeArtifactRoleOf,
    blockedChainNodeArtifactLine,
    emitChainNodeArtifactFor,
    // Being async, this turns a missing extraction into a rejected promise, whereas
    // buildExtractionSegment throws straight at its caller.
    backfillWorldState: async (input, dependencies) => requireExtraction().backfillWorldState(input, dependencies),
  };
}
