/*
 * Draws the coloured dots that stand for the axes of a change, and the chips that filter by axis.
 * All dots take their hue from one table, so an axis looks the same in a chip, a row or a
 * subject's summary. No state is kept here: counts and switches come in as props, and a press only
 * reports its axis through `onToggle`.
 */
import type { WorldAnchorRow, WorldPatchAxis } from "@tessary/shared-contracts";
import { FilterChip } from "../kit/chip";
import { classNames } from "../kit/class-names";
import { lineColour } from "../kit/line-colour";
import type { Lookup } from "../locales/translate";
import { WORLD_AXES } from "../store/world-state/world-view";
import styles from "./axes.module.css";
import { axisLabel } from "./world-labels";

export type AxisCounts = WorldAnchorRow["axisCounts"];
export type AxisOn = Readonly<Record<WorldPatchAxis, boolean>>;

/**
 * One object for all who import it, so it must be copied rather than changed in place.
 */
export const ZERO_AXIS_COUNTS: AxisCounts = { physical: 0, cognitive: 0, emotional: 0, relational: 0, factional: 0 };

/** Places in the palette of the story lines. */
const HUES: Record<WorldPatchAxis, number> = { physical: 0, cognitive: 3, emotional: 5, relational: 7, factional: 9 };

/** A dot has room for no more. */
const MAX_DOTS = 3;

/**
 * Hidden from screen readers: where the axis matters to them, the text around the dot has to name
 * it.
 */
export const AxisDot = ({ axis, title }: { axis: WorldPatchAxis; title: string }) => (
  <i className={classNames(styles.dot, lineColour(HUES[axis]))} title={title} aria-hidden="true" />
);

/** What a subject's changes are about, at a glance. */
export const AxisDots = ({ axes, t }: { axes: readonly WorldPatchAxis[]; t: Lookup }) => (
  <span className={styles.dots} aria-hidden="true">
    {axes.slice(0, MAX_DOTS).map((axis) => (
      <AxisDot key={axis} axis={axis} title={axisLabel(axis, t)} />
    ))}
  </span>
);

interface WorldAxisChipsProps {
  axisCounts: AxisCounts;
  axisOn: AxisOn;
  onToggle: (axis: WorldPatchAxis) => void;
  t: Lookup;
}

/**
 * The chips follow the order of `WORLD_AXES`, not that of the counts. An axis with a count of 0
 * gets a style of its own but keeps its place and its handler.
 */
export const WorldAxisChips = ({ axisCounts, axisOn, onToggle, t }: WorldAxisChipsProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what a form sends
  <div className={styles.chips} role="group" aria-label={t("worldState.axesFilterLabel")}>
    {WORLD_AXES.map((axis) => (
      <FilterChip
        key={axis}
        className={classNames(styles.chip, axisCounts[axis] === 0 && styles.none)}
        pressed={axisOn[axis]}
        onPress={() => onToggle(axis)}
        count={axisCounts[axis]}
      >
        <AxisDot axis={axis} title={axisLabel(axis, t)} />
        <span title={axisLabel(axis, t)}>{axisLabel(axis, t)}</span>
      </FilterChip>
    ))}
  </div>
);
