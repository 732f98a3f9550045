import { characterBoundary } from "@tessary/shared-contracts";
import { useEffect, useRef, useState } from "react";
import { isTyping, useReducedMotion } from "../../kit/motion";

/** So long it would take to catch up at the pace of the moment. */
const CATCH_UP_MS = 900;
const LEAST_CHARACTERS_PER_MS = 0.033;
const IDLE_CHECK_MS = 250;
const FRAME_WHILE_TYPING_MS = 150;

/** How much shows after another frame: fast while much is waiting, gentle towards the end. May hold a fraction. */
export function nextRevealed(revealed: number, total: number, elapsedMs: number): number {
  const pace = Math.max((total - revealed) / CATCH_UP_MS, LEAST_CHARACTERS_PER_MS);
  return Math.min(total, revealed + Math.max(Math.max(0, elapsedMs) * pace, 1));
}

/** How many characters of a growing text to show, so that it flows although it arrives in pieces. */
export function useSmoothReveal(target: string, { active, revealed = false }: { active: boolean; revealed?: boolean }) {
  const isStill = useReducedMotion() || !active || revealed;
  const [shown, setShown] = useState(target.length);
  const exact = useRef(target.length);
  const latest = useRef(target);
  latest.current = target;

  useEffect(() => {
    if (isStill) return;
    let frame = 0;
    let check: ReturnType<typeof setInterval> | undefined;
    let lastFrame: number | undefined;
    const isBehind = () => exact.current < latest.current.length;
    const step = (now: number) => {
      if (!isBehind()) {
        lastFrame = undefined;
        check = setInterval(() => {
          if (!isBehind()) return;
          clearInterval(check);
          frame = requestAnimationFrame(step);
        }, IDLE_CHECK_MS);
        return;
      }
      if (lastFrame !== undefined) {
        exact.current = nextRevealed(exact.current, latest.current.length, now - lastFrame);
        setShown(Math.floor(exact.current));
      }
      lastFrame = now;
      const next = () => {
        frame = requestAnimationFrame(step);
      };
      if (isTyping()) check = setTimeout(next, FRAME_WHILE_TYPING_MS);
      else next();
    };
    frame = requestAnimationFrame(step);
    return () => {
      cancelAnimationFrame(frame);
      clearInterval(check);
    };
  }, [isStill]);

  return isStill ? target.length : characterBoundary(target, Math.min(shown, target.length));
}
