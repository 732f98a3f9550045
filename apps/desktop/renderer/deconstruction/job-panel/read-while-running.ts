import type { DeconJobDetail } from "@tessary/shared-contracts";
import { useEffect } from "react";
import { useAppStore } from "../../store/use-app-store";
import { liveEventOf } from "./live-event";

/** Reading a job of thousands of chapters takes the main process a second. */
const READ_AGAIN_MS = 15_000;

/** A running job tells what it works on. What it has finished, found and spent since then has to be read. */
export function useReadWhileRunning(detail: DeconJobDetail | null): void {
  const job = detail?.job.status === "running" ? detail.job : undefined;
  const jobId = job?.jobId;
  useEffect(() => {
    if (jobId === undefined) return undefined;
    const timer = setInterval(() => useAppStore.getState().refreshDeconJob(jobId), READ_AGAIN_MS);
    return () => clearInterval(timer);
  }, [jobId]);

  const pass = useAppStore(({ deconProgress }) => (job && liveEventOf(deconProgress, job)?.pass) ?? null);
  const newPass = detail?.passStates.some((row) => row.pass === pass) ? null : pass;
  useEffect(() => {
    if (jobId !== undefined && newPass !== null) useAppStore.getState().refreshDeconJob(jobId);
  }, [jobId, newPass]);
}
