/*
 * Reveals a text that is already complete through animation frames, and hands the caller the
 * visible part, whether it still moves, and a way to jump to the end. A new text, speed or enabled
 * flag restarts it from nothing.
 */
import { useEffect, useState } from "react";

/** Types a text that came whole, one character every `speed` milliseconds. */
export function useTypewriter(targetText: string, speed = 15, { enabled = true }: { enabled?: boolean } = {}) {
  const [position, setPosition] = useState(0);
  useEffect(() => {
    setPosition(0);
    if (!enabled) return;
    let frame = 0;
    let last: number | undefined;
    let typed = 0;
    const step = (now: number) => {
      last ??= now;
      const characters = Math.floor((now - last) / speed);
      if (characters > 0) {
        typed = Math.min(targetText.length, typed + characters);
        // Moves on when a character has come due, so shorter waits add up: at 15 ms, a frame after
        // 8 ms types nothing and the next, after 16 ms, types one.
        last = now;
        // A press on "skip" may have gone further.
        setPosition((position) => Math.max(position, typed));
      }
      if (typed < targetText.length) frame = requestAnimationFrame(step);
    };
    frame = requestAnimationFrame(step);
    return () => cancelAnimationFrame(frame);
  }, [targetText, speed, enabled]);

  return {
    displayedText: enabled ? targetText.slice(0, position) : targetText,
    isAnimating: enabled && position < targetText.length,
    skip: () => setPosition(targetText.length),
  };
}
