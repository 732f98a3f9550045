import { type ReactNode, useMemo, useRef } from "react";
import { useLinesInView } from "../../kit/lines-in-view";
import styles from "./lint-panel.module.css";

const LINE_PX = 26;

interface LinesInViewProps<Line> {
  lines: readonly Line[];
  /** Draws one line. */
  children: (line: Line) => ReactNode;
}

/** Lines of one height, of which only those are drawn that can be seen: there may be fifty thousand. */
export function LinesInView<Line>({ lines, children: draw }: LinesInViewProps<Line>) {
  const list = useRef<HTMLUListElement>(null);
  const heights = useMemo(() => lines.map(() => ({ height: LINE_PX })), [lines]);
  const { first, end, above, below } = useLinesInView(list, heights);
  const shown = lines.slice(first, end).map((line, at) => ({ line, place: first + at }));
  return (
    <ul ref={list} className={styles.lines} style={{ paddingBlock: `${above}px ${below}px` }}>
      {shown.map(({ line, place }) => (
        <li key={place} style={{ height: LINE_PX }}>
          {draw(line)}
        </li>
      ))}
    </ul>
  );
}
