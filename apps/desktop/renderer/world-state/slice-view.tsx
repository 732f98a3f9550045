/*
 * Renders the patches of one moment, grouped by subject, beneath a head with the way back, the
 * axis chips and the moment's counts. The anchor feeds only the head and the groups come from the
 * detail alone, so either can be there without the other. A loaded detail stays on screen when an
 * error comes, which then shows as a strip; an error without detail takes the whole body, and
 * neither means loading. The list filters by the axes, which the parent owns, and itself keeps
 * just which patches are open.
 */
import type { WorldAnchorRow, WorldPatchAxis, WorldSliceDetail } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { WindowedRows } from "../kit/windowed-rows";
import { AxisDots, type AxisOn, WorldAxisChips, ZERO_AXIS_COUNTS } from "./axes";
import { WorldBlank, WorldCrumbs, WorldErrorStrip, WorldFailure, WorldLoading } from "./parts";
import { WorldPatchRow } from "./patch-row";
import { useFlipped } from "./use-flipped";
import type { WorldFunctions } from "./world-functions";
import { momentLabel, subjectDisplayName } from "./world-labels";
import styles from "./world-views.module.css";

interface WorldSliceViewProps extends WorldFunctions {
  viewT: number;
  /** Null when the overview has no moment at this time. */
  anchor: WorldAnchorRow | null;
  /** Null until that of this time is there. */
  detail: WorldSliceDetail | null;
  error: string | null;
  axisOn: AxisOn;
  onToggleAxis: (axis: WorldPatchAxis) => void;
  onBack: () => void;
  onRetry: () => void;
}

const LOADING_BARS = ["60%", "90%", "70%", "80%"];

/** Everything that changed at one moment of the story, by subject. */
export function WorldSliceView(props: WorldSliceViewProps) {
  // What is left in functions goes on to the list whole, so a new member of WorldFunctions reaches
  // SliceGroups without a change here.
  const { viewT, anchor, detail, error, axisOn, onToggleAxis, onBack, onRetry, ...functions } = props;
  const { t } = functions;
  // An empty label counts as none, and the moment is then named from its time.
  const place = anchor?.label
    ? t("worldState.replayTargetLabel", { label: anchor.label, t: viewT })
    : momentLabel(viewT, t);
  return (
    <>
      <div className={styles.head}>
        <WorldCrumbs current={place} onBack={onBack} t={t} />
        {detail && error && <WorldErrorStrip error={error} onRetry={onRetry} t={t} />}
        <WorldAxisChips
          axisCounts={anchor?.axisCounts ?? ZERO_AXIS_COUNTS}
          axisOn={axisOn}
          onToggle={onToggleAxis}
          t={t}
        />
        {anchor && (
          <p className={styles.summary}>
            {anchor.title && <span>{t("worldState.sceneTitle", { title: anchor.title })}</span>}
            {anchor.epRange && <span>{anchor.epRange}</span>}
            <span>{t("worldState.sliceSummary", { subjects: anchor.subjectCount, patches: anchor.patchCount })}</span>
          </p>
        )}
      </div>
      {detail ? (
        <SliceGroups detail={detail} axisOn={axisOn} {...functions} />
      ) : error ? (
        <WorldFailure error={error} onRetry={onRetry} t={t} />
      ) : (
        <WorldLoading widths={LOADING_BARS} t={t} />
      )}
    </>
  );
}

interface SliceGroupsProps extends WorldFunctions {
  detail: WorldSliceDetail;
  axisOn: AxisOn;
}

function SliceGroups({ detail, axisOn, ...functions }: SliceGroupsProps) {
  const { t, onEnterSubject } = functions;
  // Held above the windowed rows, so what is open does not hang on a row staying mounted; it is
  // lost when the detail goes back to null and this list unmounts.
  const flipped = useFlipped();
  // Makes new group objects and leaves the detail as it came. If one subject has 3 physical
  // patches and another 1 cognitive patch, turning cognitive off drops the second group with its
  // heading.
  const groups = useMemo(
    () =>
      detail.groups
        .map(({ subject, patches }) => ({ subject, patches: patches.filter(({ axis }) => axisOn[axis]) }))
        .filter(({ patches }) => patches.length > 0),
    [detail, axisOn],
  );
  // Tells a moment that had no groups from one whose groups the axis chips have all hidden.
  if (groups.length === 0) {
    return (
      <WorldBlank
        title={t(detail.groups.length === 0 ? "worldState.sliceNoChanges" : "worldState.axisFilteredEmpty")}
      />
    );
  }
  return (
    <div className={styles.list}>
      <WindowedRows
        rows={groups.map(({ subject, patches }) => ({
          key: subject.id,
          view: () => (
            <section>
              <button type="button" className={styles.group} onClick={() => onEnterSubject(subject.id)}>
                <AxisDots axes={subject.axes} t={t} />
                <b>{subjectDisplayName(subject)}</b>
                <small>
                  {t("worldState.groupPatchesCount", { count: patches.length })} · {t("worldState.enterSubject")}
                </small>
              </button>
              {patches.map((patch) => (
                <WorldPatchRow
                  key={patch.id}
                  patch={patch}
                  open={flipped.has(patch.id)}
                  onToggle={() => flipped.flip(patch.id)}
                  {...functions}
                />
              ))}
            </section>
          ),
        }))}
      />
    </div>
  );
}
