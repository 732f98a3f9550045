/*
 * Compares a stored outline or episode list with a proposed one. The `as…` functions first reduce
 * unknown values to well-formed items and drop the rest; the items are then matched, phases and
 * episodes by id, turning points and constraints by position. The result is a list of differences
 * with counts, and equal items do not appear in it. Nothing is kept between calls and the inputs
 * are not altered.
 */
import {
  isFilledText,
  type MajorTurningPoint,
  majorTurningPointTypeSchema,
  type OutlinePhase,
  recordOf,
  recordsIn,
  textsIn,
} from "@tessary/shared-contracts";
import { memberChanges } from "./plan-changes";

/** One place of two lists that differ there. */
export type Change<Item> =
  | { kind: "added"; after: Item }
  | { kind: "removed"; before: Item }
  | { kind: "changed"; before: Item; after: Item };
export type ChangeKind = Change<unknown>["kind"];

/** The texts of the outline itself, in the order in which they are shown. */
export const CORE_FIELD_KEYS = [
  ...(["story_type", "writing_style", "central_conflict", "main_goal"] as const),
  ...(["ending_direction", "characters", "arc_design_notes", "pacing_design_notes"] as const),
] as const;
export type CoreFieldKey = (typeof CORE_FIELD_KEYS)[number];

/**
 * Also the order in which the changes of a phase are listed. A member that is not named here can
 * change without the phase counting as changed.
 */
export const PHASE_FIELD_KEYS = ["title", "goal", "antagonist", "climax", "hook", "estimated_chapters"] as const;
export type PhaseFieldKey = (typeof PHASE_FIELD_KEYS)[number];

export interface CoreChange {
  key: CoreFieldKey;
  kind: ChangeKind;
  /**
   * Absent when the text was added, as `after` is when it was removed. An empty string is a text
   * like others and does not count as absent.
   */
  before?: string;
  after?: string;
}

export type PhaseChange =
  | { kind: "added" | "removed"; phase: OutlinePhase }
  /** `phase`: its new form. An absent value reads as an empty text. */
  | { kind: "changed"; phase: OutlinePhase; changes: { key: PhaseFieldKey; oldText: string; newText: string }[] };

export interface OutlineDiff {
  core: CoreChange[];
  phases: PhaseChange[];
  turningPoints: Change<MajorTurningPoint>[];
  constraints: Change<string>[];
  /**
   * `coreRewrites` counts all differences in the core texts, added and removed ones included.
   */
  stats: { addedPhases: number; addedTurningPoints: number; coreRewrites: number };
}

export const EPISODE_TEXT_KEYS = ["purpose", "summary", "core_event", "hook"] as const;
export type EpisodeTextKey = (typeof EPISODE_TEXT_KEYS)[number];

export interface Episode extends Partial<Record<EpisodeTextKey, string>> {
  id: string;
  title: string;
  /**
   * Counts from zero; also zero where the source gives no finite number.
   */
  index: number;
  /** All else that is planned for it, such as its foreshadowing. */
  plans: Record<string, unknown>;
}

export interface EpisodeDiff {
  entries: Change<Episode>[];
  stats: Record<ChangeKind, number>;
}

/** Neither side has to be what it should: the stored value may be missing, the proposed one comes from a model. */
export function diffOutline(before: unknown, after: unknown): OutlineDiff {
  // Whatever is no record counts as an empty one. With nothing stored, all usable parts of the
  // proposal are additions; a proposal that is no record would make all of the old parts removals,
  // so callers that show the result check `isStructuredDiffable` first.
  const [old, proposed] = [recordOf(before) ?? {}, recordOf(after) ?? {}];
  const core = diffCore(old, proposed);
  const phases = diffPhases(asPhases(old.phases), asPhases(proposed.phases));
  const turningPoints = diffTurningPoints(
    asTurningPoints(old.major_turning_points),
    asTurningPoints(proposed.major_turning_points),
  );
  const constraints = diffConstraints(textsIn(old.constraints), textsIn(proposed.constraints));
  const stats = {
    addedPhases: countOf("added", phases),
    addedTurningPoints: countOf("added", turningPoints),
    coreRewrites: core.length,
  };
  return { core, phases, turningPoints, constraints, stats };
}

