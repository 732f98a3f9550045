import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { storyTimesInTurns } from "./in-turns";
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
    for await (const storyTimes of storyTimesInTurns(listings.listWorldSlices(projectId))) {
      for (const anchor of statistics.listWorldAnchorStats(projectId, { storyTimes })) anchors.set(anchor.t, anchor);
      for (const activity of statistics.listWorldSubjectActivityStats(projectId, { storyTimes })) {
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

  /** Ends in the turn in which nothing is left to renew. */
  const renew = async (projectId: string, { anchors, activities, changedTimes, changedSubjects }: ProjectCounts) => {
    for (;;) {
      if (changedTimes.size > 0) {
        const storyTimes = [...changedTimes];
        const renewed = statistics.listWorldAnchorStats(projectId, { storyTimes });
        for (const t of storyTimes) anchors.delete(t);
        for (const anchor of renewed) anchors.set(anchor.t, anchor);
        changedTimes.clear();
      }
      const [subjectId] = changedSubjects;
      if (subjectId === undefined) return;
      const [activity] = statistics.listWorldSubjectActivityStats(projectId, { subjectIds: [subjectId] });
      if (activity) activities.set(subjectId, activity);
      else activities.delete(subjectId);
      changedSubjects.delete(subjectId);
      // A hero's thousands of changes alone take some 20 ms.
      await nextTurn();
    }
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
      await renew(projectId, counts);
      return { anchors: [...counts.anchors.values()], activities: [...counts.activities.values()] };
    },
  };
}

function together(before: SubjectActivity | undefined, more: SubjectActivity): SubjectActivity {
  if (!before) return more;
  return {
    subjectId: more.subjectId,
    patchCount: before.patchCount + more.patchCount,
    firstStoryTime: Math.min(before.firstStoryTime, more.firstStoryTime),
    lastStoryTime: Math.max(before.lastStoryTime, more.lastStoryTime),
    axes: [...new Set([...before.axes, ...more.axes])],
  };
}
