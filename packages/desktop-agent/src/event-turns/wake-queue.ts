import type { BgCompletedInfo } from "../contracts/leader-event";
import { renderBgCompletedAggregateEventMessage } from "./event-messages";

/** More entries than this would wake the leader for a turn each: the older ones then become one report. */
export const BG_WAKE_QUEUE_CAP = 5;

/** One report that waits for a busy leader, of one finished child or of several. */
export interface BgWakeEntry {
  infos: readonly BgCompletedInfo[];
  userContent: string;
}

export function enqueueBgWake(queue: readonly BgWakeEntry[], entry: BgWakeEntry): BgWakeEntry[] {
  return [...(queue.length >= BG_WAKE_QUEUE_CAP ? coalesceBgWakeOverflow(queue) : queue), entry];
}

/** Merges all entries but the newest. */
function coalesceBgWakeOverflow(queue: readonly BgWakeEntry[]): BgWakeEntry[] {
  const infos = queue.slice(0, -1).flatMap((entry) => entry.infos);
  return [{ infos, userContent: renderBgCompletedAggregateEventMessage(infos) }, ...queue.slice(-1)];
}
