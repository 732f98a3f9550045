import { useEffect, useReducer } from "react";

const TICK_MS = 30_000;

/** Draws the caller anew twice a minute while it is on, so that "2 minutes ago" does not stay there for an hour. */
export function useMinuteHand(isOn: boolean): void {
  const [, tick] = useReducer((ticks: number) => ticks + 1, 0);
  useEffect(() => {
    if (!isOn) return;
    const timer = setInterval(tick, TICK_MS);
    return () => clearInterval(timer);
  }, [isOn]);
}
