/*
 * Turns the stored project document into the input that the batch tools share. The document is
 * read once, then each part is checked on its own, so a part that fails its schema comes out empty
 * or missing while the rest stays usable. Only a document that cannot be read at all yields
 * undefined.
 */
import {
  cardNames,
  chaptersByEpisode,
  type EmotionCurve,
  type EpisodeOutline,
  emotionCurveSchema,
  episodeOutlinesSchema,
  errorMessage,
  givenFields,
  type InfoReleaseMap,
  infoReleaseMapSchema,
  type Novel,
  novelSchema,
  objectOf,
  type PromiseRegistry,
  promiseRegistrySchema,
  type SceneGraph,
  transformForeshadowToPromise,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import type { StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";
import { readProjectFor, readSceneGraphFor } from "../tools/read-project";

/** What a batch needs of the project. A damaged field is missing and never hides the others. */
export interface BatchProject {
  sceneGraph?: SceneGraph;
  episodeOutlines: EpisodeOutline[];
  novelChapters: Novel["chapters"];
  /** From episode to chapter. */
  chapterOf: ReadonlyMap<string, string>;
  promiseRegistry?: PromiseRegistry;
  emotionCurve?: EmotionCurve;
  infoReleaseMap?: InfoReleaseMap;
  /** Of the setting cards, by id. */
  cardNames: ReadonlyMap<string, string>;
  /** As it was stored, unchecked. */
  creativeBrief?: object;
}

/** Nothing when there is no document, or none that can be read. */
export async function loadBatchProjectInput(projectPath: string): Promise<BatchProject | undefined> {
  const project = await readProjectFor("batch tools", projectPath);
  if (!project) return undefined;
  // Unusable outlines become an empty list, and chapterOf below is built from these checked
  // values, not from the raw document.
  const episodeOutlines = episodeOutlinesSchema.safeParse(project.episode_outlines).data ?? [];
  const novel = novelSchema.safeParse(project.novel).data;
  return givenFields<BatchProject>({
    sceneGraph: readSceneGraphFor("batch tools", projectPath, project),
    episodeOutlines,
    novelChapters: novel?.chapters ?? [],
    chapterOf: chaptersByEpisode({ episode_outlines: episodeOutlines, novel }),
    promiseRegistry: promisesIn(project, projectPath),
    emotionCurve: fieldIn(project.emotion_curve, emotionCurveSchema),
    infoReleaseMap: fieldIn(project.info_release_map, infoReleaseMapSchema),
    cardNames: cardNames(project.asset_cards),
    creativeBrief: objectOf(project.creative_brief),
  });
}

function promisesIn(
  { promise_registry, foreshadow_registry }: StoredProject,
  projectPath: string,
): PromiseRegistry | undefined {
  // An object here settles the matter: if it fails its schema the result is undefined, and
  // foreshadow_registry is not consulted as a substitute.
  if (objectOf(promise_registry)) return fieldIn(promise_registry, promiseRegistrySchema);
  if (!objectOf(foreshadow_registry)) return undefined;
  try {
    // The conversion can throw on damaged data. Caught here, that costs the promises alone and not
    // the whole load.
    return transformForeshadowToPromise(foreshadow_registry);
  } catch (error) {
    logger.warn({ projectPath, err: errorMessage(error) }, "batch tools: foreshadow_registry unusable → no promises");
    return undefined;
  }
}

/**
 * Undefined both for a value that is no object and for one that fails the schema; safeParse
 * reports a mismatch without throwing.
 */
function fieldIn<Schema extends z.ZodType>(value: unknown, schema: Schema): z.output<Schema> | undefined {
  return objectOf(value) && schema.safeParse(value).data;
}
