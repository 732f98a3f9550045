/*
 * Keeps the state of the world panel in storage under one key per project, and rebuilds it field
 * by field when it is read. Saving writes the view as it is; the checking is done on loading,
 * where readWorldView treats the stored value as unknown. A field that cannot be used falls back
 * by itself, so the rest of the view survives.
 */
import {
  isRecord,
  recordOf,
  textUnlessEmpty,
  type WorldPatchAxis,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import { normalizeProjectPathForCompare } from "../project/project-paths";
import { storage } from "../storage";

export const WORLD_AXES: readonly WorldPatchAxis[] = worldPatchAxisSchema.options;
export const DEFAULT_AXIS_ON: Readonly<Record<WorldPatchAxis, boolean>> = {
  physical: true,
  cognitive: true,
  emotional: true,
  relational: true,
  factional: true,
};

/** Where the author stands in the world panel. It is kept for each project. */
export interface WorldView {
  view: "overview" | "slice" | "subject";
  /** The story time of the level "slice". */
  viewT: number | null;
  selectedSubjectId: string | null;
  /** Up to which story time the panel folds a subject's history. */
  asOfT: number | null;
  /** The place inside a subject's state that the panel shows. */
  pathFilter: string | null;
  axisOn: Record<WorldPatchAxis, boolean>;
}

/**
 * Each call copies the axes, so that switching one in a view leaves DEFAULT_AXIS_ON as it is.
 */
export const defaultWorldView = (): WorldView => ({
  view: "overview",
  viewT: null,
  selectedSubjectId: null,
  asOfT: null,
  pathFilter: null,
  axisOn: { ...DEFAULT_AXIS_ON },
});

export const loadWorldView = (projectPath: string): WorldView => readWorldView(storage.get(keyOf(projectPath)));
export const keepWorldView = (projectPath: string, view: WorldView): void => storage.set(keyOf(projectPath), view);

const keyOf = (projectPath: string) => `world_view_state:${normalizeProjectPathForCompare(projectPath)}`;

function readWorldView(stored: unknown): WorldView {
  if (!isRecord(stored)) return defaultWorldView();
  const viewT = storyTime(stored.viewT);
  const selectedSubjectId = textUnlessEmpty(stored.selectedSubjectId) ?? null;
  // A level holds only together with its place. A stored "slice" with viewT 2.5 loses its time, as
  // that is no integer, and opens as "overview"; with viewT 0 it stays "slice", because the test
  // is against null.
  const hasPlace =
    (stored.view === "slice" && viewT !== null) || (stored.view === "subject" && selectedSubjectId !== null);
  const axes = recordOf(stored.axisOn) ?? {};
  const axisOn = { ...DEFAULT_AXIS_ON };
  // An axis that is missing or not a boolean stays on, and unknown keys are dropped.
  for (const axis of WORLD_AXES) if (typeof axes[axis] === "boolean") axisOn[axis] = axes[axis];
  return {
    view: hasPlace ? (stored.view as WorldView["view"]) : "overview",
    viewT,
    selectedSubjectId,
    asOfT: storyTime(stored.asOfT),
    pathFilter: textUnlessEmpty(stored.pathFilter) ?? null,
    axisOn,
  };
}

const storyTime = (value: unknown): number | null => (Number.isInteger(value) ? (value as number) : null);
