import type { DeconJobDetail } from "@tessary/shared-contracts";
import { useEffect, useRef } from "react";
import { useAppStore } from "../../store/use-app-store";
import { liveEventOf } from "./live-event";

/** Reading a job of thousands of chapters takes the main process a second. */
const READ_AGAIN_MS = 15_000;

/** A running job tells what it works on. What it has finished, found and spent since then has to be read. */
export function useReadWhileRunning(detail: DeconJobDetail | null): void {
  const job = detail?.job.status === "running" ? detail.job : undefined;
  const jobId = job?.jobId;
  const pass = useAppStore(({ deconProgress }) => (job && liveEventOf(deconProgress, job)?.pass) ?? null);
  const period = useAppStore(({ deconProgress }) => {
    const elapsedMs = (job && liveEventOf(deconProgress, job)?.elapsedMs) ?? 0;
    return Math.floor(elapsedMs / READ_AGAIN_MS);
  });
  const newPass = detail?.passStates.some((row) => row.pass === pass) ? null : pass;

  const last = useRef({ jobId, period });
  useEffect(() => {
    const isDue = last.current.jobId === jobId && last.current.period !== period;
    last.current = { jobId, period };
    if (jobId === undefined || (!isDue && newPass === null)) return;
    void useAppStore.getState().loadDeconJobDetail(jobId, true);
    void useAppStore.getState().loadDeconReportMetas(jobId, true);
  }, [jobId, period, newPass]);
}
