/*
 * Shows one subject's patches as blocks of moments, newest first, under a snapshot of the state
 * that they fold to. The detail's patches feed three separate results: counts for the chips, the
 * snapshot, and the arranged blocks. The replay point, path filter and axes are owned by the
 * parent; a click in the replay row, the snapshot or a block calls back, and the new props work
 * out the results again. The snapshot heeds only the replay point, while the blocks heed all
 * three. Which patches are flipped is kept here.
 */
import type { WorldAnchorRow, WorldPatch, WorldPatchAxis, WorldSubjectDetail } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { Button } from "../kit/button";
import { Fold, useFold } from "../kit/fold";
import { WindowedRows } from "../kit/windowed-rows";
import { type AxisOn, WorldAxisChips } from "./axes";
import { WorldBlank, WorldCrumbs, WorldErrorStrip, WorldFailure, WorldLoading } from "./parts";
import { WorldPatchRow } from "./patch-row";
import { WorldPatchValue } from "./patch-value";
import { arrangeHistory, countAxes, type SubjectSnapshot, snapshotAt, type TimeBlock } from "./subject-history";
import { useFlipped } from "./use-flipped";
import type { WorldFunctions } from "./world-functions";
import { momentLabel, placeLabel } from "./world-labels";
import styles from "./world-views.module.css";

interface WorldSubjectViewProps extends WorldFunctions {
  subjectId: string;
  subjectName: string;
  /** Null until that of this subject is there. */
  detail: WorldSubjectDetail | null;
  /**
   * Beside a loaded detail it shows as a strip above the history; without one it takes the place
   * of the history.
   */
  error: string | null;
  /** The replay point; null for now. */
  asOfT: number | null;
  /**
   * A pointer as it stands in a patch's path; the blocks keep that place and what lies below it,
   * so /a lets /a/b through but not /ab.
   */
  pathFilter: string | null;
  axisOn: AxisOn;
  /** The newest first. */
  anchors: readonly WorldAnchorRow[];
  onToggleAxis: (axis: WorldPatchAxis) => void;
  onEnterSlice: (t: number) => void;
  onBack: () => void;
  onRetry: () => void;
  onSetAsOf: (t: number | null) => void;
  onSetPathFilter: (pointer: string | null) => void;
}

const LOADING_BARS = ["55%", "85%", "70%", "80%"];
/**
 * One array for every render without detail. A fresh [] each time would change the dependencies of
 * the memos below and run them all again.
 */
const NO_PATCHES: readonly WorldPatch[] = [];

/** One subject's whole history, and what it came to at any moment of the story. */
export function WorldSubjectView(props: WorldSubjectViewProps) {
  const { t, subjectId, detail, error, asOfT, pathFilter, axisOn, anchors, onRetry, onSetAsOf, onSetPathFilter } =
    props;
  const patches = detail?.patches ?? NO_PATCHES;
  // Kept above TimeBlocks, which unmounts when the axes or the path leave nothing to show; what
  // was flipped is still there when it comes back.
  const flipped = useFlipped();
  // Counts the whole history, so the numbers on the chips stay put whatever the replay point, path
  // or axes.
  const axisCounts = useMemo(() => countAxes(patches), [patches]);
  // Folded from patches of all axes, as a turned off axis hides changes but does not undo them.
  const snapshot = useMemo(() => snapshotAt(patches, subjectId, asOfT), [patches, subjectId, asOfT]);
  // laterCount leaves out the path filter and hasVisible the replay point. With changes at 3 and 5
  // and a replay point of 2, blocks is empty but hasVisible is true, so the body shows an empty
  // list under the button that counts 2 later changes, and not the message about filters.
  const { blocks, laterCount, hasVisible } = useMemo(
    () => arrangeHistory(patches, anchors, { axisOn, pathFilter, asOfT }),
    [patches, anchors, axisOn, pathFilter, asOfT],
  );

  return (
    <>
      <div className={styles.head}>
        <WorldCrumbs current={props.subjectName} onBack={props.onBack} t={t} />
        {detail && error && <WorldErrorStrip error={error} onRetry={onRetry} t={t} />}
        <WorldAxisChips axisCounts={axisCounts} axisOn={axisOn} onToggle={props.onToggleAxis} t={t} />
        <ReplayRow {...props} />
        <SnapshotCard snapshot={snapshot} {...props} />
      </div>
      {(pathFilter !== null || laterCount > 0) && (
        <div className={styles.cuts}>
          {pathFilter !== null && (
            <p className={styles.filter}>
              <span>{t("worldState.pathDrillLabel")}</span>
              <b>{placeLabel(pathFilter, t)}</b>
              <small>{t("worldState.pathDrillHint")}</small>
              <Button small quiet onClick={() => onSetPathFilter(null)}>
                {t("worldState.clearPathFilter")}
              </Button>
            </p>
          )}
          {laterCount > 0 && (
            <button type="button" className={styles.later} onClick={() => onSetAsOf(null)}>
              {t("worldState.laterFolded", { count: laterCount })}
            </button>
          )}
        </div>
      )}
      {!detail ? (
        error ? (
          <WorldFailure error={error} onRetry={onRetry} t={t} />
        ) : (
          <WorldLoading widths={LOADING_BARS} t={t} />
        )
      ) : patches.length === 0 ? (
        <WorldBlank icon="public" title={t("worldState.subjectNoChanges")} />
      ) : hasVisible ? (
        <TimeBlocks blocks={blocks} issues={snapshot.issues} flipped={flipped} {...props} />
      ) : (
        <WorldBlank icon="filter_alt_off" title={t("worldState.axisFilteredEmpty")} />
      )}
    </>
  );
}

