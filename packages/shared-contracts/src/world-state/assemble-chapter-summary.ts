/*
 * Condenses what the caller has gathered about subjects, patches, promises and beats into one
 * bounded summary of a chapter. Subjects are first split into active and dormant, and promises
 * into changes, open ones and coming payoffs; each resulting list is then cut to its cap, with one
 * shared flag recording whether anything was lost. Notes on missing sources and a token estimate
 * come last. The helpers sort before the cut, so their order decides which entries survive, and
 * they leave the input arrays unchanged.
 */
import { givenFields } from "../record-rules/given-fields";
import { groupByKey } from "../record-rules/keyed-list";
import { derivePromiseStage } from "../story-ledgers/promise-progress";
import type { PromiseBeat, PromiseEntry } from "../story-ledgers/promise-records";
import type { PromiseStanding } from "../story-ledgers/promises-by-chapter";
import { compareCodeUnits } from "../text/code-unit-order";
import { estimateTextTokens } from "../text/token-estimate";
import {
  CHARACTER_END_STATES_CAP,
  type ChapterStateSummary,
  type CharacterEndState,
  FORESHADOW_CHANGES_CAP,
  type ForeshadowChange,
  NEW_ENTITIES_CAP,
  NEXT_CHAPTER_PAYOFFS_CAP,
  type NewEntity,
  type NextChapterPayoff,
  OPEN_PROMISES_CAP,
  type OpenPromiseEntry,
  ORACLE_DORMANT_CAP,
  type OracleDormantEntry,
  RELATIONSHIP_CHANGES_CAP,
  type RelationshipChange,
} from "./chapter-state-summary";
import type { ReducedState, WorldPatch } from "./world-records";

/** A subject counts as active in the chapter where it last changed and in this many after it. */
const ACTIVE_CHAPTERS_AFTER_CHANGE = 2;

/**
 * `endState` and `lastActiveEpisodeIndex` are independent: a folded subject may have no known
 * index, and then the state alone can make it active.
 */
export interface ChapterSummarySubject {
  subjectId: string;
  type: string;
  name?: string;
  sourceCardId?: string;
  firstSeenStoryTime: number;
  /** The latest episode, up to this chapter, in which the subject changed. */
  lastActiveEpisodeIndex: number | null;
  lastChangedEpisodeId?: string;
  /** At the end of the chapter; only for the subjects that were folded. */
  endState?: ReducedState;
}

export interface ChapterSummaryInput {
  episodeId: string;
  episodeIndex: number | null;
  storyTimeStart: number | null;
  storyTimeEnd: number | null;
  /** Every registered subject. */
  subjects: readonly ChapterSummarySubject[];
  /**
   * Taken as belonging to the chapter; nothing here checks their story time against the range.
   */
  chapterPatches: readonly Pick<WorldPatch, "subjectId" | "path" | "op" | "axis" | "storyTime" | "summary">[];
  /** After this chapter. Null when the project has no promise registry. */
  promises: readonly PromiseStanding[] | null;
  /**
   * Must not contain this chapter's own beats, or the starting stage of a change would already
   * include them.
   */
  beatsBefore: readonly PromiseBeat[];
  chapterBeats: readonly PromiseBeat[];
  beatsNextEpisode: readonly PromiseBeat[];
  /**
   * When null, no payoffs are listed, even if `beatsNextEpisode` has entries.
   */
  nextEpisodeId: string | null;
}

