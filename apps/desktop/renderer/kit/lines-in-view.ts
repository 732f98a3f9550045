import { type RefObject, useEffect, useMemo, useState } from "react";

/** Drawn beyond each edge of the window, so that nothing is missing while the list scrolls. */
const SPARE_PX = 400;

/**
 * For a long list whose lines have different heights, in whatever box it scrolls: the lines to draw, and the room that
 * the others take above and below them, in pixels.
 */
export function useLinesInView(list: RefObject<HTMLElement | null>, lines: readonly { height: number }[]) {
  const tops = useMemo(() => topsOf(lines), [lines]);
  const total = tops.at(-1) ?? 0;
  /** How far the list has gone up past the window's top. Changes in steps, so that not every pixel draws anew. */
  const [hidden, setHidden] = useState(0);
  useEffect(() => {
    const measure = () => {
      const top = list.current?.getBoundingClientRect().top ?? 0;
      setHidden(Math.floor(-top / (SPARE_PX / 2)) * (SPARE_PX / 2));
    };
    measure();
    // A scroll does not bubble.
    window.addEventListener("scroll", measure, { capture: true, passive: true });
    return () => window.removeEventListener("scroll", measure, { capture: true });
  }, [list]);

  const { first, end } = linesWithin(tops, hidden - SPARE_PX, hidden + window.innerHeight + SPARE_PX);
  const above = tops[first] ?? 0;
  return { first, end, above, below: total - (tops[end] ?? total) };
}

/** Where each line begins, and behind them where the last one ends. */
function topsOf(lines: readonly { height: number }[]): number[] {
  const tops = [0];
  for (const { height } of lines) tops.push((tops.at(-1) ?? 0) + height);
  return tops;
}

function linesWithin(tops: readonly number[], from: number, to: number) {
  const count = tops.length - 1;
  const first = tops.findIndex((_, at) => at === count || (tops[at + 1] ?? 0) > from);
  const beyond = tops.findIndex((top, at) => at > first && top >= to);
  return { first, end: beyond < 0 ? count : Math.min(beyond, count) };
}
