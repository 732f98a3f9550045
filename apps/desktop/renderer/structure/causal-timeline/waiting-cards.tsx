import { type ReactNode, useState } from "react";
import { type CausalCard, WORKBENCH_GEOMETRY } from "../../store/scene-graph/workbench-layout";
import styles from "./timeline-panel.module.css";

/** Thousands of scenes can wait on one line: they are drawn as the stack is scrolled. */
const CARDS_AT_FIRST = 8;
/** With the gap to the next one, in pixels. */
const CARD_HEIGHT = 54;

interface WaitingCardsProps {
  cards: readonly CausalCard[];
  selectedNodeId: string | null;
  drawCard: (card: CausalCard) => ReactNode;
}

/** The scenes of a line that wait for a chapter. Only a few are seen at once, the others by scrolling. */
export function WaitingCards({ cards, selectedNodeId, drawCard }: WaitingCardsProps) {
  const [reached, setReached] = useState(0);
  const selected = selectedNodeId === null ? -1 : cards.findIndex(({ nodeId }) => nodeId === selectedNodeId);
  const drawn = Math.min(cards.length, Math.max(reached, selected) + CARDS_AT_FIRST);
  return (
    <div
      className={styles.stack}
      data-tall={cards.length > WORKBENCH_GEOMETRY.pendingStackVisibleCount}
      onScroll={({ currentTarget: { scrollTop, clientHeight } }) =>
        setReached((known) => Math.max(known, Math.ceil((scrollTop + clientHeight) / CARD_HEIGHT)))
      }
    >
      {cards.slice(0, drawn).map(drawCard)}
      {drawn < cards.length && <i style={{ flex: "none", height: (cards.length - drawn) * CARD_HEIGHT }} />}
    </div>
  );
}
