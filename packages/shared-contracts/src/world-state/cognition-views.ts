import { givenFields } from "../record-rules/given-fields";
import type { JsonValue } from "../record-rules/json-value";
import { isRecord } from "../text/record";
import { stableJsonStringify } from "./canonical-json";
import { getValueByPointer } from "./json-pointer";
import { applyPatches, reduceSubject } from "./patch-fold";
import { patchesBySubject } from "./subject-patches";
import type { ReducedState, WorldPatch } from "./world-records";
import { WORLD_SNAPSHOT_SUBJECT_CAP } from "./world-snapshot";

export type BeliefStatus = "believes_true" | "suspects" | "believes_false";

/** The members of a cognition state that hold facts by id, and how the character stands to them. */
export const COGNITION_KEY_TO_STATUS = {
  knows: "believes_true",
  believes: "believes_true",
  suspects: "suspects",
  misunderstands: "believes_false",
} as const satisfies Record<string, BeliefStatus>;

export interface BelievedFact {
  path: string;
  status: BeliefStatus;
  value: JsonValue;
  hasReaderPerceivedLayer: boolean;
}

export interface BeliefView {
  characterSubjectId: string;
  facts: BelievedFact[];
}

export interface CognitionSnapshot {
  characters: BeliefView[];
}

/** The versions of one fact: as it is, as the reader was led to see it, and as a character sees it. */
export interface PerspectiveViews {
  objective?: JsonValue;
  readerPerceived?: JsonValue;
  characterPerceived?: JsonValue;
}

export type PerspectiveDivergence = "objective_vs_reader" | "objective_vs_character" | "reader_vs_character";

export interface PerspectiveGap {
  factPath: string;
  hasObjective: boolean;
  hasReaderPerceived: boolean;
  hasCharacterPerceived: boolean;
  divergences: PerspectiveDivergence[];
}

/** What a character knows, believes, suspects and misunderstands at story time `at`, or at the latest. */
export function getCognitionAtTime(
  patches: readonly WorldPatch[],
  characterSubjectId: string,
  at?: number,
): ReducedState {
  return reduceSubject(patches.filter(isCognitive), characterSubjectId, at).state;
}

/** What everyone has in mind at the story time of a scene, by subject id; undefined when nobody has anything. */
export function compileCognitionForScene(
  scene: { storyTime: number },
  patches: readonly WorldPatch[],
): Record<string, ReducedState> | undefined {
  const untilScene = patches.filter((patch) => isCognitive(patch) && patch.storyTime <= scene.storyTime);
  const minds = [...patchesBySubject(untilScene)]
    .map(([subjectId, own]) => [subjectId, applyPatches({}, own).state] as const)
    .filter(([, state]) => Object.keys(state).length > 0);
  return minds.length > 0 ? Object.fromEntries(minds) : undefined;
}

/** The facts of the first characters to appear. Undefined, and never empty, when there are none to show. */
export function buildCognitionSnapshot(
  patches: readonly WorldPatch[],
  subjectCap = WORLD_SNAPSHOT_SUBJECT_CAP,
): CognitionSnapshot | undefined {
  const characters = [...patchesBySubject(patches.filter(isCognitive))]
    .slice(0, subjectCap)
    .map(([subjectId, own]) => projectBeliefStatus(applyPatches({}, own).state, subjectId))
    .filter((view) => view.facts.length > 0);
  return characters.length > 0 ? { characters } : undefined;
}

export function projectBeliefStatus(state: ReducedState, characterSubjectId: string): BeliefView {
  const facts = Object.entries(state).flatMap(([bucket, members]) => {
    if (!isFactBucket(bucket) || !isRecord(members)) return [];
    const status = COGNITION_KEY_TO_STATUS[bucket];
    return Object.entries(members).map(([factId, value]) => ({
      path: `/${bucket}/${factId}`,
      status,
      value,
      hasReaderPerceivedLayer: isLayeredValue(value),
    }));
  });
  return { characterSubjectId, facts };
}

/** Holds the version that the reader was led to see, beside the objective one. */
export function isLayeredValue(value: JsonValue | undefined): value is Record<string, JsonValue> {
  return isRecord(value) && Object.hasOwn(value, "reader_perceived");
}

export function projectPerspective(state: ReducedState, factPath: string): PerspectiveViews {
  const value = getValueByPointer(state, factPath);
  if (!isLayeredValue(value)) return givenFields({ characterPerceived: value });
  return givenFields({
    objective: getValueByPointer(value, "/objective"),
    readerPerceived: getValueByPointer(value, "/reader_perceived"),
  });
}

/** Null when the versions that are there agree. */
export function detectPerspectiveGap(views: PerspectiveViews, factPath: string): PerspectiveGap | null {
  const { objective, readerPerceived, characterPerceived } = views;
  const divergences: PerspectiveDivergence[] = [];
  if (differ(objective, readerPerceived)) divergences.push("objective_vs_reader");
  if (differ(objective, characterPerceived)) divergences.push("objective_vs_character");
  if (differ(readerPerceived, characterPerceived)) divergences.push("reader_vs_character");
  if (divergences.length === 0) return null;
  return {
    factPath,
    hasObjective: objective !== undefined,
    hasReaderPerceived: readerPerceived !== undefined,
    hasCharacterPerceived: characterPerceived !== undefined,
    divergences,
  };
}

function differ(a: JsonValue | undefined, b: JsonValue | undefined): boolean {
  return a !== undefined && b !== undefined && stableJsonStringify(a) !== stableJsonStringify(b);
}

function isCognitive(patch: WorldPatch): boolean {
  return patch.axis === "cognitive";
}

function isFactBucket(name: string): name is keyof typeof COGNITION_KEY_TO_STATUS {
  return Object.hasOwn(COGNITION_KEY_TO_STATUS, name);
}
