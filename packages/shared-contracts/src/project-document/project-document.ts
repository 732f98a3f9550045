import { z } from "zod";
import { countFromZero, nonEmptyText, utcDateTime } from "../record-rules/field-rules";
import { sceneGraphSchema } from "../scene-graph/scene-records";
import { assetCardsSchema } from "../setting-cards/card-records";
import { relationshipGraphSchema } from "../setting-cards/relationship-graph";
import { arcRegistrySchema } from "../story-ledgers/arc-registry";
import { emotionCurveSchema } from "../story-ledgers/emotion-curve";
import { growthCurveFieldSchema } from "../story-ledgers/growth-curves";
import { infoReleaseMapSchema } from "../story-ledgers/information-release";
import { pacingCurveSchema } from "../story-ledgers/pacing-curve";
import { promiseRegistrySchema } from "../story-ledgers/promise-records";
import { creativeBriefSchema } from "../story-planning/creative-brief";
import { creativePreferencesSchema } from "../story-planning/creative-preferences";
import { episodeOutlinesSchema } from "../story-planning/episode-outlines";
import { outlineV2Schema } from "../story-planning/outline";
import { worldSettingSchema } from "../story-planning/world-setting";
import { creativeFieldKeySchema, fieldMetadataSchema } from "./creative-fields";
import { novelSchema } from "./novel";
import { assetsSchema } from "./older-assets";
import { scriptSchema, storyboardSchema, videoSchema } from "./screen-production";

/** A project's number in the registry of this machine. */
export const projectIdSchema = z.string().regex(/^[0-9]{5}$/);

export const projectType = z.enum(["novel", "script"]);
export type ProjectType = z.infer<typeof projectType>;

export const projectMetaSchema = z.object({
  id: nonEmptyText,
  name: nonEmptyText,
  type: projectType,
  logline: z.string().optional(),
  synopsis: z.string().optional(),
  genre: z.string().optional(),
  theme: z.string().optional(),
  writing_style: z.string().optional(),
  tone: z.string().optional(),
  /** Absolute, or relative to the project folder. */
  cover_image: z.string().optional(),
  /** The registry number as stored, which an older document may hold in another form. */
  project_id: z.string().optional(),
  /** Counts the changes of the document. */
  version: countFromZero,
  created_at: utcDateTime,
  updated_at: utcDateTime,
});
export type ProjectMeta = z.infer<typeof projectMetaSchema>;

/**
 * A whole work, as it lies in the file "project.yaml" of its folder. Stored documents keep the order of these keys.
 * What the record does not know is dropped, so that retired keys never keep a project from loading.
 */
export const projectDocumentSchema = z.object({
  meta: projectMetaSchema,
  novel: novelSchema.optional(),
  script: scriptSchema.optional(),
  storyboard: storyboardSchema,
  video: videoSchema.optional(),
  assets: assetsSchema.optional(),
  creative_brief: creativeBriefSchema.optional(),
  world_setting: worldSettingSchema.optional(),
  outline_v2: outlineV2Schema.optional(),
  episode_outlines: episodeOutlinesSchema.optional(),
  growth_curve: growthCurveFieldSchema.optional(),
  pacing_curve: pacingCurveSchema.optional(),
  emotion_curve: emotionCurveSchema.optional(),
  asset_cards: assetCardsSchema.optional(),
  relationship_graph: relationshipGraphSchema.optional(),
  promise_registry: promiseRegistrySchema.optional(),
  info_release_map: infoReleaseMapSchema.optional(),
  scene_graph: sceneGraphSchema.optional(),
  arc_registry: arcRegistrySchema.optional(),
  creative_preferences: creativePreferencesSchema.optional(),
  /** By the fields' own keys, for those fields that have been written or marked. */
  field_metadata: z.partialRecord(creativeFieldKeySchema, fieldMetadataSchema).optional(),
});
export type ProjectDocument = z.infer<typeof projectDocumentSchema>;
