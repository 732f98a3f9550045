import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { givenFields } from "../record-rules/given-fields";
import { draftList } from "../record-rules/list-draft";
import { partialRecord } from "../record-rules/partial-record";

export const episodeOutlineStatusSchema = z.enum(["planned", "drafted", "revised", "locked"]);
export type EpisodeOutlineStatus = z.infer<typeof episodeOutlineStatusSchema>;

const texts = z.array(z.string()).default([]);

/** The plan of roughly one chapter. */
export const episodeOutlineSchema = z.object({
  id: nonEmptyText,
  /** The place in story order. The stored list keeps the order in which episodes were added. */
  index: countFromZero,
  title: nonEmptyText,
  purpose: z.string().optional(),
  summary: z.string().optional(),
  core_event: z.string().optional(),
  character_progressions: z
    .array(z.object({ characterId: nonEmptyText, from: z.string(), to: z.string() }))
    .default([]),
  emotional_beats: texts,
  pacing_beats: texts,
  foreshadowing: texts,
  /** Earlier foreshadowing paid off here. */
  payoffs: texts,
  hook: z.string().optional(),
  dependsOn: texts,
  /** The outline phase that the episode belongs to. An episode may be planned before its phase. */
  phase_ref: nonEmptyText.optional(),
  status: episodeOutlineStatusSchema.default("planned"),
});
export type EpisodeOutline = z.infer<typeof episodeOutlineSchema>;

export const newEpisode = (
  planned: Pick<EpisodeOutline, "id" | "index" | "title"> & Partial<EpisodeOutline>,
): EpisodeOutline => ({
  character_progressions: [],
  emotional_beats: [],
  pacing_beats: [],
  foreshadowing: [],
  payoffs: [],
  dependsOn: [],
  status: "planned",
  ...planned,
});

export const episodeOutlinesSchema = z.array(episodeOutlineSchema);

/** A null `phase_ref` detaches the episode from its phase. */
export const episodeUpdatePatchSchema = partialRecord(episodeOutlineSchema.omit({ id: true })).extend({
  phase_ref: nonEmptyText.nullish(),
});
export type EpisodeUpdatePatch = z.infer<typeof episodeUpdatePatchSchema>;

export const episodeActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add_episode"), episode: episodeOutlineSchema }),
  z.object({ op: z.literal("update_episode"), episodeId: nonEmptyText, patch: episodeUpdatePatchSchema }),
  z.object({ op: z.literal("remove_episode"), episodeId: nonEmptyText }),
]);
export type EpisodeAction = z.infer<typeof episodeActionSchema>;

/** Adding an episode under a taken id and changing an episode that is not there do nothing. */
export function applyEpisodeActions(
  episodes: readonly EpisodeOutline[],
  actions: readonly EpisodeAction[],
): EpisodeOutline[] {
  const draft = draftList(episodes);
  for (const action of actions) {
    if (action.op === "add_episode") {
      if (!draft.find(action.episode.id)) draft.append(action.episode);
    } else if (action.op === "update_episode") {
      const episode = draft.find(action.episodeId);
      if (episode) draft.replace(patchedEpisode(episode, action.patch));
    } else if (action.op === "remove_episode") {
      draft.remove(action.episodeId);
    }
  }
  return draft.items();
}

function patchedEpisode(episode: EpisodeOutline, patch: EpisodeUpdatePatch): EpisodeOutline {
  const { phase_ref: phase, ...fields } = givenFields(patch);
  const patched: EpisodeOutline = { ...episode, ...fields, id: episode.id };
  if (phase === null) delete patched.phase_ref;
  else if (phase !== undefined) patched.phase_ref = phase;
  return patched;
}
