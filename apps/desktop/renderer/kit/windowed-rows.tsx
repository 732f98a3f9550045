import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { type RowOnDemand, scrollerOf } from "./rows-on-demand";

interface WindowedRowsProps {
  rows: readonly RowOnDemand[];
  /** The row that stays when it is scrolled out of sight, with all that is being done in it. */
  keptKey?: string | null;
  /** Where the list was when it was last shown, for a list that comes back. */
  place?: RefObject<number>;
}

/** Rows by the thousand, of any height: those in sight are drawn. All others lose what is not in the store. */
export function WindowedRows({ rows, keptKey, place }: WindowedRowsProps) {
  const list = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLElement>(null);
  const drawn = useRef<VirtualizerHandle>(null);
  const [startMargin, setStartMargin] = useState(0);
  useLayoutEffect(() => {
    if (!list.current) return;
    scroller.current ??= scrollerOf(list.current);
    const top = scroller.current?.getBoundingClientRect().top ?? 0;
    setStartMargin(Math.round(list.current.getBoundingClientRect().top - top + (scroller.current?.scrollTop ?? 0)));
  });
  useLayoutEffect(() => {
    const shown = drawn.current;
    if (!place || !shown) return;
    if (place.current > 0) shown.scrollToIndex(place.current);
    return () => {
      place.current = shown.findItemIndex(shown.scrollOffset);
    };
  }, [place]);
  const kept = keptKey ? rows.findIndex(({ key }) => key === keptKey) : -1;
  return (
    <div ref={list}>
      <Virtualizer
        ref={drawn}
        data={rows}
        scrollRef={scroller}
        startMargin={startMargin}
        bufferSize={600} // more than what may come to stand above the list
        keepMounted={kept < 0 ? undefined : [kept]}
      >
        {(row) => <div key={row.key}>{row.view()}</div>}
      </Virtualizer>
    </div>
  );
}
