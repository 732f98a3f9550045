/*
 * Draws a scene as a button that can be selected, hovered and dragged, either placed over its
 * chapters or waiting for one. Both variants share one button; the placed one adds two edge
 * handles. A pull on a handle goes through the resize hook, which publishes a preview; the chip
 * reads that preview back and takes its box from it, while its stored span stays as it is until
 * release. Dragging the whole chip and pulling an edge exclude each other.
 */
import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { type CSSProperties, memo, type ReactNode, useEffect } from "react";
import { ValidationBadges } from "../../agent-panel/patch-review/issue-badges";
import { classNames } from "../../kit/class-names";
import { useI18n } from "../../locales/use-i18n";
import type { LayoutChip } from "../../store/scene-graph/workbench-layout";
import { useAppStore } from "../../store/use-app-store";
import { lineHueClass } from "../line-colour";
import { clearNodeHover, type SpanPreview, setNodeHover, useNodeHoverLit, useNodePreview } from "../node-hover";
import card from "../scene-card.module.css";
import type { ChapterChip, PendingChip } from "./chip-lanes";
import { type ChapterColumns, spanBox } from "./column-under-pointer";
import { type SpanEdge, useSpanResize } from "./resize-span";
import styles from "./scene-chip.module.css";
import type { WeavingEdit } from "./weaving-edit";

interface ChipProps<Chip extends LayoutChip> {
  /** The same object as long as the chip says the same: chips are many. */
  chip: Chip;
  /**
   * Compared by identity too, since the chips are memoized with the default comparison: a fresh
   * array with equal issues redraws the chip.
   */
  issues: readonly SceneGraphIssue[] | undefined;
  weaving: WeavingEdit;
}

interface ChapterSceneChipProps extends ChipProps<ChapterChip> {
  columns: ChapterColumns;
  /** Its place in the lane, in unscaled pixels. */
  top: number;
  /** Unknown before the title has been measured; until then the chip is as high as its title. */
  height: number | undefined;
}

/** A scene in its chapters. Its edges can be drawn over more or fewer of them. */
export const ChapterSceneChip = memo(function ChapterSceneChip(props: ChapterSceneChipProps) {
  const { chip, columns, weaving, top, height } = props;
  const { nodeId, colStart, colEnd } = chip;
  const preview = useNodePreview(nodeId);
  // One hook serves both handles, so they share one gesture and a second press during it is
  // ignored. It gets the stored span, not the preview: the edge that is not pulled stays where the
  // graph has it.
  const { isResizing, handleProps } = useSpanResize(chip, columns, weaving.resizeSpan);
  // While an edge is pulled the box follows the preview; without one it falls back to the stored
  // span.
  const box = spanBox(columns, colStart, preview ?? { start: colStart, end: colEnd });
  return (
    <ChipButton
      {...props}
      className={styles.packed}
      style={{ top, height, ...box }}
      preview={preview}
      isDraggable={() => !isResizing()}
    >
      <SpanHandle chip={chip} columns={columns} edge="left" handleProps={handleProps} />
      <SpanHandle chip={chip} columns={columns} edge="right" handleProps={handleProps} />
    </ChipButton>
  );
});

/** A scene that waits for a chapter. */
export const PendingSceneChip = memo(function PendingSceneChip(props: ChipProps<PendingChip>) {
  return <ChipButton {...props} className={styles.pending} />;
});

interface ChipButtonProps extends ChipProps<LayoutChip> {
  className: string | undefined;
  style?: CSSProperties;
  preview?: SpanPreview;
  /**
   * A function, because the running gesture lives in a ref and starting it redraws nothing: the
   * answer has to be fetched when the drag begins.
   */
  isDraggable?: () => boolean;
  children?: ReactNode;
}

/** Others find it by its data attributes and its plain class name. */
function ChipButton({ chip, issues, weaving, className, style, preview, isDraggable, children }: ChipButtonProps) {
  const { nodeId, lineId, role, title, readIndex, multiline, pending } = chip;
  // Picks a yes or no instead of the selected id, so that a new selection changes the result only
  // for the chips that gain or lose it.
  const isSelected = useAppStore((state) => state.selectedNodeId === nodeId);
  const isLit = useNodeHoverLit(nodeId);
  // A chip that is removed under the pointer gets no leave event, so its hover is cleared here.
  // The same happens for the old pair when the ids change.
  useEffect(() => () => clearNodeHover({ nodeId, lineId }), [nodeId, lineId]);
  // An empty title falls back to the id as well, which `??` would not do.
  const name = title || nodeId;
  return (
    <button
      type="button"
      className={classNames("workbench-chip", styles.chip, className, lineHueClass(lineId))}
      style={style}
      title={`${name} · ${readIndex + 1}`}
      data-node-id={nodeId}
      data-line-id={lineId}
      data-role={role}
      data-read-index={readIndex}
      data-pending={pending}
      data-reordered={!pending && chip.reordered}
      data-selected={isSelected}
      data-multiline={multiline}
      data-lit={isLit}
      data-resizing={preview !== undefined}
      data-resize-start={preview?.start}
      data-resize-end={preview?.end}
      draggable
      onDragStart={(event) => {
        // Compared with false, because a waiting chip passes no function and must stay draggable.
        // Preventing the default cancels the browser's drag before `startDrag` hears of it.
        if (isDraggable?.() === false) event.preventDefault();
        else weaving.startDrag(event, nodeId);
      }}
      onDragEnd={weaving.endDrag}
      onClick={() => useAppStore.getState().setSelectedNodeId(nodeId)}
      onPointerEnter={() => setNodeHover({ nodeId, lineId })}
      onPointerLeave={() => clearNodeHover({ nodeId, lineId })}
    >
      <span className={styles.order}>{readIndex + 1}</span>
      <span className={styles.title} data-measured-title={pending ? undefined : ""}>
        {name}
      </span>
      {issues && issues.length > 0 && (
        <span className={card.issues}>
          <ValidationBadges issues={issues} />
        </span>
      )}
      {children}
    </button>
  );
}

interface SpanHandleProps {
  chip: ChapterChip;
  columns: ChapterColumns;
  edge: SpanEdge;
  handleProps: ReturnType<typeof useSpanResize>["handleProps"];
}

function SpanHandle({ chip: { colStart, colEnd }, columns, edge, handleProps }: SpanHandleProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isWide = colEnd > colStart;
  // A scene on chapter 3 alone has nothing to give up on the left, and its right edge works only
  // if chapter 4 is built. A wide scene keeps both handles, even at the end of the plan, because
  // it can still be drawn in. A disabled handle gets no listeners, so a press on it is left to the
  // button.
  const isEnabled = isWide || (edge === "right" && columns.isBuilt(colEnd + 1));
  const reason = () => {
    // A hint does not mean that the handle is disabled: a wide scene that ends on the last built
    // chapter shows it, yet can be shortened.
    if (edge === "right") return !isEnabled || (isWide && colEnd >= columns.lastBuilt) ? "handleRightAtEnd" : undefined;
    if (!isEnabled) return "handleLeftSingle";
    return colStart <= columns.firstBuilt ? "handleLeftAtFirst" : undefined;
  };
  const hint = reason();
  return (
    <span
      className={styles.handle}
      title={hint && t(`structure.workbench.${hint}`)}
      data-span-edge={edge}
      data-disabled={!isEnabled}
      {...(isEnabled && handleProps(edge))}
    />
  );
}
