/*
 * Projects the artifacts of the nodes that run over a chapter's text and record what it changes:
 * world state, emotion, promises, arcs, summary, time, cast and feedback. Each projector first
 * asks whether the node did its work (unread, degraded, ok, checked) and only then counts, since
 * an empty list alone cannot tell "nothing found" from "not looked at". The results are either one
 * line with counts or a capped list of items whose total may be larger than the list.
 */
import {
  FEEDBACK_LEDGER_ARTIFACT_KEYS,
  isFilledText,
  listOf,
  type NodeText,
  recordOf,
  recordsIn,
  textIn,
  textsIn,
  type WorldPatchAxis,
} from "@tessary/shared-contracts";
import { CHAIN_ARTIFACT_ITEMS_CAP, capped, fromArtifact, lineOf, numCount, type Projector } from "./line-parts";

/** The chapter has not been read for this: what is told of it must not look like "nothing new". */
const UNREAD = lineOf("unread");

/**
 * The axis only picks the label's key, such as "axis.physical"; the artifact is read the same way
 * for each axis.
 */
export function worldExtractorProjector(axis: WorldPatchAxis): Projector {
  return fromArtifact(({ patches, subjects, unread }) => {
    if (unread === true) return UNREAD;
    // Counts every entry, also those that are no records and yield no item: [patch, "?", { path:
    // "x" }] gives two items and a total of 3.
    const total = listOf(patches).length;
    const names = new Map(recordsIn(subjects).map(({ id, name }) => [id, textIn(name)]));
    const items = recordsIn(patches).map(({ subjectId, path, summary }) => {
      // Without a name the subject's id is shown less its prefix, so "character:4" becomes "4". A
      // patch without a subject is told by its summary or path alone.
      const subject = names.get(subjectId) || textIn(subjectId).replace(/^\w+:/, "");
      return named(subject, capped(summary) || capped(path));
    });
    const label = { key: `axis.${axis}`, values: { n: listOf(subjects).length } };
    return { kind: "items", label, items: items.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total };
  });
}

export const worldMergeProjector = fromArtifact(({ writes, totalPatches, totalSubjects, writeErrors, failedAxes }) => {
  const failed = listOf(writeErrors).length;
  const unread = textsIn(failedAxes).length;
  return lineOf(
    "worldState",
    { moments: listOf(writes).length, changes: numCount(totalPatches), subjects: numCount(totalSubjects) },
    failed > 0 ? { key: "slicesNotStored", values: { n: failed } } : "",
    unread > 0 ? { key: "axesUnread", values: { n: unread } } : "",
  );
});

const EMOTION_FLAGS: Readonly<Record<string, string>> = {
  character_setpoint_violation: "emotionStands",
  reader_topology_violation: "readerUnmoved",
  dtw_distance_high: "emotionOffPlan",
};

export const emotionVerifyProjector = fromArtifact(({ degraded, flags }) => {
  // Asked before the flags: with no curve to compare there may be none, which would read as "as
  // planned".
  if (degraded === true) return lineOf("emotionNoCurve");
  const raised = textsIn(flags);
  if (raised.length === 0) return lineOf("emotionAsPlanned");
  // Each flag brings its separator in front, and the first brings "" instead. With 50 flags all
  // are listed; with 51 the list stops at 50 and the part behind it says 51. An unknown flag is
  // shown as it stands.
  const listed = raised.slice(0, CHAIN_ARTIFACT_ITEMS_CAP).flatMap((flag, at): NodeText[] => {
    const known = EMOTION_FLAGS[flag];
    return [at > 0 ? { key: "separator" } : "", known ? { key: known } : flag];
  });
  const isCut = raised.length > CHAIN_ARTIFACT_ITEMS_CAP;
  return lineOf("emotion", { flags: listed }, isCut ? { key: "inAll", values: { n: raised.length } } : "");
});

