import type { DeconPassStatus } from "@tessary/shared-contracts";
import type { PassDeps } from "./pass-deps";

/** One piece of work of a pass: a chapter, an arc, a domain, or the whole book as "all". */
export interface UnitAddress {
  jobId: string;
  pass: string;
  unit: string;
}

export interface UnitOutput {
  /** Kind and key of the result, such as "facts:12". */
  outputRef: string;
  outputHash: string;
}

type StateNeeds = Pick<PassDeps, "records" | "jobs" | "now">;

export function writeDeconPassState(
  { records, now }: Pick<StateNeeds, "records" | "now">,
  { jobId, pass, unit }: UnitAddress,
  status: DeconPassStatus,
  output?: UnitOutput,
): void {
  const { outputRef = null, outputHash = null } = output ?? {};
  records.upsertDeconPassState({ jobId, pass, unit, status, outputRef, outputHash, updatedAt: now().toISOString() });
}

/** Nothing is written of a job that is gone. One that no longer runs keeps its status. */
export function failDeconUnit(needs: StateNeeds, address: UnitAddress, message: string): void {
  endUnit(needs, address, message, "failed");
}

export function capDeconUnit(needs: StateNeeds, address: UnitAddress, note: string): void {
  endUnit(needs, address, note, "capped");
}

function endUnit(needs: StateNeeds, address: UnitAddress, note: string, status: "failed" | "capped"): void {
  const { records, jobs } = needs;
  records.transaction(() => {
    if (!records.getDeconJob(address.jobId)) return;
    writeDeconPassState(needs, address, status);
    jobs.transitionDeconJob(address.jobId, status === "failed" ? "fail" : "cap", note);
  });
}
