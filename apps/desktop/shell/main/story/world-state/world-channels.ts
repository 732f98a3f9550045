/*
 * Answers the world panel's requests over IPC by reading the world store. Each request passes its
 * schema before the store is asked. The overview joins the kept counts with the subjects and
 * slices as listed, while a slice detail is built from the changes at one story time. Both also
 * show subjects that were changed but never registered.
 */
import {
  compareCodeUnits,
  groupByKey,
  type WorldOverview,
  type WorldSliceDetail,
  worldOverviewRequestSchema,
  worldSliceDetailRequestSchema,
  worldSubjectDetailRequestSchema,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { anchorRowFor, countPatches, subjectRowFor, unregisteredSubject } from "./panel-rows";
import type { WorldStore } from "./world-store";

export interface WorldChannelsNeeds {
  worldStore: WorldStore;
}

/** What the world panel shows: the whole story, one story time, one subject. */
export function registerWorldIpc(channels: DesktopChannels, { worldStore }: WorldChannelsNeeds): void {
  channels.answer("world:overview", (request) => {
    const { projectId } = worldOverviewRequestSchema.parse(request);
    return readOverview(worldStore, projectId);
  });
  channels.answer("world:slice-detail", (request) => {
    const { projectId, t } = worldSliceDetailRequestSchema.parse(request);
    return readSliceDetail(worldStore, projectId, t);
  });
  channels.answer("world:subject-detail", (request) => {
    const { projectId, subjectId } = worldSubjectDetailRequestSchema.parse(request);
    return { patches: worldStore.listWorldPatches(projectId, subjectId) };
  });
}

async function readOverview(worldStore: WorldStore, projectId: string): Promise<WorldOverview> {
  // The only wait in here. Subjects and slices are listed after it without another pause; listed
  // before it, they could lack what was written while a long count ran.
  const counts = await worldStore.readWorldCounts(projectId);
  const activities = new Map(counts.activities.map((activity) => [activity.subjectId, activity]));
  const registered = worldStore.listWorldSubjects(projectId);
  const registeredIds = new Set(registered.map(({ id }) => id));
  const others = counts.activities
    .filter(({ subjectId }) => !registeredIds.has(subjectId))
    .sort((one, other) => compareCodeUnits(one.subjectId, other.subjectId));

  const slices = groupByKey(worldStore.listWorldSlices(projectId), ({ storyTime }) => storyTime);
  // The kept counts come unordered, and `latestT` below takes the last anchor, so it depends on
  // this sort: anchors at 7 and 3 give 7, no anchors give null.
  const anchors = counts.anchors
    .map((anchor) => anchorRowFor(anchor, slices.get(anchor.t)))
    .sort((one, other) => one.t - other.t);
  return {
    subjects: [
      ...registered.map((subject) => subjectRowFor(subject, activities.get(subject.id))),
      ...others.map((activity) =>
        subjectRowFor(unregisteredSubject(activity.subjectId, activity.firstStoryTime), activity),
      ),
    ],
    anchors,
    patchTotal: anchors.reduce((total, { patchCount }) => total + patchCount, 0),
    latestT: anchors.at(-1)?.t ?? null,
  };
}

function readSliceDetail(worldStore: WorldStore, projectId: string, t: number): WorldSliceDetail {
  // The last argument selects exactly this story time. Passed as `at`, it would also bring in
  // every earlier change.
  const patches = worldStore.listWorldPatches(projectId, undefined, undefined, [], t);
  const bySubject = [...groupByKey(patches, ({ subjectId }) => subjectId)];
  const subjects = new Map(worldStore.listWorldSubjects(projectId).map((subject) => [subject.id, subject]));
  const subjectIds = bySubject.map(([subjectId]) => subjectId);
  // Counted over the whole story: a subject with 1 change at t and 40 in all has a `patchCount` of
  // 40 here.
  const activities = new Map(
    worldStore
      .listWorldSubjectActivityStats(projectId, { subjectIds })
      .map((activity) => [activity.subjectId, activity]),
  );
  return {
    anchor: anchorRowFor(countPatches(t, patches), worldStore.listWorldSlices(projectId, { storyTime: t })),
    groups: bySubject
      .sort(([one], [other]) => compareCodeUnits(one, other))
      .map(([subjectId, own]) => {
        const activity = activities.get(subjectId);
        // An unregistered subject dates from its first change anywhere: opened at 5 but first
        // changed at 2, it gets 2.
        const subject = subjects.get(subjectId) ?? unregisteredSubject(subjectId, activity?.firstStoryTime ?? t);
        return { subject: subjectRowFor(subject, activity), patches: own };
      }),
  };
}
