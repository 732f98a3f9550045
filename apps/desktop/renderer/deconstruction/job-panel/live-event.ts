import type { DeconJobStatus, DeconProgressEvent } from "@tessary/shared-contracts";
import { useCallback, useSyncExternalStore } from "react";
import { useAppStore } from "../../store/use-app-store";

/** What a job in this status has said last. Left-overs from before it changed do not count. */
export function liveEventOf(
  events: Readonly<Record<string, DeconProgressEvent>>,
  job: { jobId: string; status: DeconJobStatus },
): DeconProgressEvent | undefined {
  const event = events[job.jobId];
  return event?.status === job.status ? event : undefined;
}

/** Follows the job no faster than the window draws: where it passes finished work, thousands of events come in a second. */
export function useLiveEvent(job: { jobId: string; status: DeconJobStatus }): DeconProgressEvent | undefined {
  const { jobId, status } = job;
  const read = useCallback(() => liveEventOf(useAppStore.getState().deconProgress, { jobId, status }), [jobId, status]);
  return useSyncExternalStore(onceAFrame, read);
}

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
