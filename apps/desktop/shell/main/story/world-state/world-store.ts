import type { AssetCard, WorldPatchInput, WorldPatchSource, WorldSubject } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import { createChapterSummaries } from "./chapter-summaries";
import { createWorldCheckpoints } from "./checkpoints";
import { forgetEpisode } from "./forget-episode";
import { mergeSubjects } from "./migrate-subject-ids";
import { backfillWorldSliceEpisodeIds, placeEpisodes } from "./slice-episodes";
import { insertWorldSlice, markAmendmentsOvertaken, type PlacedSliceInput } from "./slice-writes";
import { type ResolvedSubjects, resolveSubjectIdentity, type SubjectRegistration } from "./subject-identity";
import { createSynopses } from "./synopses";
import { createCardFinder, tieToCards } from "./tie-to-cards";
import { createWorldCounts } from "./world-counts";
import { createWorldListings } from "./world-listings";
import { createWorldStatistics } from "./world-statistics";

export type WorldStore = ReturnType<typeof createWorldStore>;

/**
 * What changes in the story's world, moment by moment. The state of a subject is never stored as such: it is folded
 * from the subject's patches, from the first one or from a checkpoint. Projects are named by their registry id.
 */
export function createWorldStore(database: StoryDatabase) {
  const listings = createWorldListings(database);
  const checkpoints = createWorldCheckpoints(database);
  const statistics = createWorldStatistics(database, listings);
  const { noteWorldChange, readWorldCounts } = createWorldCounts(database, listings, statistics);
  let writeCount = 0;
  return {
    ...listings,
    ...checkpoints,
    ...createChapterSummaries(database, checkpoints),
    ...createSynopses(database),
    ...statistics,
    readWorldCounts,

    /**
     * To be called right before the write of its result, with nothing in between. With the project's cards it also finds
     * the card behind a subject.
     */
    resolveWorldSubjectIdentity(
      projectId: string,
      subjects: readonly SubjectRegistration[],
      patches: readonly WorldPatchInput[],
      cards: readonly AssetCard[] = [],
    ): ResolvedSubjects {
      const tied = tieToCards(cards, listings.listWorldSubjects(projectId), subjects, patches);
      return resolveSubjectIdentity(tied.stored, tied.subjects, patches);
    },

    /** For whoever has changed the cards: a subject that now goes by the name of one of them becomes that one. */
    mergeSubjectsOfCards(projectId: string, cards: readonly AssetCard[], log: Pick<Logger, "warn">): void {
      const findCard = createCardFinder(cards);
      const isNewcomer = (subject: WorldSubject) => !subject.sourceCardId && findCard(subject) !== undefined;
      if (!listings.listWorldSubjects(projectId).some(isNewcomer)) return;
      const { subjectIds } = mergeSubjects(database.getDb(), projectId, log, findCard);
      if (subjectIds.length === 0) return;
      noteWorldChange(projectId, { storyTimes: [], subjectIds });
      writeCount++;
    },

    insertWorldSlice(
      projectId: string,
      slice: PlacedSliceInput,
      patches: readonly WorldPatchInput[],
      subjects: readonly SubjectRegistration[],
      source: WorldPatchSource,
    ): void {
      noteWorldChange(projectId, insertWorldSlice(database, projectId, slice, patches, subjects, source));
      writeCount++;
    },

    /** For a chapter whose text was rewritten. */
    markAmendmentsOvertaken: (projectId: string, episodeId: string): void =>
      markAmendmentsOvertaken(database.getDb(), projectId, episodeId),

    /** For a chapter that was deleted. */
    forgetEpisode(projectId: string, episodeId: string): void {
      noteWorldChange(projectId, forgetEpisode(database, projectId, episodeId));
      writeCount++;
    },

    /** For chapters that have moved in the outline. */
    placeEpisodes: (projectId: string, indexById: ReadonlyMap<string, number>): void =>
      database.transaction((db) => placeEpisodes(db, projectId, indexById)),

    /** Grows with every write, so that whoever reads in several turns can tell whether all of it belongs together. */
    countWorldWrites: () => writeCount,

    backfillWorldSliceEpisodeIds: (projectId: string, indexById?: ReadonlyMap<string, number>): number =>
      backfillWorldSliceEpisodeIds(database, projectId, indexById),
  };
}
