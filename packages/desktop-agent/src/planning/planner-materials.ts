import {
  cutText,
  formatNarrativeEnumGuide,
  formatPatternGuide,
  recordOf,
  recordsIn,
  structurePatternSchema,
} from "@tessary/shared-contracts";
import type { StoredProject } from "../files/project-document-reader";
import { STORY_PLANNER_CRAFT_GUIDE } from "./craft-guide";

const FIELD_MAX_CHARS = 20_000;

// What the planners are told of the project, by the names in their prompt files.

export function describeForStoryPlanner(project: StoredProject): Record<string, string> {
  return {
    ...serializeDocFields(project, ["world_setting", "asset_cards", "relationship_graph", "scene_graph"]),
    outline: serializeDocField(project.outline_v2),
    patternGuide: derivePatternGuide(project),
    narrativeEnumGuide: formatNarrativeEnumGuide(),
    craftGuide: STORY_PLANNER_CRAFT_GUIDE,
  };
}

export function describeForEpisodePlanner(project: StoredProject): Record<string, string> {
  return {
    ...serializeDocFields(project, [
      ...["scene_graph", "growth_curve", "pacing_curve", "emotion_curve"],
      ...["asset_cards", "relationship_graph"],
    ]),
    outline: serializeDocField(project.outline_v2),
    existingEpisodes: describeEpisodes(project.episode_outlines),
  };
}

function serializeDocFields(project: StoredProject, fields: readonly string[]): Record<string, string> {
  return Object.fromEntries(fields.map((field) => [field, serializeDocField(project[field])]));
}

function serializeDocField(value: unknown): string {
  const text = value === null ? "" : (JSON.stringify(value) ?? "");
  return cutText(text, FIELD_MAX_CHARS, `\n…（已截断，仅保留前 ${FIELD_MAX_CHARS} 字符）`);
}

function derivePatternGuide({ creative_brief }: StoredProject): string {
  const pattern = structurePatternSchema.safeParse(recordOf(creative_brief)?.structure_pattern);
  return (pattern.success && formatPatternGuide(pattern.data)) || "";
}

/** By their places in the story. Of many, only the last ones are named, which the new ones follow. */
function describeEpisodes(outlines: unknown): string {
  const episodes = recordsIn(outlines)
    .flatMap(({ id, index, title, phase_ref }) => (typeof index === "number" ? { id, index, title, phase_ref } : []))
    .sort((a, b) => a.index - b.index);
  const last = episodes.at(-1);
  if (!last) return "";
  let chars = 0;
  const omitted = episodes.findLastIndex((episode) => {
    chars += JSON.stringify(episode).length + 1;
    return chars > FIELD_MAX_CHARS;
  });
  return JSON.stringify({ highestIndex: last.index, episodes: episodes.slice(omitted + 1) });
}
