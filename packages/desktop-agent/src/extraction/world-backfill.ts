/*
 * Builds world events for chapters already written, by running the world extractors outside a
 * normal chapter run. For each chapter it makes up a run snapshot, extracts axis by axis, merges
 * the extractions into slices within the chapter's story times, and hands those to the writer. One
 * result object collects totals, skipped chapters, write errors and failed axes across the loop,
 * so a failing axis or slice does not stop the chapters that follow.
 */
import { errorMessage, givenFields, type WorldPatchAxis } from "@tessary/shared-contracts";
import { chapterStoryTimes } from "../chapter-chain/chapter-story-times";
import type {
  ChainModelDependencies,
  ChainNode,
  RunSnapshot,
  WorldBackfillInput,
  WorldBackfillResult,
  WriteWorldEvents,
} from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { readAxisExtraction } from "./axis-extraction";
import { type ExtractionsByAxis, mergeWorldEvents, WORLD_AXES } from "./merge-world-events";
import { createWorldExtractorNode } from "./world-extractor";
import { countWrites, failedAxesOf, writeSlices } from "./world-merge-node";

export const BACKFILL_AXES = WORLD_AXES;

type Extractors = readonly (readonly [WorldPatchAxis, ChainNode])[];

/**
 * Reads chapters that were written before there was any world state, strictly one call after the other. Whatever fails
 * is in the result.
 */
export async function backfillWorldState(
  input: WorldBackfillInput,
  { writeWorldEvents, ...model }: ChainModelDependencies & { writeWorldEvents?: WriteWorldEvents },
): Promise<WorldBackfillResult> {
  const { episodes, sceneGraph, episodeOutlines } = input;
  // Built once and reused for all chapters; what is particular to a chapter reaches them through
  // the run.
  const extractors = BACKFILL_AXES.map((axis) => [axis, createWorldExtractorNode(axis, model)] as const);
  // A set, because the same axis can fail in several chapters and is reported once.
  const failedAxes = new Set<WorldPatchAxis>();
  const result: WorldBackfillResult = {
    episodesProcessed: 0,
    episodesWritten: 0,
    totalWrites: 0,
    totalPatches: 0,
    totalSubjects: 0,
    episodes: [],
    writeErrors: [],
  };
  for (const episode of episodes) {
    const { episodeId } = episode;
    result.episodesProcessed++;
    // Only records the reason; the caller still has to continue the loop.
    const skip = (reason: string) => result.episodes.push({ episodeId, writes: 0, skipped: true, reason });
    // Slice ids begin with the episode id, as in "ep1:2", so chapters without one could not be
    // told apart.
    if (!episodeId) {
      skip("episodeId empty (avoid cross-chapter slice.id collision)");
      continue;
    }
    const perAxis = await extractAxes(extractors, makeBackfillRun(episode, input), episodeId);
    // Collected before the check for empty writes, so a chapter that is skipped still reports
    // which axes failed.
    for (const axis of failedAxesOf(perAxis)) failedAxes.add(axis);
    const within = chapterStoryTimes(sceneGraph, episodeOutlines, episodeId);
    const writes = mergeWorldEvents(perAxis, episodeId, within);
    if (writes.length === 0) {
      skip("merge produced no writes (empty extractions / all axes failed gracefully)");
      continue;
    }

    const warning = "backfillWorldState: writeWorldEvents failed for slice (continuing)";
    // Failures come back as a list. The totals below count merged slices, whether or not they
    // could be written: a chapter with two slices and one failure still adds 2.
    const writeErrors = await writeSlices(writes, writeWorldEvents, warning);
    const { totalPatches, totalSubjects } = countWrites(writes);
    result.episodesWritten++;
    result.totalWrites += writes.length;
    result.totalPatches += totalPatches;
    result.totalSubjects += totalSubjects;
    result.writeErrors.push(...writeErrors.map((failure) => ({ episodeId, ...failure })));
    result.episodes.push({ episodeId, writes: writes.length, skipped: false });
  }
  // Filtering the fixed list gives the axes in their usual order, whatever order they failed in.
  // Without failures the key stays absent.
  if (failedAxes.size > 0) result.failedAxes = BACKFILL_AXES.filter((axis) => failedAxes.has(axis));
  return result;
}

/** What the extractors look at in place of a chapter run. */
export function makeBackfillRun(
  { episodeId, prose }: WorldBackfillInput["episodes"][number],
  { sceneGraph, episodeOutlines, assetCards, projectPath = "/backfill" }: Omit<WorldBackfillInput, "episodes"> = {},
): RunSnapshot {
  // Holds just enough for an extractor: the prose as draft, the episode id where a chapter run
  // keeps it, and whatever parts of the plan were given. For ep1 the run id is "backfill_ep1".
  return {
    runId: `backfill_${episodeId}`,
    status: "running",
    currentNodeId: null,
    projectPath,
    completedNodes: [],
    pendingNodes: [],
    artifacts: givenFields({
      "draft.initial": { text: prose },
      scene_graph: sceneGraph,
      episode_outlines: episodeOutlines,
      asset_cards: assetCards,
      chapter_brief_input: { episodeId },
    }),
    errors: [],
  };
}

async function extractAxes(extractors: Extractors, run: RunSnapshot, episodeId: string): Promise<ExtractionsByAxis> {
  // An axis that throws gets no entry here.
  const perAxis: ExtractionsByAxis = {};
  for (const [axis, extractor] of extractors) {
    // The try is around a single axis, so the remaining ones still run. Aborts are caught as well
    // and count like any other failure of that axis.
    try {
      const { artifact } = await extractor.run({ run, requirement: "backfill" });
      perAxis[axis] = readAxisExtraction(artifact);
    } catch (error) {
      logger.warn(
        { episodeId, axis, err: errorMessage(error) },
        "backfillWorldState: extractor axis threw — skipping axis (continuing episode)",
      );
    }
  }
  return perAxis;
}
