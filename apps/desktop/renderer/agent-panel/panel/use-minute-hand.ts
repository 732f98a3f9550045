import { useEffect, useReducer } from "react";

const TICK_MS = 30_000;

/** Draws the caller anew twice a minute while something runs, so that its running times advance. */
export function useMinuteHand(isRunning: boolean): void {
  const [, tick] = useReducer((ticks: number) => ticks + 1, 0);
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(tick, TICK_MS);
    return () => clearInterval(timer);
  }, [isRunning]);
}
