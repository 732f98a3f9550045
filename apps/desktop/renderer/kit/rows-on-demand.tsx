import { memo, type ReactNode, useEffect, useRef, useState } from "react";

export interface RowOnDemand {
  key: string;
  view: () => ReactNode;
}

/** Rows drawn at once: as many as one frame can carry. */
const BATCH = 20;

/** A long list of rows of any height: more of them are drawn as its end comes near. */
export function RowsOnDemand({ rows }: { rows: readonly RowOnDemand[] }) {
  const [drawn, setDrawn] = useState(BATCH);
  const end = useRef<HTMLDivElement>(null);
  const hasMore = drawn < rows.length;

  // biome-ignore lint/correctness/useExhaustiveDependencies: an end that is still near after a batch is told anew
  useEffect(() => {
    if (!end.current) return;
    const observer = new IntersectionObserver(
      ([entry]) => entry?.isIntersecting && setDrawn((count) => count + BATCH),
      { root: scrollerOf(end.current), rootMargin: "1200px" },
    );
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [drawn, hasMore]);

  return (
    <>
      {rows.slice(0, drawn).map((row) => (
        <Row key={row.key} row={row} />
      ))}
      {hasMore && <div ref={end} />}
    </>
  );
}

/** Left alone while others join the list. */
const Row = memo(({ row }: { row: RowOnDemand }) => <div>{row.view()}</div>);
Row.displayName = "Row";

/** The margin counts only around the box that scrolls. */
export function scrollerOf(element: HTMLElement): HTMLElement | null {
  const parent = element.parentElement;
  if (!parent || /auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  return scrollerOf(parent);
}
