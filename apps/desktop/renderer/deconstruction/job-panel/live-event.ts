import type { DeconJobStatus } from "@tessary/shared-contracts";
import { useCallback, useEffect, useState, useSyncExternalStore } from "react";
import type { HeardDeconProgress } from "../../store/deconstruction/deconstruction-slice";
import { useAppStore } from "../../store/use-app-store";

/** What a job in this status has said last. Left-overs from before it changed do not count. */
export function liveEventOf(
  events: Readonly<Record<string, HeardDeconProgress>>,
  job: { jobId: string; status: DeconJobStatus },
): HeardDeconProgress | undefined {
  const event = events[job.jobId];
  return event?.status === job.status ? event : undefined;
}

/** Follows the job no faster than the window draws: where it passes finished work, thousands of events come in a second. */
export function useLiveEvent(job: { jobId: string; status: DeconJobStatus }): HeardDeconProgress | undefined {
  const { jobId, status } = job;
  const read = useCallback(() => liveEventOf(useAppStore.getState().deconProgress, { jobId, status }), [jobId, status]);
  return useSyncExternalStore(onceAFrame, read);
}

/** How long a job has been running. Counts on while it says nothing: a single question may take minutes. */
export function useElapsedMs(event: HeardDeconProgress | undefined): number {
  const [now, setNow] = useState(Date.now);
  const elapsedMs = event ? (event.elapsedMs ?? 0) + Math.max(0, now - event.heardAt) : 0;
  const isRunning = event?.status === "running";
  // Wakes at the full second, so that all who show the time change together.
  useEffect(() => {
    if (!isRunning) return undefined;
    const timer = setTimeout(() => setNow(Date.now()), SECOND_MS - (elapsedMs % SECOND_MS));
    return () => clearTimeout(timer);
  }, [isRunning, elapsedMs]);
  return elapsedMs;
}

const SECOND_MS = 1000;

function onceAFrame(notify: () => void): () => void {
  let frame = 0;
  const unsubscribe = useAppStore.subscribe(() => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      notify();
    });
  });
  return () => {
    unsubscribe();
    cancelAnimationFrame(frame);
  };
}