/** Never fails on a missing source: the summary holds what there is and says what is missing. */
export function assembleChapterStateSummary(input: ChapterSummaryInput): {
  summary: ChapterStateSummary;
  tokenEstimate: number;
} {
  const { episodeId, episodeIndex, storyTimeStart, storyTimeEnd, promises } = input;
  const { active, dormant } = castByActivity(input.subjects, episodeIndex);
  const ledger = promises ? promiseLists(promises, input) : { changes: [], open: [], payoffs: [] };

  let truncated = false;
  // `||=` keeps the flag set once any list was too long. A list exactly at its cap is not
  // truncated: 12 end states pass, 13 set the flag. All cuts must run before `truncated` is copied
  // into the summary.
  const cut = <Item>(items: Item[], cap: number): Item[] => {
    truncated ||= items.length > cap;
    return items.slice(0, cap);
  };
  // Subjects without a state are dropped before the cut, so they take up no places under the cap.
  const lists = {
    characterEndStates: cut(active.flatMap(endStateOf), CHARACTER_END_STATES_CAP),
    oracleDormant: cut(dormant.map(dormantEntry), ORACLE_DORMANT_CAP),
    relationshipChanges: cut(relationshipChanges(input.chapterPatches), RELATIONSHIP_CHANGES_CAP),
    foreshadowChanges: cut(ledger.changes, FORESHADOW_CHANGES_CAP),
    newEntities: cut(newEntities(input), NEW_ENTITIES_CAP),
    openPromises: cut(ledger.open, OPEN_PROMISES_CAP),
    nextChapterPayoffs: cut(ledger.payoffs, NEXT_CHAPTER_PAYOFFS_CAP),
  };

  const notes: string[] = [];
  // Without the episode index `active` holds the folded subjects. If there are none and no subject
  // has an index either, nothing was degraded and no note is due.
  const activityIsKnown =
    active.length > 0 || input.subjects.some((subject) => subject.lastActiveEpisodeIndex !== null);
  if (episodeIndex === null && activityIsKnown) {
    notes.push("episode_outlines 缺 index：活跃 cast / dormancy 判定降级（仅收录已折叠 subject，不标 dormant）");
  }
  // Only null means a missing registry; an empty one gives empty lists and no note.
  if (!promises) notes.push("promise_registry 缺失：伏笔变更 / 未决承诺 / 下章回收降级为空");

  const summary: ChapterStateSummary = { episodeId, episodeIndex, storyTimeStart, storyTimeEnd, ...lists, truncated };
  if (notes.length > 0) summary.degradedNote = notes.join("；");
  return { summary, tokenEstimate: estimateChapterSummaryTokens(summary) };
}

/**
 * Measures the serialized JSON, member names and notes included, so a summary that is changed
 * afterwards needs a new estimate.
 */
export function estimateChapterSummaryTokens(summary: ChapterStateSummary): number {
  return estimateTextTokens(JSON.stringify(summary));
}

/**
 * Breaks ties by code units and not by locale, so equal input gives the same order everywhere.
 */
export const compareSubjectId = compareCodeUnits;

/** Both lists begin with the subjects that changed last. */
function castByActivity(subjects: readonly ChapterSummarySubject[], episodeIndex: number | null) {
  // An unknown index counts as -1 and so sorts behind episode 0.
  const latestFirst = subjects.toSorted(
    (a, b) =>
      (b.lastActiveEpisodeIndex ?? -1) - (a.lastActiveEpisodeIndex ?? -1) || compareSubjectId(a.subjectId, b.subjectId),
  );
  if (episodeIndex === null) return { active: latestFirst.filter((subject) => subject.endState), dormant: [] };
  const activeSince = episodeIndex - ACTIVE_CHAPTERS_AFTER_CHANGE;
  // Must come before the activity test: at episode index 1 `activeSince` is -1, which the -1
  // standing in for null would reach.
  const changed = latestFirst.filter((subject) => subject.lastActiveEpisodeIndex !== null);
  const isActive = (subject: ChapterSummarySubject) => (subject.lastActiveEpisodeIndex ?? -1) >= activeSince;
  return { active: changed.filter(isActive), dormant: changed.filter((subject) => !isActive(subject)) };
}

/**
 * Gives a list of one or none, so that `flatMap` drops subjects that were not folded or whose
 * state is empty.
 */
function endStateOf({ subjectId, name, type, endState = {} }: ChapterSummarySubject): CharacterEndState[] {
  return Object.keys(endState).length > 0 ? [givenFields({ subjectId, name, type, state: endState })] : [];
}

function dormantEntry({ subjectId, name, lastChangedEpisodeId }: ChapterSummarySubject): OracleDormantEntry {
  return givenFields({ subjectId, name, lastChangedEpisodeId });
}