function ReplayRow({ t, asOfT, anchors, onSetAsOf }: WorldSubjectViewProps) {
  const label = anchors.find((anchor) => anchor.t === asOfT)?.label;
  const hint = t(asOfT === null ? "worldState.replayHint" : "worldState.replayBackHint");
  // False for now, which picks the other text below; a string for a replay point, time 0 included,
  // since the test is against null.
  const target =
    asOfT !== null && (label ? t("worldState.replayTargetLabel", { label, t: asOfT }) : momentLabel(asOfT, t));
  return (
    <button
      type="button"
      className={styles.replay}
      data-replaying={asOfT !== null || undefined}
      title={hint}
      onClick={() => onSetAsOf(null)}
    >
      <span>{target ? t("worldState.replayTargetAt", { target }) : t("worldState.replayTargetNow")}</span>
      <small>{hint}</small>
    </button>
  );
}

function SnapshotCard(props: WorldSubjectViewProps & { snapshot: SubjectSnapshot }) {
  const { t, snapshot, asOfT, onSetPathFilter, onEnterSubject, layerLabel, resolveSubjectName, resolveSceneTitle } =
    props;
  // The entries are rendered only while the card is open, but their count stays in the heading.
  const fold = useFold(true);
  const drillHint = t("worldState.snapshotDrillHint");
  const scope = asOfT === null ? t("worldState.snapshotScopeLatest") : t("worldState.snapshotScopeAt", { t: asOfT });
  return (
    <div className={styles.snapshot}>
      <Fold {...fold} title={drillHint}>
        {t("worldState.snapshotTitle")} <b>{scope}</b>
        <small>{t("worldState.snapshotCount", { count: snapshot.entries.length })}</small>
      </Fold>
      {fold.open && snapshot.entries.length === 0 && <p>{t("worldState.snapshotEmpty")}</p>}
      {fold.open && snapshot.entries.length > 0 && (
        <>
          <p>{drillHint}</p>
          <dl>
            {snapshot.entries.map(({ pointer, value }) => (
              <div key={pointer}>
                <dt>
                  <button type="button" title={drillHint} onClick={() => onSetPathFilter(pointer)}>
                    {placeLabel(pointer, t)}
                  </button>
                </dt>
                <dd>
                  <WorldPatchValue
                    value={value}
                    layerLabel={layerLabel}
                    resolveSubjectName={resolveSubjectName}
                    resolveSceneTitle={resolveSceneTitle}
                    onSubjectClick={onEnterSubject}
                  />
                </dd>
              </div>
            ))}
          </dl>
        </>
      )}
    </div>
  );
}

interface TimeBlocksProps extends WorldSubjectViewProps {
  blocks: readonly TimeBlock[];
  /**
   * Keyed by path and not by patch, so each shown change of a path carries the same last issue of
   * it, up to the replay point.
   */
  issues: SubjectSnapshot["issues"];
  flipped: ReturnType<typeof useFlipped>;
}

function TimeBlocks({ blocks, issues, flipped, ...props }: TimeBlocksProps) {
  const { t, asOfT, pathFilter, onSetAsOf, onEnterSlice } = props;
  const cutHere = t("worldState.cutHere");
  return (
    <div className={styles.list}>
      <WindowedRows
        rows={blocks.map(({ t: moment, anchor, patches }) => ({
          key: `${moment}`,
          // A patch is open when exactly one of two things holds: it comes first in its block
          // under a path filter, or it was flipped. So a toggle closes a first patch that the
          // filter opened, and once the filter is cleared that same flip shows it open.
          view: () => (
            <section>
              <div className={styles.block} data-cut={moment === asOfT || undefined}>
                <button
                  type="button"
                  className={styles.cut}
                  title={cutHere}
                  aria-label={t("worldState.cutHereAt", { t: moment })}
                  onClick={() => onSetAsOf(moment)}
                />
                <button type="button" className={styles.moment} onClick={() => onEnterSlice(moment)}>
                  <b>{momentLabel(moment, t)}</b>
                  {anchor?.label && <span title={anchor.label}>{anchor.label}</span>}
                  {anchor?.epRange && <small>{anchor.epRange}</small>}
                </button>
                <Button small quiet onClick={() => onSetAsOf(moment)}>
                  {cutHere}
                </Button>
              </div>
              {patches.map((patch, at) => (
                <WorldPatchRow
                  key={patch.id}
                  patch={patch}
                  // Whoever follows one entry wants to see its values.
                  open={(pathFilter !== null && at === 0) !== flipped.has(patch.id)}
                  onToggle={() => flipped.flip(patch.id)}
                  issue={issues.get(patch.path)}
                  {...props}
                />
              ))}
            </section>
          ),
        }))}
      />
    </div>
  );
}
