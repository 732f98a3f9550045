import { errorMessage, isFilledText, recordsIn, type WorldPatchAxis } from "@tessary/shared-contracts";
import { resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { chapterStoryTimes } from "../chapter-chain/chapter-story-times";
import { ROUTE_DECISION_KEY } from "../chapter-chain/route";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import type { ChainNode, NodeContract, RunSnapshot, WriteWorldEvents } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import { axisExtractionKey, readAxisExtraction } from "./axis-extraction";
import {
  type ExtractionsByAxis,
  type MergedWrite,
  mergeWorldEvents,
  toWriteRequest,
  WORLD_AXES,
} from "./merge-world-events";

export const WORLD_MERGE_CONTRACT: NodeContract = {
  nodeId: "world-merge-node",
  displayName: "World State Merge Node",
  inputSchemaName: "perAxisEvents",
  outputSchemaName: "worldStateEvents",
  requiredArtifactKeys: WORLD_AXES.map(axisExtractionKey),
  producedArtifactKeys: ["world_state.events"],
  sideEffects: ["persist_artifact"],
};

/** What the author and the later nodes learn of the chapter's world state. */
export interface WorldStateEvents {
  writes: (Pick<MergedWrite, "sliceId" | "storyTime" | "saidTimes" | "title"> & {
    patchCount: number;
    subjectCount: number;
  })[];
  totalPatches: number;
  totalSubjects: number;
  writeErrors: { sliceId: string; error: string }[];
  /** Their facts of this chapter are missing, also those of an earlier reading. */
  failedAxes?: WorldPatchAxis[];
}

/** Writes what the five extractors have found. A slice that cannot be written never ends the chain. */
export function createWorldMergeNode({ writeWorldEvents }: { writeWorldEvents?: WriteWorldEvents }): ChainNode {
  return {
    contract: WORLD_MERGE_CONTRACT,
    async run({ run }) {
      const episodeId = resolveEpisodeId(run.artifacts.chapter_brief_input);
      if (!episodeId) {
        logger.warn(
          "world-merge-node: chapter_brief_input.episodeId missing → skip world-state writes (avoid cross-chapter slice.id collision)",
        );
      }
      const perAxis = extractionsOf(run);
      const failedAxes = failedAxesOf(perAxis);
      const { scene_graph, episode_outlines } = run.artifacts;
      const within = chapterStoryTimes(readSceneGraph(scene_graph), episode_outlines, episodeId);
      const merged = mergeWorldEvents(perAxis, episodeId, within);
      // Only a text that was just written had to be decided on. What the ledgers hold was held against the former one.
      if (episodeId && run.artifacts[ROUTE_DECISION_KEY]) {
        const warning = "world-merge-node: corrections of the chapter's former text not taken back";
        await callTool("degrade_episode_mentions", { episodeId }, { projectPath: run.projectPath, warning });
      }
      const writeErrors = await writeSlices(
        merged,
        writeWorldEvents,
        "world-merge-node: write_world_events failed for slice (continuing)",
      );
      if (episodeId && writeWorldEvents && failedAxes.length === 0 && writeErrors.length === 0) {
        const former = await formerSlices(run.projectPath, episodeId, merged);
        writeErrors.push(
          ...(await writeSlices(former, writeWorldEvents, "world-merge-node: slice of an earlier reading not emptied")),
        );
      }
      const artifact: WorldStateEvents = {
        writes: merged.map(({ sliceId, storyTime, saidTimes, title, patches, subjects }) => ({
          sliceId,
          storyTime,
          ...(saidTimes && { saidTimes }),
          title,
          patchCount: patches.length,
          subjectCount: subjects.length,
        })),
        ...countWrites(merged),
        writeErrors,
        ...(failedAxes.length > 0 && { failedAxes }),
      };
      return { stateKey: "world_state.events", artifact };
    },
  };
}

export function failedAxesOf(perAxis: ExtractionsByAxis): WorldPatchAxis[] {
  return WORLD_AXES.filter((axis) => !perAxis[axis] || perAxis[axis].unread);
}

export function countWrites(writes: readonly MergedWrite[]): Pick<WorldStateEvents, "totalPatches" | "totalSubjects"> {
  const patches = writes.flatMap((write) => write.patches);
  // Others are only referred to.
  const changed = new Set(patches.map(({ subjectId }) => subjectId));
  return { totalPatches: patches.length, totalSubjects: changed.size };
}

/** One after the other; answers those that failed. */
export async function writeSlices(
  writes: readonly MergedWrite[],
  writeWorldEvents: WriteWorldEvents | undefined,
  warning: string,
): Promise<WorldStateEvents["writeErrors"]> {
  const writeErrors: WorldStateEvents["writeErrors"] = [];
  for (const write of writes) {
    try {
      await writeWorldEvents?.(toWriteRequest(write));
    } catch (thrown) {
      const { sliceId, episodeId } = write;
      const error = errorMessage(thrown);
      logger.warn({ episodeId, sliceId, err: error }, warning);
      writeErrors.push({ sliceId, error });
    }
  }
  return writeErrors;
}

function extractionsOf({ artifacts }: RunSnapshot): ExtractionsByAxis {
  return Object.fromEntries(
    WORLD_AXES.flatMap((axis) => {
      const extraction = readAxisExtraction(artifacts[axisExtractionKey(axis)]);
      return extraction ? [[axis, extraction]] : [];
    }),
  );
}

/**
 * The slices that an earlier reading of the chapter has left at other story times, without their patches. As long as
 * they hold any, what the chapter no longer tells stays true, and every increment counts twice.
 */
async function formerSlices(
  projectPath: string,
  episodeId: string,
  merged: readonly MergedWrite[],
): Promise<MergedWrite[]> {
  const { metadata } = await callTool(
    "query_world_slice",
    { episodeId, withPatches: true },
    { projectPath, warning: "world-merge-node: slices of earlier readings not looked up", details: { episodeId } },
  );
  const current = new Set(merged.map(({ sliceId }) => sliceId));
  return recordsIn(metadata?.slices).flatMap(({ id, storyTime, title, patches }) => {
    if (!isFilledText(id) || !isFilledText(title) || typeof storyTime !== "number" || current.has(id)) return [];
    const isReadFromChapter = id.startsWith(`${episodeId}:`) && /^-?\d+$/.test(id.slice(episodeId.length + 1));
    // Amendments alone are somebody's correction.
    if (!isReadFromChapter || !recordsIn(patches).some(({ source }) => source === "derived")) return [];
    return { sliceId: id, episodeId, storyTime, title, patches: [], subjects: [] };
  });
}
