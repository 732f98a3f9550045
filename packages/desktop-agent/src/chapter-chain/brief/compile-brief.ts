/*
 * Builds the brief for one chapter out of the leader's wishes and the project's stored plan. A run
 * first settles which episode is meant, then fetches the neighbouring chapters' texts, compiles
 * the fields, checks the result against the schema and shortens it to fit the prompt. The leader's
 * fields stay unchecked until that schema step, so the code before it reads them defensively. Only
 * the brief is returned; the other results are written straight into `run.artifacts`, which all
 * steps share. A brief that fails the schema becomes an error artifact and is not thrown.
 */
import {
  buildCompileReport,
  buildStoryPlanSegment,
  type ChapterBrief,
  chapterBriefSchema,
  collectRelevantDecisions,
  computeReadiness,
  givenFields,
  isFilledText,
  isRecord,
  readSettingsCompileSegments,
  type StoryDecision,
  storyDecisionSchema,
  textUnlessBlank,
  validationIssues,
  validItems,
  WORLD_SNAPSHOT_SUBJECT_CAP,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
import type { ChainNode, NodeContract, RunSnapshot } from "../../contracts/chapter-chain";
import { logger } from "../../runs/logger";
import { readChapterLabels } from "../../tools/chapter-labels";
import { NEXT_OPENING_KEY, PREVIOUS_ENDING_KEY } from "../artifact-keys";
import { chapterStoryTimes } from "../chapter-story-times";
import { indexByEpisodeId, resolveEpisodeIndex } from "../episode-order";
import { isValidInfoReleaseMap, isValidPromiseRegistry, readSceneGraph } from "../story-artifacts";
import { fetchNextOpening, fetchPreviousEnding } from "../story-reads/previous-ending";
import { fetchCognitionSnapshotViaTool, fetchWorldStateSnapshotsViaTool } from "../story-reads/world-reads";
import { castCognition, castStates, statesForWriter } from "./cast-states";
import { chapterCast, planInWords } from "./chapter-cast";
import { compileCharacterProgressions } from "./character-progressions";
import { compileEmotionTarget } from "./emotion-target";
import { compileInfoRelease } from "./information-release";
import {
  collectChapterSceneIds,
  collectChapterStoryTimes,
  compilePlotPoints,
  type StatesByStoryTime,
} from "./plot-points";
import { compilePromiseTasks } from "./promise-tasks";
import { collectRecompileHints } from "./recompile-hints";

const CHAPTER_BRIEF_KEY = "chapter_brief";
const COMPILE_REPORT_KEY = "compile_report";
/** Both are those of the chapter's cast when it begins. */
const WORLD_STATE_KEY = "world_state_snapshot";
const COGNITION_KEY = "cognition_snapshot";

/**
 * Of the produced keys only the first travels back through `stateKey`. The others are set on the
 * run's artifacts along the way, so a new side result has to be added here as well as where it is
 * written.
 */
export const BRIEF_COMPILER_CONTRACT = {
  nodeId: "brief-compiler-node",
  displayName: "Brief Compiler Node",
  inputSchemaName: "chapterBriefInput",
  outputSchemaName: "chapterBriefSchema",
  requiredArtifactKeys: ["chapter_brief_input", "scene_graph"],
  producedArtifactKeys: [
    CHAPTER_BRIEF_KEY,
    COMPILE_REPORT_KEY,
    WORLD_STATE_KEY,
    COGNITION_KEY,
    PREVIOUS_ENDING_KEY,
    NEXT_OPENING_KEY,
  ],
  sideEffects: [],
} as const satisfies NodeContract;

/**
 * Without an episode the brief is still compiled, but only from what concerns the whole story.
 */
interface BriefInput {
  episodeId?: string;
  /** What the leader wants of the chapter, unchecked. */
  leaderBrief: Readonly<Record<string, unknown>>;
}

/** Joins what the leader wants of a chapter with what the project has planned for it. Calls no model. */
export function createBriefCompilerNode(): ChainNode {
  return {
    contract: BRIEF_COMPILER_CONTRACT,
    async run({ requirement, run }) {
      const input = resolveBriefInput(run.artifacts.chapter_brief_input, requirement);
      const { artifacts, projectPath } = run;
      const place = [projectPath, artifacts.episode_outlines, input.episodeId] as const;
      // Both neighbours are stored before anything is compiled, so they are in the run even when
      // the brief is rejected below.
      artifacts[PREVIOUS_ENDING_KEY] = await fetchPreviousEnding(...place);
      artifacts[NEXT_OPENING_KEY] = await fetchNextOpening(...place);
      // From here on `compiled.data` is used and not the raw object: fields that the schema does
      // not know are gone from it.
      const compiled = chapterBriefSchema.safeParse(await compileBrief(run, input));
      if (!compiled.success) {
        const message = `brief schema reject: ${validationIssues(compiled.error).join("; ")}`;
        const artifact = { error: true, nodeId: BRIEF_COMPILER_CONTRACT.nodeId, message };
        return { stateKey: CHAPTER_BRIEF_KEY, artifact };
      }
      // Shortening needs a valid brief, so a rejected one leaves no compile report.
      return { stateKey: CHAPTER_BRIEF_KEY, artifact: fitIntoPrompt(run, compiled.data, input.episodeId) };
    },
  };
}

/** The starters of a run pass the episode as its requirement too. */
export function resolveBriefInput(raw: unknown, requirement: string): BriefInput {
  // A blank requirement becomes undefined and not an empty string, because later steps take
  // undefined to mean that there is no episode.
  const fallback = requirement.trim() || undefined;
  if (!isRecord(raw)) return { episodeId: fallback, leaderBrief: {} };
  // A record without an inner `brief` is itself the leader's brief. With `{ goal: "对信" }` and the
  // requirement " e2 " the episode is `e2` and the goal is kept; an `episodeId` beside the goal
  // would not choose the chapter.
  if (!isRecord(raw.brief)) return { episodeId: fallback, leaderBrief: raw };
  // In the wrapped form the record's own episode goes before the requirement.
  return { episodeId: isFilledText(raw.episodeId) ? raw.episodeId : fallback, leaderBrief: raw.brief };
}

/** What was compiled takes the place of the leader's fields of the same names. */
async function compileBrief({ artifacts, projectPath }: RunSnapshot, { episodeId, leaderBrief }: BriefInput) {
  const sceneGraph = readSceneGraph(artifacts.scene_graph);
  const sceneIds = collectChapterSceneIds(sceneGraph, episodeId);
  const outlines = artifacts.episode_outlines;
  // Besides returning the states for the plot points, this call puts the two snapshots of the
  // chapter's beginning into the artifacts.
  const states = await readCastStates({ artifacts, projectPath }, { episodeId, leaderBrief });
  // A registry or release map that is not valid counts as absent: the chapter loses its tasks or
  // phrases but still gets a brief.
  const promises = isValidPromiseRegistry(artifacts.promise_registry) ? artifacts.promise_registry : undefined;
  const releaseMap = isValidInfoReleaseMap(artifacts.info_release_map) ? artifacts.info_release_map : undefined;
  const release = compileInfoRelease(releaseMap, episodeId, sceneIds);
  const decisions = validItems(storyDecisionSchema, artifacts.story_decisions);
  const hints = collectRecompileHints(artifacts.plan_review);

  // Readiness is about what the leader has said, and that is not checked yet.
  const intent = { goal: textUnlessBlank(leaderBrief.goal) };
  // Settings that are blank count as none.
  const hasSettings = textUnlessBlank(artifacts.settings_context) !== undefined;
  // The order matters: the leader's fields are spread first, and each field named after them wins
  // even when its value is undefined. Hints or directives that the leader wrote therefore never
  // pass as compiled ones. For the three texts on knowledge and hints that use `??`, a filled text
  // of the leader's goes before the compiled phrase, and a blank one gives way to it.
  return givenFields({
    ...leaderBrief,
    plotPoints: compilePlotPoints(sceneGraph, episodeId, outlines, states),
    promiseTasks: compilePromiseTasks(promises, episodeId, sceneIds),
    openDecisions: compileOpenDecisions(decisions, episodeId),
    readiness: computeReadiness(intent, sceneGraph, episodeId ?? "", hasSettings),
    readerKnows: textUnlessBlank(leaderBrief.readerKnows) ?? release.readerKnows,
    protagonistKnows: textUnlessBlank(leaderBrief.protagonistKnows),
    mustHide: textUnlessBlank(leaderBrief.mustHide) ?? release.mustHide,
    hintOnly: textUnlessBlank(leaderBrief.hintOnly) ?? release.hintOnly,
    manipulationDirectives: release.directives.length > 0 ? release.directives : undefined,
    emotionTarget: compileEmotionTarget(leaderBrief.emotionTarget, artifacts.director_emotion_target),
    characterProgressions: compileCharacterProgressions(
      outlines,
      episodeId,
      artifacts.growth_curve,
      artifacts.asset_cards,
    ),
    recompileHints: hints.length > 0 ? hints : undefined,
  });
}

/** Where the chapter's cast stands before each of its scenes. Leaves what the reviewer has to know of them in the run. */
async function readCastStates(
  { artifacts, projectPath }: Pick<RunSnapshot, "artifacts" | "projectPath">,
  { episodeId, leaderBrief }: BriefInput,
): Promise<StatesByStoryTime> {
  const { scene_graph, episode_outlines, asset_cards } = artifacts;
  const sceneGraph = readSceneGraph(scene_graph);
  const start = chapterStoryTimes(sceneGraph, episode_outlines, episodeId).min;
  // The chapter's start goes first, and the set drops repeats: a start of 7 with scenes at 7, 7
  // and 8 asks for 7 and 8 only. The list must keep its order from here on, since the snapshots
  // are matched to it by position.
  const storyTimes = [...new Set([start, ...collectChapterStoryTimes(sceneGraph, episodeId)])];
  // The same cast, cap and chapter limit serve the world states and the cognition snapshot, so
  // both speak of the same people.
  const cast = {
    subjectIds: chapterCast(artifacts, episodeId, leaderBrief),
    subjectCap: WORLD_SNAPSHOT_SUBJECT_CAP,
    before: resolveEpisodeIndex(episode_outlines, episodeId),
  };
  const plan = planInWords(artifacts, episodeId, leaderBrief);
  const places = indexByEpisodeId(episode_outlines);
  // Names for the outdated chapters below; a chapter without a label is called by its number.
  const labels = await readChapterLabels(projectPath);
  /** The latest first. */
  const outdatedChapters = ({ outdatedEpisodeIds = [] }: WorldStateSnapshot) =>
    outdatedEpisodeIds
      .map((id) => ({ id, place: places.get(id) ?? Infinity }))
      .filter(({ place }) => place < (cast.before ?? 0))
      .sort((one, other) => other.place - one.place)
      .map(({ id, place }) => labels.get(id) ?? `第${place + 1}章`);
  // When no snapshots come back, the list is empty and the brief is compiled without states.
  const snapshots = (await fetchWorldStateSnapshotsViaTool(projectPath, storyTimes, cast)) ?? [];
  const states = new Map(
    storyTimes.flatMap((storyTime, at) => {
      // A time without a snapshot gets no entry in the map, which differs from an entry for a
      // snapshot that holds nobody.
      const snapshot = snapshots[at];
      if (!snapshot) return [];
      const states = castStates(snapshot, asset_cards, plan);
      return [[storyTime, statesForWriter(states, outdatedChapters(snapshot))] as const];
    }),
  );
  // Asked for the start alone: what the cast knows is needed as the chapter opens, not scene by
  // scene.
  const cognition = await fetchCognitionSnapshotViaTool(projectPath, start, cast);
  // Set even when there is no state for the start, so that a value from an earlier compile does
  // not stay behind.
  artifacts[WORLD_STATE_KEY] = states.get(start);
  artifacts[COGNITION_KEY] = cognition && castCognition(cognition, asset_cards, plan);
  return states;
}

/** What the author has not settled yet, for the whole story or for this episode. */
export function compileOpenDecisions(
  decisions: readonly StoryDecision[] | undefined,
  episodeId: string | undefined,
): NonNullable<ChapterBrief["openDecisions"]> {
  // An open decision tied to another episode is left out; with no episode only those for the whole
  // story remain.
  const open = collectRelevantDecisions(decisions, { status: "open", episodeId });
  // Only these three fields go into the brief; the reason and the date stay behind.
  return open.map(({ id, summary, risk }) => ({ id, summary, risk }));
}

/** Shortens a brief that would not fit beside the settings, and leaves the account of it in the run. */
function fitIntoPrompt({ artifacts }: RunSnapshot, brief: ChapterBrief, episodeId = ""): ChapterBrief {
  // These share the prompt with the brief. They are handed over as fixed, and it is the brief that
  // is shortened to make room.
  const fixedSegments = [
    ...readSettingsCompileSegments(artifacts.settings_context_report),
    buildStoryPlanSegment(readSceneGraph(artifacts.scene_graph), episodeId, artifacts.asset_cards),
  ];
  const { brief: fitting, tier, report } = buildCompileReport(brief, fixedSegments);
  // Stored on each successful compile, also when nothing had to be shortened.
  artifacts[COMPILE_REPORT_KEY] = report;
  if (report.degraded) {
    const actions = report.degraded.map(({ segment, action }) => `${segment}:${action}`).join(" | ");
    const { total, overloaded } = report;
    logger.warn({ tier, total, overloaded, actions }, "brief-compiler-node: brief shortened to fit the compile budget");
  }
  return fitting;
}
