import {
  createContext,
  memo,
  type ReactNode,
  type RefObject,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { type CustomItemComponentProps, Virtualizer, type VirtualizerHandle } from "virtua";
import { scrollerOf } from "./scroller-of";

export interface WindowedRow {
  key: string;
  view: () => ReactNode;
  /** Stays at the top of the box while the rows below it pass under it. */
  isHeading?: boolean;
}

interface WindowedRowsProps {
  rows: readonly WindowedRow[];
  /** The row that stays when it is scrolled out of sight, with all that is being done in it. */
  keptKey?: string | null;
  /** Where the list was when it was last shown, for a list that comes back. */
  place?: RefObject<number>;
}

/**
 * So few are all drawn. The virtualizer leaves the padding of the box out of its height, and draws no row beyond that until
 * it has measured a boxful of them.
 */
const FEW_ROWS = 30;

/**
 * Rows by the thousand, of any height: those in sight are drawn. All others lose what is not in the store. Where the heights
 * are known, `useLinesInView` scrolls twice as lightly.
 */
export function WindowedRows({ rows, keptKey, place }: WindowedRowsProps) {
  const list = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLElement>(null);
  const drawn = useRef<VirtualizerHandle>(null);
  const [startMargin, setStartMargin] = useState(0);
  const [heading, setHeading] = useState(-1);
  const measure = () => {
    if (!list.current) return;
    scroller.current ??= scrollerOf(list.current);
    const top = scroller.current?.getBoundingClientRect().top ?? 0;
    setStartMargin(Math.round(list.current.getBoundingClientRect().top - top + (scroller.current?.scrollTop ?? 0)));
    const first = drawn.current?.findItemIndex(drawn.current.scrollOffset) ?? 0;
    setHeading(rows.findLastIndex(({ isHeading }, at) => isHeading && at <= first));
  };
  useLayoutEffect(measure);
  useLayoutEffect(() => {
    const shown = drawn.current;
    if (!place || !shown) return;
    if (place.current > 0) shown.scrollToIndex(place.current);
    return () => {
      place.current = shown.findItemIndex(shown.scrollOffset);
    };
  }, [place]);
  const kept = keptKey ? rows.findIndex(({ key }) => key === keptKey) : -1;
  const keptRows = rows.length > FEW_ROWS ? [kept, heading].filter((at) => at >= 0) : rows.map((_, at) => at);
  return (
    <div ref={list}>
      <HeadingInPlace value={heading}>
        <Virtualizer
          ref={drawn}
          data={rows}
          scrollRef={scroller}
          startMargin={startMargin}
          bufferSize={600} // more than what may come to stand above the list
          keepMounted={keptRows}
          item={Item}
          onScroll={measure}
        >
          {(row) => <Row key={row.key} row={row} />}
        </Virtualizer>
      </HeadingInPlace>
    </div>
  );
}

/** Left alone while others come and go. */
const Row = memo(({ row }: { row: WindowedRow }) => <div>{row.view()}</div>);
Row.displayName = "Row";

/** The place of the heading that stays at the top; -1 for none. */
const HeadingInPlace = createContext(-1);

function Item({ index, style, children, ref }: CustomItemComponentProps) {
  const stays = useContext(HeadingInPlace) === index;
  return (
    <div ref={ref} style={stays ? { ...style, position: "sticky", top: 0, zIndex: 1 } : style}>
      {children}
    </div>
  );
}
