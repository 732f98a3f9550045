import {
  applyPatches,
  detectPerspectiveGap,
  givenFields,
  isLayeredValue,
  isRecord,
  type JsonValue,
  type PerspectiveGap,
  type PerspectiveViews,
  patchesBySubject,
  projectPerspective,
  type ReducedState,
  type WorldPatch,
} from "@tessary/shared-contracts";

/** The axes on which the reader can be led to see something else than what is. */
export const LAYERED_AXES = ["cognitive", "relational"] as const;

/** A fact that the reader was shown otherwise than it is: something the story may still have to reveal. */
export interface AxisPerspectiveGap extends PerspectiveViews, Pick<PerspectiveGap, "factPath" | "divergences"> {
  axis: (typeof LAYERED_AXES)[number];
  subjectId: string;
}

/** The gaps that are open after all of `patches`, by axis and subject. */
export function detectAxisPerspectiveGaps(patches: readonly WorldPatch[]): AxisPerspectiveGap[] {
  return LAYERED_AXES.flatMap((axis) =>
    [...patchesBySubject(patches.filter((patch) => patch.axis === axis))].flatMap(([subjectId, own]) => {
      const { state } = applyPatches({}, own);
      return collectLayeredFactPaths(state).flatMap((factPath) => {
        const views = projectPerspective(state, factPath);
        const gap = detectPerspectiveGap(views, factPath);
        return gap ? givenFields({ axis, subjectId, factPath, divergences: gap.divergences, ...views }) : [];
      });
    }),
  );
}

/** JSON Pointers to the facts of a state that hold the reader's version beside the objective one. Lists are not searched. */
export function collectLayeredFactPaths(state: ReducedState): string[] {
  const pathsIn = (value: Record<string, JsonValue>, path: string): string[] =>
    Object.entries(value).flatMap(([name, member]) => {
      const memberPath = `${path}/${name.replaceAll("~", "~0").replaceAll("/", "~1")}`;
      if (!isRecord(member)) return [];
      return isLayeredValue(member) ? memberPath : pathsIn(member, memberPath);
    });
  return pathsIn(state, "");
}
