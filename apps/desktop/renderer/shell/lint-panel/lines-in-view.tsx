import type { ReactNode } from "react";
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
  const { list, first, end, paddingBlock } = useLinesInView(lines.length, LINE_PX);
  const shown = lines.slice(first, end).map((line, at) => ({ line, place: first + at }));
  return (
    <ul ref={list} className={styles.lines} style={{ paddingBlock }}>
      {shown.map(({ line, place }) => (
        <li key={place} style={{ height: LINE_PX }}>
          {draw(line)}
        </li>
      ))}
    </ul>
  );
}
