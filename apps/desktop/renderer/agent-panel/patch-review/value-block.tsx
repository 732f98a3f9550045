import { type CSSProperties, useMemo } from "react";
import { prettyPatchData } from "./outline-diff";
import styles from "./value-block.module.css";

const LINES_PER_PIECE = 500;

/** A field's value as text. */
export function ValueBlock({ label, data }: { label: string; data: unknown }) {
  const pieces = useMemo(() => piecesOf(prettyPatchData(data)), [data]);
  return (
    <div className={styles.block}>
      <span>{label}</span>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, so the keyboard has to reach it */}
      <div className={styles.text} tabIndex={0}>
        {pieces.map((lines, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text keep their places
          <pre key={at} style={{ "--lines": lines.length } as CSSProperties}>
            {lines.join("\n")}
          </pre>
        ))}
      </div>
    </div>
  );
}

/** A scene graph has megabytes of text: the browser lays out only the pieces near the view. */
function piecesOf(text: string): string[][] {
  const lines = text.split("\n");
  return Array.from({ length: Math.ceil(lines.length / LINES_PER_PIECE) }, (_, at) =>
    lines.slice(at * LINES_PER_PIECE, (at + 1) * LINES_PER_PIECE),
  );
}