const PROMISE_ACTIONS: Readonly<Record<string, string>> = {
  add_promise: "promiseMade",
  add_beat: "promiseAdvanced",
  update_beat: "beatChanged",
  remove_promise: "promiseRemoved",
  remove_beat: "beatRemoved",
};

export const promiseEmergenceProjector = fromArtifact((artifact) => {
  const { actions, actionsProduced, applied, gapsDetected, writeError, unread } = artifact;
  if (unread === true) return UNREAD;
  const stored = listOf(actions).length;
  if (stored === 0) return lineOf("noPromises", { n: numCount(gapsDetected) });
  const items = recordsIn(actions).map(({ type, promise, beat, patch }) => {
    // The first filled text wins: the promise's title, then the beat's note, then the patch's
    // note. With none of them the action stands alone.
    const said = [recordOf(promise)?.title, recordOf(beat)?.note, recordOf(patch)?.note].find(isFilledText);
    const known = PROMISE_ACTIONS[textIn(type)];
    return named(known ? { key: known } : textIn(type), capped(said));
  });
  // The artifact may hold fewer actions than were produced: 50 kept of 120 gives 120. A missing or
  // zero actionsProduced falls back to the number kept.
  const total = numCount(actionsProduced) > 0 ? numCount(actionsProduced) : stored;
  const isStored = applied === true ? "promisesStored" : "promises";
  // A write error outweighs applied, so both together are told as not stored.
  const label = { key: hasWriteError(writeError) ? "promisesNotStored" : isStored };
  return { kind: "items", label, items: items.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total };
});

export const arcEmergenceProjector = fromArtifact((artifact) => {
  const { beats, writeError, unread } = artifact;
  if (unread === true) return UNREAD;
  const declared = listOf(beats).length;
  if (declared === 0) return lineOf("noBeats");
  // Candidates are told beside the declared beats and not added to them; a count that is absent
  // reads 0.
  const candidates = {
    lines: numCount(artifact.lineCandidates),
    volumes: numCount(artifact.volumeCandidates),
    growth: numCount(artifact.growthCandidates),
  };
  return lineOf("beats", { n: declared, ...candidates }, hasWriteError(writeError) ? { key: "notStored" } : "");
});

/** Something and what is said of it, where both are known. */
const named = (name: NodeText, what: string): NodeText =>
  name && what ? { key: "named", values: { name, what } } : name || what;

/**
 * Presence decides and not content: an empty string is still an error, so a plain truth test would
 * lose it.
 */
function hasWriteError(writeError: unknown): boolean {
  return writeError !== undefined && writeError !== null;
}

export const chapterSummaryProjector = fromArtifact(({ ok, truncated }) => {
  if (ok !== true) return lineOf("noSummary");
  return lineOf(truncated === true ? "summaryCut" : "summaryWritten");
});

export const storytimeDriftProjector = fromArtifact(({ checked, warnings }) => {
  // Without this an unchecked chapter, having no warnings, would be told as lying inside its
  // scenes.
  if (checked !== true) return lineOf("timeUnchecked");
  const outside = listOf(warnings).length;
  if (outside > 0) return lineOf("timeOutside", { n: outside });
  return lineOf("timeInside");
});

export const mentionLedgerProjector = fromArtifact(({ ok, rowCount, signals }) => {
  if (ok !== true) return lineOf("castNotStored");
  return lineOf("cast", { n: numCount(rowCount), signals: listOf(signals).length });
});

export const storySyncProjector = fromArtifact(({ patches, summary, unread }) =>
  unread === true ? UNREAD : lineOf("storySync", { n: listOf(patches).length, summary: capped(summary) }),
);

/**
 * The total is the length of the shared key list, so one written entry of three reads 1/3.
 */
export const feedbackLedgerProjector = fromArtifact(({ written }) => {
  const entries = textsIn(written);
  if (entries.length === 0) return lineOf("feedbackNotStored");
  return lineOf("feedback", { n: entries.length, total: FEEDBACK_LEDGER_ARTIFACT_KEYS.length });
});
