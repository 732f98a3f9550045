/*
 * Lists the story's moments as buttons below a strip of active subjects. `useLinesInView` says
 * which part of the list to draw and what padding goes around it, so a long story puts only some
 * of its rows on the page. A press on a row hands its moment to `onEnterSlice`, and one on a
 * subject hands its id to `onEnterSubject`; what opens then is up to the caller.
 */
import type { WorldAnchorRow, WorldSubjectRow } from "@tessary/shared-contracts";
import { memo } from "react";
import { useLinesInView } from "../kit/lines-in-view";
import type { Lookup } from "../locales/translate";
import { WORLD_AXES } from "../store/world-state/world-view";
import { AxisDot } from "./axes";
import styles from "./moment-spine.module.css";
import { axisLabel, momentLabel, subjectDisplayName } from "./world-labels";

interface MomentSpineProps {
  /** The newest first. */
  anchors: readonly WorldAnchorRow[];
  /**
   * With an empty list the whole strip is left out, heading included.
   */
  activeSubjects: readonly WorldSubjectRow[];
  /** The moment that the last refresh has brought. */
  freshT: number | null;
  /**
   * Goes to every memoised row, so it should stay the same function between drawings; a new one
   * each time would draw all visible rows again.
   */
  onEnterSlice: (t: number) => void;
  onEnterSubject: (subjectId: string) => void;
  t: Lookup;
}

/**
 * The only thing the hook is told about a row's height, so it has to agree with the stylesheet.
 */
const ROW_PX = 48;

/** Every moment of the story at which something changed. */
export function MomentSpine(props: MomentSpineProps) {
  const { anchors, activeSubjects, freshT, onEnterSlice, onEnterSubject, t } = props;
  // `end` is exclusive, as `slice` takes it: 10 and 25 draw fifteen rows.
  const { list, first, end, paddingBlock } = useLinesInView(anchors.length, ROW_PX);
  return (
    <div className={styles.spine}>
      {activeSubjects.length > 0 && (
        <section className={styles.active} aria-label={t("worldState.activeStripLabel")}>
          <h3>{t("worldState.activeStripLabel")}</h3>
          {activeSubjects.map((subject) => (
            <button
              key={subject.id}
              type="button"
              title={subjectDisplayName(subject)}
              onClick={() => onEnterSubject(subject.id)}
            >
              {subjectDisplayName(subject)}
            </button>
          ))}
        </section>
      )}
      <div ref={list} style={{ paddingBlock }}>
        {anchors.slice(first, end).map((anchor) => (
          <AnchorRow key={anchor.t} anchor={anchor} isFresh={anchor.t === freshT} onEnterSlice={onEnterSlice} t={t} />
        ))}
      </div>
    </div>
  );
}

interface AnchorRowProps extends Pick<MomentSpineProps, "onEnterSlice" | "t"> {
  anchor: WorldAnchorRow;
  /**
   * A flag and not `freshT` itself: when that goes from 40 to 52, only the rows of those two
   * moments get new props. A false flag becomes undefined below, which leaves the attribute out;
   * React would write false as "false", and a bare attribute selector would still match it.
   */
  isFresh: boolean;
}

/** A scroll must not draw again what is there already. */
const AnchorRow = memo(({ anchor, isFresh, onEnterSlice, t }: AnchorRowProps) => {
  // The anchor's own `t` is its moment and is renamed because `t` is the text lookup here.
  const { t: moment, label, epRange, title, subjectCount, patchCount, axisCounts } = anchor;
  const activity = t("worldState.anchorActivity", { subjects: subjectCount, patches: patchCount });
  const axes = WORLD_AXES.filter((axis) => axisCounts[axis] > 0);
  return (
    <button
      type="button"
      className={styles.anchor}
      aria-label={activity}
      data-fresh={isFresh || undefined}
      onClick={() => onEnterSlice(moment)}
    >
      <span>
        <b>{momentLabel(moment, t)}</b>
        {label && <span>{label}</span>}
        {epRange && <small>{epRange}</small>}
        <small title={activity}>{activity}</small>
      </span>
      {(axes.length > 0 || title) && (
        <span>
          {axes.map((axis) => (
            <AxisDot key={axis} axis={axis} title={`${axisLabel(axis, t)} ${axisCounts[axis]}`} />
          ))}
          {title && <small title={title}>「{title}」</small>}
        </span>
      )}
    </button>
  );
});
