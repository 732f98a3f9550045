import type { DeconPassState } from "@tessary/shared-contracts";

export type DeconReentry = "rerun" | "skip" | "capped-hold";

/**
 * Whether a unit must run again. A finished one is skipped only while the output that it left is still the one stored.
 * Every answer but "skip" runs it.
 */
export function decideDeconPassReentry(
  state: DeconPassState | null | undefined,
  currentOutputHash: string | null | undefined,
): DeconReentry {
  if (state?.status === "capped") return "capped-hold";
  const isUnchanged = state?.status === "done" && !!currentOutputHash && currentOutputHash === state.outputHash;
  return isUnchanged ? "skip" : "rerun";
}

/** The state of a unit that is done. */
export function passState(
  jobId: string,
  pass: string,
  unit: string,
  outputRef: string,
  outputHash: string,
  updatedAt: string,
): DeconPassState {
  return { jobId, pass, unit, status: "done", outputRef, outputHash, updatedAt };
}
