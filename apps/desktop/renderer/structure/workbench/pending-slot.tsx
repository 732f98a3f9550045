import { type ReactNode, type UIEvent, useState } from "react";
import { useI18n } from "../../locales/use-i18n";
import { WORKBENCH_GEOMETRY } from "../../store/scene-graph/workbench-layout";
import { useAppStore } from "../../store/use-app-store";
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
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [reached, setReached] = useState(CHIPS_A_STEP);
  const selected = selectedNodeId === null ? -1 : chips.findIndex(({ nodeId }) => nodeId === selectedNodeId);
  const drawMore = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: UIEvent) => {
    if (scrollTop + 2 * clientHeight > scrollHeight) setReached((known) => known + CHIPS_A_STEP);
  };
  const countLabel = t("structure.lane.pendingCount", { n: chips.length });
  return (
    <div className={styles.pending} style={{ gridRow }} data-slot-line={lineId} data-chapter="pending">
      {chips.length > 0 && (
        <>
          <span className={styles.count} role="img" aria-label={countLabel} title={countLabel} data-pending-total>
            {chips.length}
          </span>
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
