import { type ArcBeat, arcBeatSchema, groupByKey, validItems } from "@tessary/shared-contracts";
import { callTool } from "../../tools/call-tool";

/** Enough to see where an arc stands. */
const LAST_BEATS_OF_ARC = 3;

/** The latest beats of each of the story's arcs; undefined when they cannot be read. */
export async function fetchExistingArcBeats(projectPath: string): Promise<ArcBeat[] | undefined> {
  const { metadata } = await callTool(
    "query_arc",
    {},
    { projectPath, warning: "fetchExistingArcBeats: query_arc failed → no registered beats" },
  );
  if (!Array.isArray(metadata?.beats)) return undefined;
  const beatsByArc = groupByKey(validItems(arcBeatSchema, metadata.beats), ({ arcRef }) => arcRef);
  return [...beatsByArc.values()].flatMap((beats) => beats.slice(-LAST_BEATS_OF_ARC));
}
