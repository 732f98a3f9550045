/*
 * Gathers five kinds of story threads from their stored sources into one object and records what
 * could not be had. Each source goes through its own collector inside a shared guard, which turns
 * an exception into a note and an empty result. Checks for absent sources add to the same list of
 * notes, and that list finally decides whether the outcome is degraded. The order of the steps
 * sets the order of the notes.
 */
import { givenFields } from "../../record-rules/given-fields";
import { cardNames } from "../../setting-cards/card-names";
import type { BookPlaces } from "../../story-ledgers/promises-by-chapter";
import { readGrowthCurves } from "../../story-ledgers/stored-growth-curves";
import { errorMessage } from "../../text/error-message";
import { type ArcCandidate, collectArcCandidates } from "./arc-candidates";
import { collectEmotionArcCandidates, type EmotionArcCandidate } from "./emotion-arc-candidate";
import { collectLineCandidates, type LineCandidate } from "./line-candidates";
import { collectPromiseCandidates, type PromiseCandidate } from "./promise-candidates";
import { collectThemeCandidates, type ThemeCandidate } from "./theme-candidate";

export interface CompletenessCandidatesInput {
  /** In any shape in which curves were ever stored. */
  growthCurveRaw?: unknown;
  /**
   * The source types are taken from the collectors' parameters, so a change there reaches this
   * input by itself.
   */
  sceneGraph?: Parameters<typeof collectLineCandidates>[0];
  emotionCurve?: Parameters<typeof collectEmotionArcCandidates>[0];
  emotionVerifyResult?: Parameters<typeof collectEmotionArcCandidates>[1];
  promiseRegistry?: Parameters<typeof collectPromiseCandidates>[0];
  projectTheme?: Parameters<typeof collectThemeCandidates>[0];
  currentEpisodeId?: string;
  /** Up to and including the current one. */
  writtenEpisodeIds?: readonly string[];
  indexByEpisodeId?: ReadonlyMap<string, number>;
  /** As stored. Whoever judges names people as the author does. */
  assetCards?: unknown;
}

/** Further back, a model only needs to know how many there were. */
export const LAST_CHAPTERS_TOLD = 50;

/** The long threads of the story, for a model to judge which are neglected. It reads them in this order. */
export interface CompletenessCandidates {
  arc: ArcCandidate[];
  line: LineCandidate[];
  emotionArc: EmotionArcCandidate | null;
  promise: PromiseCandidate[];
  theme: ThemeCandidate | null;
  currentEpisodeId?: string;
  /**
   * At most the last LAST_CHAPTERS_TOLD ids, in the order given.
   */
  writtenEpisodeIds: string[];
  degraded: boolean;
  /** Which threads are missing and why. */
  degradationNote: string;
}

/** A damaged source costs only its own threads. */
export function computeCompletenessCandidates(input: CompletenessCandidatesInput): CompletenessCandidates {
  const { growthCurveRaw, sceneGraph, emotionCurve, emotionVerifyResult, promiseRegistry, projectTheme } = input;
  const { currentEpisodeId, writtenEpisodeIds = [], indexByEpisodeId = new Map(), assetCards } = input;
  const notes: string[] = [];
  // Must be handed a function, not a finished value, because an error thrown while the arguments
  // are evaluated would escape the try.
  const collected = <Threads>(source: string, collect: () => Threads, none: Threads): Threads => {
    try {
      return collect();
    } catch (error) {
      notes.push(`${source}汇编异常（${errorMessage(error)}）`);
      return none;
    }
  };

  const arc = collected(
    "arc: growth_curve ",
    () => collectArcCandidates(readGrowthCurves(growthCurveRaw), writtenEpisodeIds, cardNames(assetCards)),
    [],
  );
  // Only null and undefined count as absent. An empty list is a source without curves and leaves
  // no note.
  if (growthCurveRaw === undefined || growthCurveRaw === null) {
    notes.push("arc: growth_curve 缺（source-missing，L2 跳过该类）");
  }
  const line = collected("line: scene_graph ", () => collectLineCandidates(sceneGraph, writtenEpisodeIds), []);
  if (!sceneGraph) notes.push("line: scene_graph 缺（source-missing，L2 跳过该类）");
  const emotionArc = collected(
    "emotion-arc: ",
    () => collectEmotionArcCandidates(emotionCurve, emotionVerifyResult),
    null,
  );
  // This also follows a failure of the collector, which leaves null as well, so one damaged source
  // can bring two notes. The theme below behaves alike.
  if (!emotionArc) notes.push("emotion-arc: emotion_curve 与 emotion_verify_result 均缺（source-missing）");
  const promise = collected(
    "promise: ",
    () => collectPromiseCandidates(promiseRegistry, currentEpisodeId, placesIn(sceneGraph, indexByEpisodeId)),
    [],
  );
  if (!promiseRegistry) notes.push("promise: promise_registry 缺（source-missing，L2 跳过该类）");
  const theme = collected("theme: ", () => collectThemeCandidates(projectTheme, sceneGraph), null);
  if (!theme) notes.push("theme: 无声明主题 + 无 themeMapping + 无 themeRef 线（source-missing）");

  // The cut to the latest chapters comes last, so the counts above still rest on all written
  // episodes. Of 60 ids, the last 50 are passed on. An empty current id is treated like none.
  return givenFields({
    arc,
    line,
    emotionArc,
    promise,
    theme,
    currentEpisodeId: currentEpisodeId || undefined,
    writtenEpisodeIds: writtenEpisodeIds.slice(-LAST_CHAPTERS_TOLD),
    degraded: notes.length > 0,
    degradationNote: notes.join("; "),
  });
}

/**
 * Called within the guarded function for the promises, so that a null scene, which throws here on
 * reading its id, costs only them. Of two scenes with the same id the later one wins.
 */
function placesIn(
  sceneGraph: CompletenessCandidatesInput["sceneGraph"],
  indexById: ReadonlyMap<string, number>,
): BookPlaces {
  const scenes = sceneGraph?.nodes ?? [];
  return { indexById, sceneById: new Map(scenes.map((scene) => [scene.id, scene])) };
}
