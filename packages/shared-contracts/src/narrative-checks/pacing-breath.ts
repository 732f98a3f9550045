/** So many intense scenes in a row leave the reader no room to breathe. */
export const BREATH_THRESHOLD = 3;

export const INTENSE_ROLES: ReadonlySet<string> = new Set(["推进", "高潮"]);

/** Intense scenes that follow one another, from the first to the last. */
export interface IntenseRun {
  startSceneRef: string;
  endSceneRef: string;
  count: number;
}

export interface PacingBreathSignal {
  breached: boolean;
  maxConsecutiveIntense: number;
  threshold: number;
  /** Single scenes included. */
  intenseRuns: IntenseRun[];
  /** Why nothing was measured. */
  note?: string;
}

interface PacedScene {
  id: string;
  pacingRole?: string;
}

/** Looks for runs of intense scenes in a chapter, its scenes given in reading order. */
export function computePacingBreathHotspot(scenes: readonly PacedScene[] | null | undefined): PacingBreathSignal {
  if (!scenes?.some((scene) => typeof scene.pacingRole === "string" && scene.pacingRole !== "")) {
    return {
      breached: false,
      maxConsecutiveIntense: 0,
      threshold: BREATH_THRESHOLD,
      intenseRuns: [],
      note: "no-pacing-data",
    };
  }
  const intenseRuns: IntenseRun[] = [];
  let run: IntenseRun | undefined;
  for (const { id, pacingRole } of scenes) {
    if (!pacingRole || !INTENSE_ROLES.has(pacingRole)) {
      run = undefined;
    } else if (run) {
      run.endSceneRef = id;
      run.count++;
    } else {
      run = { startSceneRef: id, endSceneRef: id, count: 1 };
      intenseRuns.push(run);
    }
  }
  const maxConsecutiveIntense = intenseRuns.reduce((longest, { count }) => Math.max(longest, count), 0);
  return {
    breached: maxConsecutiveIntense >= BREATH_THRESHOLD,
    maxConsecutiveIntense,
    threshold: BREATH_THRESHOLD,
    intenseRuns,
  };
}
