import { type UIEvent, useState } from "react";

/** Rows drawn beyond each edge, so that none is missing while the box scrolls. */
const SPARE_ROWS = 6;

/** For a long list of rows of one height in a scrolling box: those to draw. No box is higher than the window. */
export function useRowsInView(count: number, rowHeight: number) {
  const [top, setTop] = useState(0);
  const first = Math.max(0, Math.floor(top / rowHeight) - SPARE_ROWS);
  const end = Math.min(count, Math.ceil((top + window.innerHeight) / rowHeight) + SPARE_ROWS);
  return { first, end, onScroll: (event: UIEvent) => setTop(event.currentTarget.scrollTop) };
}
