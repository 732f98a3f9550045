import { type ArcBeat, arcBeatSchema, validItems } from "@tessary/shared-contracts";
import { callTool } from "../../tools/call-tool";

/** The latest beats of the story's arcs; undefined when they cannot be read. */
export async function fetchExistingArcBeats(projectPath: string): Promise<ArcBeat[] | undefined> {
  const { metadata } = await callTool(
    "query_arc",
    {},
    { projectPath, warning: "fetchExistingArcBeats: query_arc failed → no registered beats" },
  );
  return Array.isArray(metadata?.beats) ? validItems(arcBeatSchema, metadata.beats) : undefined;
}
