import type { ChainTimelineEntry } from "../../agent-panel/records";
import { countText } from "../../file-editors/count-text";

interface Clock {
  hours: number;
  minutes: number;
  seconds: number;
}

function clockOf(ms: number): Clock {
  const total = Math.max(0, Math.floor(ms / 1000));
  return { hours: Math.floor(total / 3600), minutes: Math.floor(total / 60) % 60, seconds: total % 60 };
}

const twoDigits = (value: number): string => String(value).padStart(2, "0");

/** How long a run takes: "1:01", "1:00:00". */
export function formatElapsed(ms: number): string {
  const { hours, minutes, seconds } = clockOf(ms);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}` : `${minutes}:${twoDigits(seconds)}`;
}

/** Of a run from before the last start, only what came of it is known. */
export const isWorthTelling = (elapsedMs: number): boolean => elapsedMs >= 1000;

/** How long a node took: "59s", "1m01s", "2m", "1h00m". */
export function formatNodeDuration(ms: number): string {
  const { hours, minutes, seconds } = clockOf(ms);
  if (hours > 0) return `${hours}h${twoDigits(minutes)}m`;
  if (minutes === 0) return `${seconds}s`;
  return seconds > 0 ? `${minutes}m${twoDigits(seconds)}s` : `${minutes}m`;
}

/** An entry lasts until the next one of the whole timeline begins, the last one until `endFallback`. */
export function entryDurationMs(entries: readonly ChainTimelineEntry[], index: number, endFallback: number): number {
  const entry = entries[index];
  return entry ? Math.max(0, (entries[index + 1]?.at ?? endFallback) - entry.at) : 0;
}

/** Without white space. */
export const countChars = (text: string): number => countText(text).chars;

export const formatCharCount = (count: number): string =>
  count < 1000 ? String(count) : `${(count / 1000).toFixed(1)}K`;
