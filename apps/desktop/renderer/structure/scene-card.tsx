/*
 * Draws one scene on one line as a button, with its role, title, pacing strip, emotion bar and
 * issue badges. The stored curve points are read only here, and one that cannot be read simply
 * leaves its strip or bar out. Hover goes through a shared store, so that cards of the same scene
 * on other lines can light up together. State such as selection comes in as props and goes out as
 * class names and data attributes.
 */
import type { EmotionPoint, LineDisplacement, LineVisibility, SceneGraphIssue } from "@tessary/shared-contracts";
import { type DragEvent, type MouseEvent, memo, useEffect } from "react";
import { ValidationBadges } from "../agent-panel/patch-review/issue-badges";
import { classNames } from "../kit/class-names";
import type { CausalCard } from "../store/scene-graph/workbench-layout";
import { deriveEmotionTint, readEmotionPoint } from "./emotion-tint";
import { lineHueClass } from "./line-colour";
import { clearNodeHover, setNodeHover, useNodeHoverLit } from "./node-hover";
import { pacingHeatOpacity, readPacingPoint } from "./pacing-heat";
import styles from "./scene-card.module.css";
import { ROLE_GLYPH } from "./vocabularies";

interface SceneCardProps {
  /** The same object as long as the card says the same: cards are many. */
  cell: CausalCard;
  /**
   * Displacement and visibility are passed even while their overlays are off; the two `show` flags
   * decide whether they reach the class name.
   */
  displacement: LineDisplacement;
  visibility: LineVisibility;
  showDisplacement: boolean;
  showVisibility: boolean;
  issues?: readonly SceneGraphIssue[];
  /** Points of the two curves, as they are stored. */
  emotion?: object;
  /**
   * Kept as the stored object and not as a parsed copy, since a new object on each render would
   * defeat `memo`.
   */
  pacing?: object;
  selected?: boolean;
  /** The agent has just added it. */
  highlighted?: boolean;
  pending?: boolean;
  /**
   * The handlers are given the node id, so one stable function can serve all cards. Without this
   * one the card is not draggable.
   */
  onDragStart?: (event: DragEvent, nodeId: string) => void;
  onClick?: (nodeId: string) => void;
  onContextMenu?: (nodeId: string, event: MouseEvent) => void;
}

/** A scene on one of its lines. Others find it by its data attributes and its plain class names. */
export const SceneCard = memo(function SceneCard(props: SceneCardProps) {
  const { cell, displacement, visibility, showDisplacement, showVisibility, issues } = props;
  const { selected = false, highlighted = false, pending = false, onDragStart, onClick, onContextMenu } = props;
  const { nodeId, lineId, role = "normal", title, multiline } = cell;
  const emotion = props.emotion && readEmotionPoint(props.emotion);
  // An intensity of 0 is a real value, which is why the strip is tested against `undefined` below
  // and not for truth.
  const intensity = props.pacing && readPacingPoint(props.pacing)?.intensity;
  const isLit = useNodeHoverLit(nodeId);
  // Only the cleanup matters: a card that is removed under the pointer gets no leave event, and
  // its scene would stay lit. It also runs when the card is reused for another scene or line.
  useEffect(() => () => clearNodeHover({ nodeId, lineId }), [nodeId, lineId]);

  return (
    <button
      type="button"
      className={classNames(
        styles.card,
        buildCardClassName(lineId, role, displacement, visibility, showDisplacement, showVisibility),
        onClick && "scene-card--clickable",
        selected && "scene-card--selected",
        highlighted && "scene-card--highlight",
        pending && "scene-card--pending",
        multiline && "scene-card--multiline",
        isLit && "scene-card--sibling-lit",
      )}
      data-node-id={nodeId}
      data-line-id={lineId}
      data-role={role}
      data-selected={selected}
      data-highlighted={highlighted}
      data-multiline={multiline}
      data-pending={pending}
      title={title || nodeId}
      draggable={!!onDragStart}
      onDragStart={onDragStart && ((event) => onDragStart(event, nodeId))}
      onClick={onClick && (() => onClick(nodeId))}
      onContextMenu={onContextMenu && ((event) => onContextMenu(nodeId, event))}
      onPointerEnter={() => setNodeHover({ nodeId, lineId })}
      onPointerLeave={() => clearNodeHover({ nodeId, lineId })}
    >
      {highlighted && <span className={styles.added}>✦</span>}
      <span className={styles.role}>{ROLE_GLYPH[role]}</span>
      <span className={styles.title}>{title || nodeId}</span>
      {intensity !== undefined && (
        <i className={styles.heat} data-heat-node={nodeId} style={{ opacity: pacingHeatOpacity(intensity) }} />
      )}
      {emotion && <EmotionBar point={emotion} />}
      {issues && issues.length > 0 && (
        <span className={styles.issues}>
          <ValidationBadges issues={issues} />
        </span>
      )}
    </button>
  );
});

/**
 * A component of its own, so the tint is derived only for cards that have a readable point.
 */
function EmotionBar({ point }: { point: EmotionPoint }) {
  const { tier, opacity, title } = deriveEmotionTint(point);
  return (
    <i className={styles.emotion} data-emo-node={point.refId} data-tier={tier} style={{ opacity }} title={title} />
  );
}

export function buildCardClassName(
  lineId: string,
  role: string,
  displacement: LineDisplacement,
  visibility: LineVisibility,
  showDisplacement: boolean,
  showVisibility: boolean,
): string {
  // A condition that fails passes `false`, which adds no class. With both flags off, a "normal"
  // scene gets just `scene-card`, `scene-card--normal` and the hue of its line; a displacement of
  // "none" adds nothing even when shown.
  return classNames(
    "scene-card",
    `scene-card--${role}`,
    lineHueClass(lineId),
    showDisplacement && displacement !== "none" && `scene-card--disp-${displacement}`,
    showVisibility && visibility.status === "hidden-until" && "scene-card--hidden",
  );
}
