import { type ReactNode, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import styles from "./lint-panel.module.css";

const LINE_PX = 26;
/** Lines drawn beyond each edge, so that none is missing while the box scrolls. */
const SPARE_LINES = 8;

interface LinesInViewProps<Line> {
  lines: readonly Line[];
  /** What scrolls. Other things may stand in it above and below the lines. */
  scroller: RefObject<HTMLElement | null>;
  /** Draws one line. */
  children: (line: Line) => ReactNode;
}

/** Lines of one height, of which only those are drawn that can be seen: there may be fifty thousand. */
export function LinesInView<Line>({ lines, scroller, children: draw }: LinesInViewProps<Line>) {
  const list = useRef<HTMLUListElement>(null);
  const [{ first, end }, setView] = useState({ first: 0, end: 0 });
  const count = lines.length;

  const measure = useCallback(() => {
    const box = scroller.current?.getBoundingClientRect();
    const top = list.current?.getBoundingClientRect().top;
    if (!box || top === undefined) return;
    const within = (line: number) => Math.min(count, Math.max(0, line));
    const next = {
      first: within(Math.floor((box.top - top) / LINE_PX) - SPARE_LINES),
      end: within(Math.ceil((box.bottom - top) / LINE_PX) + SPARE_LINES),
    };
    setView((known) => (known.first === next.first && known.end === next.end ? known : next));
  }, [count, scroller]);

  // After every drawing: what stands above may have grown.
  useLayoutEffect(measure);
  useEffect(() => {
    const box = scroller.current;
    if (!box) return;
    const resizes = new ResizeObserver(measure);
    resizes.observe(box);
    box.addEventListener("scroll", measure, { passive: true });
    return () => {
      resizes.disconnect();
      box.removeEventListener("scroll", measure);
    };
  }, [measure, scroller]);

  const shown = lines.slice(first, end).map((line, at) => ({ line, place: first + at }));
  return (
    <ul ref={list} className={styles.lines} style={{ height: count * LINE_PX }}>
      {shown.map(({ line, place }) => (
        <li key={place} style={{ top: place * LINE_PX, height: LINE_PX }}>
          {draw(line)}
        </li>
      ))}
    </ul>
  );
}
