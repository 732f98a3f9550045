import { validItems } from "../record-rules/valid-items";
import { scenesForPrompt, scenesOfEpisode } from "../scene-graph/scene-queries";
import type { SceneGraph } from "../scene-graph/scene-records";
import { renderSettingItem, type SettingPrefixItem } from "../setting-context/prefix-item";
import { estimateTextTokens } from "../text/token-estimate";
import { type CompileReportSegment, compileReportSegmentSchema } from "./compile-report-record";

// What stands in the prompt beside the brief. Its size is counted, but it is never shortened.

export function estimateSettingsSegments(items: readonly SettingPrefixItem[]): CompileReportSegment[] {
  return items.map((item) => ({
    name: `settings:${item.label}`,
    token_estimate: estimateTextTokens(renderSettingItem(item)),
  }));
}

/** The scenes of the chapter as the writer gets them. */
export function buildStoryPlanSegment(
  sceneGraph: SceneGraph | undefined,
  episodeId: string,
  cards?: unknown,
): CompileReportSegment {
  const scenes = JSON.stringify(scenesForPrompt(scenesOfEpisode(sceneGraph, episodeId), cards));
  return { name: "story_plan", token_estimate: estimateTextTokens(scenes) };
}

/** Reads the segments of the settings back from a run's artifacts. */
export function readSettingsCompileSegments(raw: unknown): CompileReportSegment[] {
  return validItems(compileReportSegmentSchema, raw);
}
