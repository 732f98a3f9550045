import { type CSSProperties, type KeyboardEvent, type PointerEvent, useLayoutEffect, useRef } from "react";
import { classNames } from "./class-names";
import styles from "./resize-handle.module.css";

interface ResizeHandleProps {
  /** Pixels since the last report, positive to the right. */
  onResize: (pixels: number) => void;
  /** What it resizes. */
  label: string;
  /** In pixels. */
  size: number;
  className?: string;
  style?: CSSProperties;
  /** Pixels an arrow key moves it, and with Shift. */
  step?: number;
  largeStep?: number;
}

/** The thin bar between two panes, moved by pointer or arrow keys. */
export function ResizeHandle({ onResize, className, style, label, size, step = 4, largeStep = 16 }: ResizeHandleProps) {
  const latest = useRef(onResize);
  useLayoutEffect(() => {
    latest.current = onResize;
  });

  const startDrag = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    const handle = event.currentTarget;
    const { pointerId } = event;
    let last = event.clientX;
    const move = (moved: globalThis.PointerEvent) => {
      if (moved.pointerId !== pointerId || moved.clientX === last) return;
      const pixels = moved.clientX - last;
      last = moved.clientX;
      latest.current(pixels);
    };
    const end = new AbortController();
    const release = (released: globalThis.PointerEvent) => {
      if (released.pointerId === pointerId) end.abort();
    };
    handle.setPointerCapture(pointerId);
    handle.addEventListener("pointermove", move, { signal: end.signal });
    // Releasing the pointer also releases the capture; so does a window that is taken away in the middle of a drag.
    handle.addEventListener("lostpointercapture", release, { signal: end.signal });
  };

  const moveByKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
    event.preventDefault();
    const pixels = event.shiftKey ? largeStep : step;
    latest.current(event.key === "ArrowRight" ? pixels : -pixels);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={size}
      tabIndex={0}
      className={classNames(styles.split, className)}
      style={style}
      onPointerDown={startDrag}
      onKeyDown={moveByKey}
    />
  );
}
