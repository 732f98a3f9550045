/*
 * Gathers what the project's records say of each scene in a batch and turns it into signals, then
 * into text. The assembler indexes scenes, outlines, edges and releases once, and small helpers
 * then fill in one aspect each for every scene. Missing records lead to undefined, zero or an
 * empty list instead of an error. The formatter works on a finished signal and needs the project
 * only to replace ids with names. Nothing here ranks the scenes.
 */
import {
  type CommitmentEntry,
  commitmentEntrySchema,
  type EmotionCurve,
  type EpisodeOutline,
  FORWARD_EDGE_TYPES,
  givenFields,
  groupByKey,
  type InfoReleaseEntry,
  isFilledText,
  type PromiseRegistry,
  recordOf,
  type SceneEmotionSignal,
  type SceneGraph,
  type SceneInfoReleaseSignal,
  type SceneNode,
  type SceneWeightSignal,
  validItems,
} from "@tessary/shared-contracts";
import type { BatchProject } from "./batch-project";
import { type OutlineById, outlinesById, resolveSceneEpisode, sceneDisplayName } from "./scene-chapters";
import { ANCHOR_ROLES } from "./scene-plan";

/** An outline is rich when so many of its fields, and so many of the scene's own, say something. */
export const RICH_EPISODE_SIGNAL_MIN = 5;
/**
 * Counted out of four details of the scene; the minimum above is counted out of nine outline
 * fields. Both must be reached.
 */
export const RICH_SCENE_DETAIL_MIN = 2;

/**
 * The scene graph is required here, while the helpers accept that the promise registry, the
 * emotion curve and the release map are missing.
 */
export interface SignalSources
  extends Pick<BatchProject, "episodeOutlines" | "promiseRegistry" | "emotionCurve" | "infoReleaseMap"> {
  sceneGraph: SceneGraph;
  /** How many changes the world state holds of each subject. */
  worldStatePatchCounts: ReadonlyMap<string, number>;
}

/** What plain facts say of the weight of each scene. The judgement is the leader's. */
export function assembleSceneWeightSignals(
  sources: SignalSources,
  sceneIds: readonly string[],
  chapterMap: Readonly<Record<string, string>> = {},
): SceneWeightSignal[] {
  const { sceneGraph, episodeOutlines, promiseRegistry, emotionCurve, infoReleaseMap, worldStatePatchCounts } = sources;
  const scenes = new Map(sceneGraph.nodes.map((scene) => [scene.id, scene]));
  const outlineById = outlinesById(episodeOutlines);
  // Counted once for the whole batch, so that the edges are not walked again for each scene.
  const edgeCounts = countCausalEdges(sceneGraph, sceneIds);
  const releases = groupByKey(infoReleaseMap?.entries ?? [], ({ sceneRef }) => sceneRef);

  return sceneIds.flatMap((sceneId) => {
    const scene = scenes.get(sceneId);
    // An id without a node is skipped, so the result can be shorter than `sceneIds`. Match signals
    // by their `sceneId`, not by position.
    if (!scene) return [];
    const { storyTime, storyTimeLabel, role, lineTags, outcomeType, pacingRole, assetRefs = [] } = scene;
    const episodeId = resolveSceneEpisode(scene, outlineById);
    // Empty texts for the time label, the outcome and the pacing role become undefined, so that
    // they count as not given.
    return givenFields<SceneWeightSignal>({
      sceneId,
      episodeId,
      chapterId: chapterMap[sceneId],
      storyTime,
      storyTimeLabel: storyTimeLabel || undefined,
      role,
      anchorType: ANCHOR_ROLES.has(role) && role !== "normal" ? role : undefined,
      lineTags,
      outcomeType: outcomeType || undefined,
      pacingRole: pacingRole || undefined,
      causalEdgeCount: edgeCounts.get(sceneId) ?? 0,
      promiseBeats: promiseBeatsOf(sceneId, promiseRegistry),
      promiseDueTitles: promisesDue(episodeId, promiseRegistry, outlineById),
      emotion: emotionOf(sceneId, emotionCurve),
      infoRelease: infoReleaseOf(releases.get(sceneId)),
      worldStateSubjects: assetRefs.flatMap((subjectId) => {
        const patchCount = worldStatePatchCounts.get(subjectId) ?? 0;
        // A subject the world state holds no change of is left out; the others keep the order of
        // `assetRefs`.
        return patchCount > 0 ? [{ subjectId, patchCount }] : [];
      }),
      outlineRichness: outlineRichness(scene, episodeId === undefined ? undefined : outlineById.get(episodeId)),
    });
  });
}

