import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { spansInTurns } from "./in-turns";
import type { createWorldListings } from "./world-listings";
import type { createWorldStatistics, SubjectActivity, WorldAnchor } from "./world-statistics";

/** What a write to the ledger has changed. */
export interface WorldChange {
  storyTimes: Iterable<number>;
  subjectIds: Iterable<string>;
}

interface ProjectCounts {
  anchors: Map<number, WorldAnchor>;
  activities: Map<string, SubjectActivity>;
  /** What was written since it was counted. */
  changedTimes: Set<number>;
  changedSubjects: Set<string>;
  counted: Promise<void>;
}

/**
 * How much each story time and each subject holds. To count a long novel takes over a second, so the counts are kept, and
 * only what was written to is counted anew.
 */
export function createWorldCounts(
  { getDb }: Pick<StoryDatabase, "getDb">,
  listings: Pick<ReturnType<typeof createWorldListings>, "listWorldSlices">,
  statistics: ReturnType<typeof createWorldStatistics>,
) {
  // A database that is opened again may have been brought up to date in between.
  const known = new WeakMap<Database, Map<string, ProjectCounts>>();
  const countsOfProjects = () => {
    const db = getDb();
    const counts = known.get(db) ?? new Map<string, ProjectCounts>();
    known.set(db, counts);
    return counts;
  };

  const countAll = async (projectId: string, { anchors, activities }: ProjectCounts) => {
    for await (const span of spansInTurns(listings.listWorldSlices(projectId))) {
      for (const anchor of statistics.listWorldAnchorStats(projectId, span)) anchors.set(anchor.t, anchor);
      for (const activity of statistics.listWorldSubjectActivityStats(projectId, span)) {
        activities.set(activity.subjectId, together(activities.get(activity.subjectId), activity));
      }
    }
  };

  const start = (projectId: string): ProjectCounts => {
    const counts: ProjectCounts = {
      anchors: new Map(),
      activities: new Map(),
      changedTimes: new Set(),
      changedSubjects: new Set(),
      counted: Promise.resolve(),
    };
    const projects = countsOfProjects();
    projects.set(projectId, counts);
    counts.counted = countAll(projectId, counts).catch((error) => {
      projects.delete(projectId);
      throw error;
    });
    return counts;
  };

  const renew = (projectId: string, { anchors, activities, changedTimes, changedSubjects }: ProjectCounts) => {
    if (changedTimes.size > 0) {
      for (const t of changedTimes) anchors.delete(t);
      const renewed = statistics.listWorldAnchorStats(projectId, { storyTimes: [...changedTimes] });
      for (const anchor of renewed) anchors.set(anchor.t, anchor);
    }
    if (changedSubjects.size > 0) {
      for (const id of changedSubjects) activities.delete(id);
      const renewed = statistics.listWorldSubjectActivityStats(projectId, { subjectIds: [...changedSubjects] });
      for (const activity of renewed) activities.set(activity.subjectId, activity);
    }
    changedTimes.clear();
    changedSubjects.clear();
  };

  return {
    noteWorldChange(projectId: string, { storyTimes, subjectIds }: WorldChange): void {
      const counts = countsOfProjects().get(projectId);
      for (const t of storyTimes) counts?.changedTimes.add(t);
      for (const id of subjectIds) counts?.changedSubjects.add(id);
    },

    /** As they are when the answer comes, in no particular order. */
    async readWorldCounts(projectId: string): Promise<{ anchors: WorldAnchor[]; activities: SubjectActivity[] }> {
      const counts = countsOfProjects().get(projectId) ?? start(projectId);
      await counts.counted;
      renew(projectId, counts);
      return { anchors: [...counts.anchors.values()], activities: [...counts.activities.values()] };
    },
  };
}

function together(before: SubjectActivity | undefined, span: SubjectActivity): SubjectActivity {
  if (!before) return span;
  return {
    subjectId: span.subjectId,
    patchCount: before.patchCount + span.patchCount,
    firstStoryTime: Math.min(before.firstStoryTime, span.firstStoryTime),
    lastStoryTime: Math.max(before.lastStoryTime, span.lastStoryTime),
    axes: [...new Set([...before.axes, ...span.axes])],
  };
}
