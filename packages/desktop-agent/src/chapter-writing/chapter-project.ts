import {
  type ChapterRunProject,
  type CreativeFieldKey,
  givenFields,
  isFilledText,
  listOf,
  novelSchema,
  objectOf,
  recordOf,
  recordsIn,
  transformForeshadowToPromise,
  trimmedUnlessBlank,
} from "@tessary/shared-contracts";
import type { StoredProject } from "../files/project-document-reader";
import { readProjectFor } from "../tools/read-project";

/** What a chapter needs of the project document. The values are as they were stored, unchecked, and shared: never change them. */
export interface ChapterProject extends ChapterRunProject {
  growth_curve?: unknown;
  relationship_graph?: unknown;
  project_theme?: string;
  /** In the author's own words. */
  writing_style?: string;
  /** The volumes. */
  outlinePhases?: unknown[];
  novelChapters?: unknown[];
  episodeChapters?: unknown;
  /** The versions of the fields. */
  field_metadata?: unknown;
}

/** Nothing when there is no document, or none that can be read. */
export async function loadChainProjectInput(projectPath: string): Promise<ChapterProject | undefined> {
  const project = await readProjectFor("write_chapter", projectPath);
  return project && chapterProjectOf(project);
}

function chapterProjectOf(project: StoredProject): ChapterProject {
  const { meta, outline_v2, novel, foreshadow_registry } = project;
  const { theme, writing_style } = recordOf(meta) ?? {};
  const { story_decisions, chapters, episode_chapters } = recordOf(novel) ?? {};
  return givenFields<ChapterProject>({
    creative_brief: objectOf(project.creative_brief),
    world_setting: objectOf(project.world_setting),
    asset_cards: listIn(project.asset_cards),
    scene_graph: objectOf(project.scene_graph),
    promise_registry:
      objectOf(project.promise_registry) ??
      (objectOf(foreshadow_registry) && transformForeshadowToPromise(foreshadow_registry)),
    info_release_map: objectOf(project.info_release_map),
    emotion_curve: objectOf(project.emotion_curve),
    growth_curve: project.growth_curve,
    relationship_graph: objectOf(project.relationship_graph),
    project_theme: isFilledText(theme) ? theme : undefined,
    writing_style: trimmedUnlessBlank(recordOf(outline_v2)?.writing_style) ?? trimmedUnlessBlank(writing_style),
    episode_outlines: listIn(project.episode_outlines),
    outlinePhases: listIn(recordOf(outline_v2)?.phases),
    story_decisions: listIn(story_decisions),
    novelChapters: listIn(chapters),
    episodeChapters: episode_chapters,
    field_metadata: objectOf(project.field_metadata),
  });
}

function listIn(value: unknown): unknown[] | undefined {
  return Array.isArray(value) ? value : undefined;
}

/** Which chapter tells which episode. Damaged entries count as absent. */
export function episodesAndChaptersOf(project: ChapterProject) {
  const { novelChapters, episodeChapters } = project;
  const titleIn = ({ title }: Record<string, unknown>) => (isFilledText(title) ? title : undefined);
  return {
    episode_outlines: recordsIn(project.episode_outlines).flatMap(({ id, index, ...episode }) =>
      isFilledText(id) && typeof index === "number" ? { id, index, title: titleIn(episode) } : [],
    ),
    novel: {
      chapters: recordsIn(novelChapters).flatMap(({ id, sort_order, ...chapter }) =>
        isFilledText(id)
          ? { id, title: titleIn(chapter), sort_order: typeof sort_order === "number" ? sort_order : undefined }
          : [],
      ),
      episode_chapters: novelSchema.shape.episode_chapters.safeParse(episodeChapters).data,
    },
  };
}

/** As a record, if the outline has one for the episode. */
export function episodeOutlineOf({ episode_outlines }: ChapterProject, episodeId: string): unknown {
  return listOf(episode_outlines).find((episode) => recordOf(episode)?.id === episodeId);
}

/** The version that a field takes with its next change. */
export function nextFieldVersion({ field_metadata }: ChapterProject, field: CreativeFieldKey): number {
  const version = recordOf(recordOf(field_metadata)?.[field])?.version;
  return (typeof version === "number" ? version : 0) + 1;
}
