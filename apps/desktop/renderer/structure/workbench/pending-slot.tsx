import { type ReactNode, type UIEvent, useState } from "react";
import { WORKBENCH_GEOMETRY } from "../../store/scene-graph/workbench-layout";
import { WaitingCount } from "../waiting-count";
import type { PendingChip } from "./chip-lanes";
import styles from "./workbench.module.css";

interface WorkbenchPendingSlotProps {
  lineId: string;
  chips: readonly PendingChip[];
  /** The last one that has to be there, so that others can find it. */
  selectedNodeId: string | null;
  gridRow: number;
  drawChip: (chip: PendingChip) => ReactNode;
}

/** Thousands of scenes can wait on one line: they are drawn as the stack is scrolled. */
const CHIPS_A_STEP = 12;

/** The scenes of a line that wait for a chapter, pinned at the right edge. */
export function WorkbenchPendingSlot(props: WorkbenchPendingSlotProps) {
  const { lineId, chips, selectedNodeId, gridRow, drawChip } = props;
  const [reached, setReached] = useState(CHIPS_A_STEP);
  const selected = selectedNodeId === null ? -1 : chips.findIndex(({ nodeId }) => nodeId === selectedNodeId);
  const drawMore = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: UIEvent) => {
    if (scrollTop + 2 * clientHeight > scrollHeight) setReached((known) => known + CHIPS_A_STEP);
  };
  return (
    <div className={styles.pending} style={{ gridRow }} data-slot-line={lineId} data-chapter="pending">
      {chips.length > 0 && (
        <>
          <WaitingCount count={chips.length} />
          <div
            className={styles.stack}
            data-tall={chips.length > WORKBENCH_GEOMETRY.pendingStackVisibleCount}
            onScroll={drawMore}
          >
            {chips.slice(0, Math.max(reached, selected + 1)).map(drawChip)}
          </div>
        </>
      )}
    </div>
  );
}