export function diffEpisodes(before: unknown, after: unknown): EpisodeDiff {
  // A change of position in the array alone is not noticed; a move shows only through `index`.
  const entries = diffById(asEpisodes(before), asEpisodes(after), episodeChanged);
  const stats = {
    added: countOf("added", entries),
    removed: countOf("removed", entries),
    changed: countOf("changed", entries),
  };
  return { entries, stats };
}

/** Where the author finds the first of the new volumes. */
export function firstAddedPhaseId(before: unknown, after: unknown): string | undefined {
  // Built from usable phases only, so one that had no title before counts as new once it has one.
  const known = new Set(asPhases(recordOf(before)?.phases).map(({ id }) => id));
  return asPhases(recordOf(after)?.phases).find(({ id }) => !known.has(id))?.id;
}

/**
 * Looks only at the proposed value, since a missing old one can still be compared.
 */
export function isStructuredDiffable(field: string, after: unknown): boolean {
  if (field === "outline") return recordOf(after) !== undefined;
  return field === "episode_outlines" && Array.isArray(after);
}

/** A value as the author reads it. */
export function prettyPatchData(data: unknown): string {
  if (typeof data === "string") return data;
  try {
    // `JSON.stringify` returns undefined for undefined or a function, hence the fallback. It
    // throws for cycles and bigints, which the catch turns into plain text.
    return JSON.stringify(data, null, 2) ?? String(data);
  } catch {
    return String(data);
  }
}

/**
 * Goes through the known keys in their order and ignores other members. A value that is not a
 * string counts as missing.
 */
export function diffCore(before: Record<string, unknown>, after: Record<string, unknown>): CoreChange[] {
  return CORE_FIELD_KEYS.flatMap((key) => {
    const [old, proposed] = [asText(before[key]), asText(after[key])];
    if (old === proposed) return [];
    // Both sides cannot be undefined here, since equal ones have returned already. From nothing to
    // "" is "added", from "a" to "" is "changed".
    const kind = old === undefined ? "added" : proposed === undefined ? "removed" : "changed";
    return { key, kind, before: old, after: proposed };
  });
}

/**
 * Turns the general changes into the form for phases. `diffById` reports only that two phases
 * differ, so the fields are worked out once more for the changed ones.
 */
export function diffPhases(before: readonly OutlinePhase[], after: readonly OutlinePhase[]): PhaseChange[] {
  return diffById(before, after, (old, proposed) => changesOfPhase(old, proposed).length > 0).map((change) => {
    if (change.kind === "removed") return { kind: "removed", phase: change.before };
    if (change.kind === "added") return { kind: "added", phase: change.after };
    return { kind: "changed", phase: change.after, changes: changesOfPhase(change.before, change.after) };
  });
}

/**
 * The templates turn 9 into "9" and a missing value into "", which lets numbers and texts be
 * compared alike and makes absent equal to empty.
 */
const changesOfPhase = (before: OutlinePhase, after: OutlinePhase) =>
  PHASE_FIELD_KEYS.map((key) => ({ key, oldText: `${before[key] ?? ""}`, newText: `${after[key] ?? ""}` })).filter(
    ({ oldText, newText }) => oldText !== newText,
  );

/** By position: turning points have nothing else by which to know them again. */
export const diffTurningPoints = (before: readonly MajorTurningPoint[], after: readonly MajorTurningPoint[]) =>
  diffByPosition(before, after, (a, b) => differIn(["type", "label", "description"], a, b));

/**
 * Inserting at the front makes the following places differ too: ["甲"] against ["乙", "甲"] gives one
 * change and one addition.
 */
export const diffConstraints = (before: readonly string[], after: readonly string[]) =>
  diffByPosition(before, after, (a, b) => a !== b);

/**
 * Index, title and texts are compared directly; the plans can hold lists and records, so they are
 * left to `memberChanges`.
 */
export const episodeChanged = (before: Episode, after: Episode): boolean =>
  differIn(["index", "title", ...EPISODE_TEXT_KEYS], before, after) ||
  memberChanges(before.plans, after.plans).length > 0;

/**
 * Strict comparison, fit for strings and numbers. Lists or records would differ merely by being
 * other objects.
 */
const differIn = <Item>(keys: readonly (keyof Item)[], a: Item, b: Item) => keys.some((key) => a[key] !== b[key]);

