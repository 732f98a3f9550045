import {
  carryOver,
  type MajorTurningPoint,
  type MajorTurningPointType,
  majorTurningPointTypeSchema,
  type OutlinePhase,
  type OutlineV2,
  recordOf,
  recordsIn,
  saysTheSame,
  textIn,
  textsIn,
} from "@tessary/shared-contracts";

const TEXTS = [
  "story_type",
  "writing_style",
  "main_goal",
  "central_conflict",
  "ending_direction",
  "characters",
  "arc_design_notes",
  "pacing_design_notes",
] as const;
export type OutlineText = (typeof TEXTS)[number];

/** In the order of the menu. */
export const TURNING_POINT_TYPES: readonly MajorTurningPointType[] = majorTurningPointTypeSchema.options;

/** `key` tells the rows of a page apart and is never stored. */
export interface TurningPointRow extends Required<MajorTurningPoint> {
  key: string;
}
export interface ConstraintRow {
  key: string;
  text: string;
}

/** The outline as the author edits it: every text is there, and half-filled rows have their place. */
export interface WorkingCopy extends Record<OutlineText, string> {
  phases: readonly OutlinePhase[];
  turningPoints: readonly TurningPointRow[];
  constraints: readonly ConstraintRow[];
}

export function toWorkingCopy(stored: unknown): WorkingCopy {
  const outline = recordOf(stored) ?? {};
  const texts = Object.fromEntries(TEXTS.map((name) => [name, textIn(outline[name])]));
  return {
    ...(texts as Record<OutlineText, string>),
    phases: phasesOf(outline),
    turningPoints: toKeyedTurningPoints(outline.major_turning_points),
    constraints: toKeyed(textsIn(outline.constraints)),
  };
}

/** The copy that was made from `before`, after somebody else has stored another outline. The author's changes stay. */
export function joinWithStored(copy: WorkingCopy, before: unknown, stored: unknown): WorkingCopy {
  const former = toWorkingCopy(before);
  const next = toWorkingCopy(stored);
  const rows = {
    turningPoints: joinRows(copy.turningPoints, former.turningPoints, next.turningPoints),
    constraints: joinRows(copy.constraints, former.constraints, next.constraints),
  };
  return { ...carryOver({ ...former, ...rows }, { ...copy, ...rows }, { ...next, ...rows }), ...rows };
}

/** Nothing tells which row is which, so they change together. Those that the author is filling in stay. */
function joinRows<Row extends { key: string }>(own: readonly Row[], former: readonly Row[], next: readonly Row[]) {
  const content = (rows: readonly Row[]) => rows.map(({ key: _key, ...row }) => row);
  const isOwnUntouched = saysTheSame(content(own), content(former));
  return isOwnUntouched && !saysTheSame(content(former), content(next)) ? next : own;
}

/**
 * What is stored of a copy. A phase cannot be stored without a title: while that is blank, it keeps the one that it has in
 * `previous`, or gets the title of a new phase.
 */
export function buildOutline(copy: WorkingCopy, previous: unknown, newPhaseTitle: string): OutlineV2 {
  const storedTitle = ({ id }: OutlinePhase) => phasesOf(previous).find((phase) => phase.id === id)?.title;
  return {
    ...Object.fromEntries(TEXTS.filter((name) => copy[name]).map((name) => [name, copy[name]])),
    phases: copy.phases.map((phase) =>
      phase.title.trim() ? phase : { ...phase, title: storedTitle(phase) ?? newPhaseTitle },
    ),
    major_turning_points: toTurningPoints(copy.turningPoints),
    constraints: toStrings(copy.constraints),
  };
}

export const phasesOf = (outline: unknown): OutlinePhase[] =>
  // The document was checked when it was read.
  recordsIn(recordOf(outline)?.phases) as OutlinePhase[];

export const toKeyedTurningPoints = (stored: unknown): TurningPointRow[] =>
  (recordsIn(stored) as MajorTurningPoint[]).map(({ type, label, description = "" }) => ({
    key: crypto.randomUUID(),
    type,
    label,
    description,
  }));

/** A row without a label is a turning point that the author has not named yet. */
export const toTurningPoints = (rows: readonly TurningPointRow[]): MajorTurningPoint[] =>
  rows
    .filter(({ label }) => label.trim())
    .map(({ type, label, description }) => ({ type, label, ...(description.trim() && { description }) }));

export const toKeyed = (texts: readonly string[]): ConstraintRow[] =>
  texts.map((text) => ({ key: crypto.randomUUID(), text }));

export const toStrings = (rows: readonly ConstraintRow[]): string[] => rows.map(({ text }) => text);
