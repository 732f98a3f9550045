import type { CSSProperties } from "react";
import { classNames } from "./class-names";
import styles from "./skeleton.module.css";

interface SkeletonProps {
  width?: CSSProperties["width"];
  height?: CSSProperties["height"];
  borderRadius?: CSSProperties["borderRadius"];
  /** Announces the waiting; without it the bar is only drawn. */
  ariaLabel?: string;
}

/** One bar in the shape of what comes. */
export function Skeleton({ width = "100%", height = "1rem", borderRadius = "4px", ariaLabel }: SkeletonProps) {
  const spoken = ariaLabel ? { role: "status", "aria-busy": true, "aria-label": ariaLabel } : { "aria-hidden": true };
  return <div {...spoken} className={styles.bar} style={{ width, height, borderRadius }} />;
}

interface SkeletonLinesProps {
  /** One bar for each, such as ["40%", "100%", "85%"]. */
  widths: readonly string[];
  label: string;
  className?: string;
}

/** Lines of text that are on their way. They show after 200 ms: what comes sooner needs no placeholder. */
export function SkeletonLines({ widths, label, className }: SkeletonLinesProps) {
  return (
    <div className={classNames(styles.lines, className)} role="status" aria-busy="true" aria-label={label}>
      {widths.map((width, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the bars never move
        <Skeleton key={at} width={width} height="0.75rem" borderRadius="var(--radius-small)" />
      ))}
    </div>
  );
}