/** What the new list holds comes first, in its order, then what has gone. */
function diffById<Item extends { id: string }>(
  before: readonly Item[],
  after: readonly Item[],
  differ: (before: Item, after: Item) => boolean,
): Change<Item>[] {
  // If an id occurs twice in the old list, the later item is the one compared.
  const formerById = new Map(before.map((item) => [item.id, item]));
  // Holds the ids of the new list, by which the old items that are gone are told from the rest.
  const kept = new Set(after.map(({ id }) => id));
  return [
    ...after.flatMap((item): Change<Item>[] => {
      // Two new items with the same id are both compared with the same former one and may both be
      // reported, so an id is not unique among the changes.
      const former = formerById.get(item.id);
      if (!former) return [{ kind: "added", after: item }];
      return differ(former, item) ? [{ kind: "changed", before: former, after: item }] : [];
    }),
    ...before.filter(({ id }) => !kept.has(id)).map((item) => ({ kind: "removed", before: item }) as const),
  ];
}

/**
 * `Item extends {}` keeps null and undefined out of the lists, so that undefined at a place can
 * only mean that the list has ended.
 */
function diffByPosition<Item extends {}>(
  before: readonly Item[],
  after: readonly Item[],
  differ: (before: Item, after: Item) => boolean,
): Change<Item>[] {
  // Runs to the end of the longer list: lengths 2 and 3 give the places 0, 1 and 2, the last with
  // only one side.
  return Array.from({ length: Math.max(before.length, after.length) }).flatMap((_, at): Change<Item>[] => {
    const [old, proposed] = [before[at], after[at]];
    // One of the lists reaches each place, so the empty result for two missing sides is there for
    // the types.
    if (old === undefined) return proposed === undefined ? [] : [{ kind: "added", after: proposed }];
    if (proposed === undefined) return [{ kind: "removed", before: old }];
    return differ(old, proposed) ? [{ kind: "changed", before: old, after: proposed }] : [];
  });
}

/**
 * Asks only for a `kind`, so it serves phase changes as well as the general ones.
 */
const countOf = (kind: ChangeKind, changes: readonly { kind: ChangeKind }[]): number =>
  changes.filter((change) => change.kind === kind).length;

/**
 * Keeps the empty string, which `diffCore` tells apart from a missing text.
 */
const asText = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
/**
 * NaN and the infinities are dropped along with values of other types; a number written as text is
 * not converted.
 */
const asNumber = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

const asPhases = (value: unknown): OutlinePhase[] =>
  recordsIn(value).flatMap(({ id, title, goal, antagonist, climax, hook, estimated_chapters }) => {
    // Without an id a phase cannot be matched, and without a title it cannot be headed, so it is
    // dropped whole. The other members are optional and only lose their value when it is of the
    // wrong type.
    if (!isFilledText(id) || !isFilledText(title)) return [];
    return {
      id,
      title,
      goal: asText(goal),
      antagonist: asText(antagonist),
      climax: asText(climax),
      hook: asText(hook),
      estimated_chapters: asNumber(estimated_chapters),
    };
  });

const asTurningPoints = (value: unknown): MajorTurningPoint[] =>
  recordsIn(value).flatMap(({ type, label, description }) => {
    // `safeParse` does not throw; for an unknown type `data` is undefined and the entry is dropped
    // below.
    const known = majorTurningPointTypeSchema.safeParse(type).data;
    return known && isFilledText(label) ? { type: known, label, description: asText(description) } : [];
  });

/**
 * Members not named in the pattern, such as `phase_ref` or `foreshadowing`, gather in `plans`. An
 * absent status reads as "planned", so an episode that leaves it out equals one that states it;
 * null is not replaced.
 */
const asEpisodes = (value: unknown): Episode[] =>
  recordsIn(value).flatMap(({ id, title, index, purpose, summary, core_event, hook, status = "planned", ...plans }) => {
    if (!isFilledText(id) || !isFilledText(title)) return [];
    const texts = {
      purpose: asText(purpose),
      summary: asText(summary),
      core_event: asText(core_event),
      hook: asText(hook),
    };
    // The status goes back into the plans, so that a change of it is found by `memberChanges` like
    // that of other members.
    return { id, title, index: asNumber(index) ?? 0, ...texts, plans: { ...plans, status } };
  });
