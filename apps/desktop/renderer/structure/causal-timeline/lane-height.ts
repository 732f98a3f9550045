import { type CausalCard, WORKBENCH_GEOMETRY } from "../../store/scene-graph/workbench-layout";
import { TIMELINE_GEOMETRY } from "../grid-geometry";
import { titleUnits } from "../workbench/pack-lane";
import type { Lane } from "./lanes";

// How high a lane will be when all its cards are drawn, in unscaled pixels. Long works draw only the cards near the view,
// and their lanes must not change their heights while the page scrolls. The numbers follow the style sheets.

const CARD_HEIGHT = 50;
/** Of a title in three lines, which is the most that a card shows. */
const TALL_CARD_HEIGHT = 68;
const CELL_HEIGHT = 280;
const STACK_HEIGHT = 166;
/** In two lines, counted in Chinese characters. */
const SHORT_TITLE = 15;
const SHORT_TITLE_IN_WIDE_COLUMN = 28;

export function laneHeight({ cells, pending }: Lane): number {
  const heights = [...cells.values()].map((cards) => Math.min(CELL_HEIGHT, stackHeight(cards, SHORT_TITLE)));
  const isFull = pending.length > WORKBENCH_GEOMETRY.pendingStackVisibleCount;
  heights.push(isFull ? STACK_HEIGHT : stackHeight(pending, SHORT_TITLE_IN_WIDE_COLUMN));
  return heights.reduce((most, height) => Math.max(most, height), TIMELINE_GEOMETRY.rowHeight);
}

function stackHeight(cards: readonly CausalCard[], shortTitle: number): number {
  const gap: number = TIMELINE_GEOMETRY.cellStackPadding;
  return cards.reduce((height, card) => height + gap + cardHeight(card, shortTitle), gap);
}

export const cardHeight = ({ title, nodeId }: CausalCard, shortTitle = SHORT_TITLE): number =>
  isLonger(title || nodeId, shortTitle) ? TALL_CARD_HEIGHT : CARD_HEIGHT;

/** No character counts for more than one: of thousands of titles, most need not be measured. */
const isLonger = (title: string, units: number) => title.length > units && titleUnits(title) > units;
