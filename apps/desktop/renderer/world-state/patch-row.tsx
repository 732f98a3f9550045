/*
 * Draws one change as a line that unfolds to show its value. The row keeps no state: the caller
 * holds `open`, and the fold asks for a change through `onToggle`. The label lookups, name
 * resolvers and navigation handlers of `WorldFunctions` come in as props and are passed on to the
 * value and to the scene button.
 */
import type { WorldIssue, WorldPatch } from "@tessary/shared-contracts";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { Fold } from "../kit/fold";
import { AxisDot } from "./axes";
import styles from "./patch-row.module.css";
import { WorldPatchValue } from "./patch-value";
import type { WorldFunctions } from "./world-functions";
import { axisLabel, operationLabel, placeLabel } from "./world-labels";

interface WorldPatchRowProps extends WorldFunctions {
  patch: WorldPatch;
  /**
   * The value is mounted only while this is true, so a closed row never walks through a deeply
   * nested value.
   */
  open: boolean;
  onToggle: () => void;
  /** Why the change has no effect. */
  issue?: WorldIssue;
}

/** One change of one subject: where in its state, and behind it the value. */
export function WorldPatchRow({ patch, open, onToggle, issue, ...functions }: WorldPatchRowProps) {
  // `functions` is whatever the row does not take for itself; `JumpToScene` gets all of it, the
  // value only the four it needs.
  const { t, layerLabel, resolveSubjectName, resolveSceneTitle, onEnterSubject } = functions;
  // Without `evidenceSceneId` there is no jump button at all. An issue's code is part of a
  // translation key, so a new code needs a label under `worldState.issueLabels`.
  const { axis, path, op, summary, value, evidenceSceneId } = patch;
  return (
    <div className={styles.patch}>
      <div className={styles.line}>
        <AxisDot axis={axis} title={axisLabel(axis, t)} />
        <Fold className={styles.head} open={open} onToggle={onToggle}>
          <span>
            <span className={styles.path}>
              <b title={path}>{placeLabel(path, t)}</b>
              <small>{operationLabel(op, t)}</small>
            </span>
            {(summary || issue) && (
              <span className={styles.summary}>
                {issue && (
                  <span title={issue.message}>
                    <Badge tone="danger">{t(`worldState.issueLabels.${issue.code}`)}</Badge>
                  </span>
                )}
                {summary && <span title={summary}>{summary}</span>}
              </span>
            )}
          </span>
        </Fold>
        {evidenceSceneId && <JumpToScene sceneId={evidenceSceneId} {...functions} />}
      </div>
      {open && (
        <div className={styles.value}>
          <WorldPatchValue
            value={value}
            layerLabel={layerLabel}
            resolveSubjectName={resolveSubjectName}
            resolveSceneTitle={resolveSceneTitle}
            onSubjectClick={onEnterSubject}
          />
        </div>
      )}
    </div>
  );
}

interface JumpToSceneProps extends Pick<WorldFunctions, "t" | "resolveSceneChapter" | "onJumpScene"> {
  sceneId: string;
}

/**
 * A scene that no chapter can be found for still gets its button, but disabled, and the title on
 * the span around it says why.
 */
function JumpToScene({ sceneId, t, resolveSceneChapter, onJumpScene }: JumpToSceneProps) {
  // Looked up at every drawing of the row, not at the press, because the button's state depends on
  // it; the resolver should therefore be quick.
  const target = resolveSceneChapter(sceneId);
  const label = t("worldState.jumpToScene");
  return (
    // A disabled button has no tooltip of its own.
    <span className={styles.jump} title={target ? label : t("worldState.jumpToSceneNoChapter")}>
      <Button small quiet disabled={!target} onClick={() => target && onJumpScene(target)}>
        {label}
      </Button>
    </span>
  );
}