/**
 * `filter` has already made a new array, so sorting in place does not touch the caller's. Patches
 * at the same story time keep their given order, and a cut loses the latest changes.
 */
function relationshipChanges(patches: ChapterSummaryInput["chapterPatches"]): RelationshipChange[] {
  return patches
    .filter((patch) => patch.axis === "relational")
    .sort((a, b) => a.storyTime - b.storyTime)
    .map(({ subjectId, path, op, summary, storyTime }) => ({
      subjectId,
      path,
      summary: summary ?? `${op} ${path}`,
      storyTime,
    }));
}

/**
 * Both ends of the chapter are needed and both are inclusive; with either unknown, no subject can
 * be called new.
 */
function newEntities({ subjects, storyTimeStart, storyTimeEnd }: ChapterSummaryInput): NewEntity[] {
  if (storyTimeStart === null || storyTimeEnd === null) return [];
  return subjects
    .filter(({ firstSeenStoryTime: seen }) => seen >= storyTimeStart && seen <= storyTimeEnd)
    .sort((a, b) => a.firstSeenStoryTime - b.firstSeenStoryTime || compareSubjectId(a.subjectId, b.subjectId))
    .map(({ subjectId, type, name, sourceCardId }) => givenFields({ subjectId, type, name, sourceCardId }));
}

function promiseLists(
  promises: readonly PromiseStanding[],
  { beatsBefore, chapterBeats, beatsNextEpisode, nextEpisodeId }: ChapterSummaryInput,
) {
  const byId = new Map(promises.map((standing) => [standing.promise.id, standing]));
  const before = groupByKey(beatsBefore, ({ promiseId }) => promiseId);

  // One entry for each beat. The stages are those before and after the whole chapter, so two beats
  // on one promise repeat the same change.
  const changes = chapterBeats.flatMap(({ promiseId, kind, sceneRef }): ForeshadowChange[] => {
    const standing = byId.get(promiseId);
    // A beat may name a promise that the registry does not have; it has no title or stage to
    // report.
    if (!standing) return [];
    const { promise, stage } = standing;
    const stageChange = { from: derivePromiseStage(promise, before.get(promiseId) ?? []), to: stage };
    return [{ promiseId, title: promise.title, stageChange, beatKind: kind, sceneRef }];
  });
  // Keeps the order of `promises`, so a cut drops the ones listed last, whatever their deadlines.
  const owed = promises.filter(({ isOwed, stage }) => isOwed && stage !== "paid_off");
  const open = owed.map(
    ({ promise: { id: promiseId, title, deadlineEpisodeId }, stage }): OpenPromiseEntry =>
      givenFields({ promiseId, title, stage, deadlineEpisodeId }),
  );
  const entries = owed.map(({ promise }) => promise);
  return { changes, open, payoffs: nextEpisodeId === null ? [] : payoffsDue(entries, beatsNextEpisode, nextEpisodeId) };
}

/** What the next chapter has beats for, and then what is due there without one. */
function payoffsDue(
  owed: readonly PromiseEntry[],
  beatsNextEpisode: readonly PromiseBeat[],
  nextEpisodeId: string,
): NextChapterPayoff[] {
  const owedById = new Map(owed.map((promise) => [promise.id, promise]));
  const payoffs = new Map<string, NextChapterPayoff>();
  const add = ({ id, title }: PromiseEntry, note?: string) => {
    // The first entry for a promise wins, so further beats or a deadline neither repeat it nor
    // replace its note.
    if (!payoffs.has(id)) payoffs.set(id, givenFields({ promiseId: id, title, note }));
  };
  // Runs before the deadlines so that a planned beat's own note is kept, and because the map
  // returns entries in the order they were added.
  for (const { promiseId, note } of beatsNextEpisode) {
    const promise = owedById.get(promiseId);
    if (promise) add(promise, note);
  }
  for (const promise of owed) {
    if (promise.deadlineEpisodeId === nextEpisodeId) add(promise, "deadline 到期");
  }
  return [...payoffs.values()];
}