/** Both ends of an edge count; only scenes of the batch are counted. */
function countCausalEdges({ edges }: SceneGraph, sceneIds: readonly string[]): Map<string, number> {
  // Every scene of the batch starts at zero. A missing key therefore means a scene outside the
  // batch, which the check for undefined below keeps out.
  const counts = new Map(sceneIds.map((id) => [id, 0]));
  for (const { type, from, to } of edges) {
    if (!FORWARD_EDGE_TYPES.has(type)) continue;
    // With s1 and s2 in the batch, an edge s2 to s1 adds one to both, and an edge from s1 to an
    // outside scene adds one to s1 alone.
    for (const id of [from, to]) {
      const count = counts.get(id);
      if (count !== undefined) counts.set(id, count + 1);
    }
  }
  return counts;
}

function promiseBeatsOf(
  sceneId: string,
  { promises, beats }: Pick<PromiseRegistry, "promises" | "beats"> = { promises: [], beats: [] },
): SceneWeightSignal["promiseBeats"] {
  return beats
    .filter(({ sceneRef }) => sceneRef === sceneId)
    .map(({ promiseId, kind }) => {
      // A beat may point to a promise that is not registered. It is kept without a title, and the
      // digest then shows the id.
      const promiseTitle = promises.find(({ id }) => id === promiseId)?.title;
      return { promiseId, kind, ...(promiseTitle && { promiseTitle }) };
    });
}

/**
 * Titles of the open promises whose deadline has come by this episode, overdue ones included.
 */
function promisesDue(
  episodeId: string | undefined,
  registry: PromiseRegistry | undefined,
  outlineById: OutlineById,
): string[] {
  if (episodeId === undefined) return [];
  const now = outlineById.get(episodeId)?.index;
  return (registry?.promises ?? [])
    .filter(({ status, deadlineEpisodeId }) => {
      if (status !== "open" || !deadlineEpisodeId) return false;
      const deadline = outlineById.get(deadlineEpisodeId)?.index;
      // At index 5 a deadline at index 3 or 5 is due and one at 6 is not. If either index is
      // unknown, the two cannot be compared, and only a deadline on this very episode counts.
      return deadline === undefined || now === undefined ? deadlineEpisodeId === episodeId : deadline <= now;
    })
    .map(({ title }) => title);
}

function emotionOf(sceneId: string, curve: EmotionCurve | undefined): SceneEmotionSignal | undefined {
  // The first point that refers to the scene is used; later ones for the same scene are ignored.
  const point = curve?.points.find(({ refId }) => refId === sceneId);
  if (!point) return undefined;
  const { sceneMood, sceneVad, characters } = point;
  return {
    ...(sceneMood && { sceneMood }),
    ...(sceneVad && { sceneVad }),
    characters: characters.map(({ characterId, emotion, emotionEnd }) => ({
      characterId,
      emotion,
      ...(emotionEnd && { emotionEnd }),
    })),
  };
}

function infoReleaseOf(entries: readonly InfoReleaseEntry[] | undefined): SceneInfoReleaseSignal | undefined {
  // Undefined says that the map has no entry for this scene, and the digest then leaves the fact
  // out.
  if (!entries) return undefined;
  // Counts the single items and not the lists: one entry revealing two things and another
  // withholding one give a reveal count of 2, a withhold count of 1 and an entry count of 2. An
  // entry may lack either list.
  const lengthOf = (lists: readonly (readonly string[] | undefined)[]) => lists.flatMap((list) => list ?? []).length;
  return {
    entryCount: entries.length,
    modes: [...new Set(entries.flatMap(({ directive }) => directive?.mode ?? []))],
    revealCount: lengthOf(entries.map(({ reveal }) => reveal)),
    withholdCount: lengthOf(entries.map(({ withhold }) => withhold)),
  };
}

