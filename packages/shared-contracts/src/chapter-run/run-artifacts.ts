import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { validItems } from "../record-rules/valid-items";
import { type SceneGraph, sceneGraphSchema } from "../scene-graph/scene-records";
import { renderSettingPrefixToString, type SettingPrefixItem } from "../setting-context/prefix-item";
import { compileSettingContext, type StoredSettings } from "../setting-context/setting-prefix";
import { type EmotionCurve, emotionCurveSchema } from "../story-ledgers/emotion-curve";
import { type InfoReleaseMap, infoReleaseMapSchema } from "../story-ledgers/information-release";
import { type PromiseRegistry, promiseRegistrySchema } from "../story-ledgers/promise-records";
import { type StoryDecision, storyDecisionSchema } from "../story-ledgers/story-decisions";
import { type CommitmentEntry, commitmentEntrySchema } from "../story-planning/creative-brief";
import { recordOf, recordsIn } from "../text/record";
import { BRIEF_READINESS_GAP, computeReadiness } from "./brief-readiness";
import type { BriefReadiness, ChapterBrief } from "./chapter-brief";
import type { CompileReportSegment } from "./compile-report-record";
import { estimateSettingsSegments } from "./context-segments";

/** The project's fields as they were stored, unchecked, with the story decisions lifted out of the novel. */
export interface ChapterRunProject extends StoredSettings {
  scene_graph?: unknown;
  promise_registry?: unknown;
  info_release_map?: unknown;
  emotion_curve?: unknown;
  episode_outlines?: unknown;
  story_decisions?: unknown;
}

/** What the story has promised its readers and never breaks. */
export interface GenreContract {
  commitments: CommitmentEntry[];
  genre_tags: string[];
  world_constitution: string[];
  /** What the author never wants to read in it. Missing when there is none. */
  taboos?: string[];
}

/** What a chapter's run starts from. */
export interface ChapterRunArtifacts {
  scene_graph: SceneGraph;
  settings_context: string;
  chapter_brief_input: { episodeId: string; brief: ChapterBrief };
  promise_registry: PromiseRegistry;
  info_release_map: InfoReleaseMap;
  emotion_curve: EmotionCurve;
  story_decisions: StoryDecision[];
  genreContract: GenreContract;
  settings_context_report: CompileReportSegment[];
  /** These two as stored; absent when the project has none. */
  episode_outlines?: unknown;
  asset_cards?: unknown[];
}

/** A damaged field counts as empty, so that it never keeps a chapter from being written. */
export function assembleChapterChainArtifacts(
  project: ChapterRunProject,
  episodeId: string,
  chapterBrief: ChapterBrief = {},
): ChapterRunArtifacts {
  const settings = settingPrefixOf(project);
  const artifacts: ChapterRunArtifacts = {
    scene_graph: validOr(sceneGraphSchema, project.scene_graph, {}),
    settings_context: renderSettingPrefixToString(settings),
    chapter_brief_input: { episodeId, brief: chapterBrief },
    promise_registry: validOr(promiseRegistrySchema, project.promise_registry, {}),
    info_release_map: validOr(infoReleaseMapSchema, project.info_release_map, {}),
    emotion_curve: validOr(emotionCurveSchema, project.emotion_curve, { unit: "scene" }),
    story_decisions: validItems(storyDecisionSchema, project.story_decisions),
    genreContract: genreContractOf(project),
    settings_context_report: estimateSettingsSegments(settings),
  };
  // A key without a value in the project's file reads as null.
  const episodeOutlines = project.episode_outlines ?? undefined;
  if (episodeOutlines !== undefined) artifacts.episode_outlines = episodeOutlines;
  const cards = recordsIn(project.asset_cards);
  if (cards.length > 0) artifacts.asset_cards = cards;
  return artifacts;
}

/** Why the chapter cannot be written yet. */
export function findReadinessGap(
  artifacts: ChapterRunArtifacts,
): { readiness: BriefReadiness; text: string } | undefined {
  const { chapter_brief_input, scene_graph, settings_context } = artifacts;
  const { brief, episodeId } = chapter_brief_input;
  const readiness = computeReadiness(brief, scene_graph, episodeId, settings_context.trim() !== "");
  if (readiness === "ready") return undefined;
  return { readiness, text: `Brief 未就绪，无法开始写章（${readiness}）：${BRIEF_READINESS_GAP[readiness]}` };
}

function genreContractOf(project: ChapterRunProject): GenreContract {
  const brief = recordOf(project.creative_brief);
  const taboos = validItems(nonEmptyText, brief?.taboos);
  return {
    commitments: validItems(commitmentEntrySchema, brief?.commitments),
    genre_tags: validItems(nonEmptyText, brief?.genre_tags),
    world_constitution: validItems(z.string(), recordOf(project.world_setting)?.world_constitution),
    ...(taboos.length > 0 && { taboos }),
  };
}

function settingPrefixOf(project: ChapterRunProject): SettingPrefixItem[] {
  try {
    return compileSettingContext(project).stablePrefix;
  } catch {
    // Damaged cards or a damaged brief. Without settings the run asks for them before it starts.
    return [];
  }
}

function validOr<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  fallback: z.input<Schema>,
): z.output<Schema> {
  const read = schema.safeParse(value);
  return read.success ? read.data : schema.parse(fallback);
}