function outlineRichness(
  { storyTimeLabel, outcomeType, pacingRole, assetRefs = [] }: SceneNode,
  outline: EpisodeOutline | undefined,
): SceneWeightSignal["outlineRichness"] {
  // "none" means that there is no outline for the episode. An outline with every field empty is
  // still "sparse".
  if (!outline) return "none";
  const { summary, purpose, core_event, hook } = outline;
  const { emotional_beats, pacing_beats, foreshadowing, payoffs, character_progressions } = outline;
  // A text of blanks alone says nothing, so it is trimmed before it counts; a list counts once it
  // has an item.
  const episodeSignals = [
    ...[summary, purpose, core_event, hook].map((text) => Boolean(text?.trim())),
    ...[emotional_beats, pacing_beats, foreshadowing, payoffs, character_progressions].map(({ length }) => length > 0),
  ];
  const sceneDetails = [storyTimeLabel, outcomeType, pacingRole, assetRefs.length > 0];
  // An outline with all nine fields filled stays sparse if its scene has only one detail.
  const isRich =
    countTrue(episodeSignals) >= RICH_EPISODE_SIGNAL_MIN && countTrue(sceneDetails) >= RICH_SCENE_DETAIL_MIN;
  return isRich ? "rich" : "sparse";
}

const countTrue = (facts: readonly unknown[]): number => facts.filter(Boolean).length;

/** The signal in two lines for the leader. */
export function formatSignalDigest(
  signal: SceneWeightSignal,
  { sceneGraph: graph, cardNames }: Pick<BatchProject, "sceneGraph" | "cardNames">,
): string {
  const { sceneId, episodeId, chapterId, lineTags, anchorType, causalEdgeCount, outcomeType, pacingRole } = signal;
  const { promiseBeats, promiseDueTitles, emotion, infoRelease, worldStateSubjects, outlineRichness } = signal;
  const name = sceneDisplayName(graph?.nodes.find(({ id }) => id === sceneId));
  // A line tag without an entry in the graph is shown as its id.
  const lineNames = new Map(graph?.lines.map((line) => [line.id, line.name]));
  const lines = lineTags.map((id) => lineNames.get(id) ?? id);
  // A missing episode is passed over, but a missing chapter is spelled out.
  const told = [episodeId && ` episodeId=${episodeId}`, chapterId ? ` chapterId=${chapterId}` : "（还没有章节）"];
  // Facts that are not known come out as undefined or empty text and are filtered before joining,
  // so no stray separators appear. The edge count and the richness are always told, even at 0 or
  // "none".
  const facts = [
    anchorType && `锚点=${anchorType}`,
    `因果边=${causalEdgeCount}`,
    outcomeType && `结果=${outcomeType}`,
    pacingRole && `张弛=${pacingRole}`,
    listed(
      "Promise节拍=",
      promiseBeats.map(({ kind, promiseTitle, promiseId }) => `${kind}:${promiseTitle || promiseId}`),
    ),
    listed("Promise到期=", promiseDueTitles),
    emotion && `情绪目标=${emotion.sceneMood || "-"}(${emotion.characters.length}角色)`,
    infoRelease && `信息释放=${infoRelease.entryCount}条[${infoRelease.modes.join("/") || "-"}]`,
    listed(
      "world-state在场=",
      worldStateSubjects.map(({ subjectId }) => cardNames.get(subjectId) ?? subjectId),
    ),
    `大纲=${outlineRichness}`,
  ];
  return [
    `  · ${sceneId}「${name}」${told.filter(isFilledText).join("")}${listed(" 线=", lines)}`,
    `    ${facts.filter(isFilledText).join("；")}`,
  ].join("\n");
}

/**
 * An empty list gives empty text, label included, so that no label stands without a value.
 */
const listed = (label: string, items: readonly string[]): string =>
  items.length > 0 ? `${label}${items.join("/")}` : "";

/** What the genre owes its readers: the measure by which the leader weighs the scenes. */
export function extractGenreCommitments(creativeBrief: unknown): CommitmentEntry[] {
  return validItems(commitmentEntrySchema, recordOf(creativeBrief)?.commitments);
}
