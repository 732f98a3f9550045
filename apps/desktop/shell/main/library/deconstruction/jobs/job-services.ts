import type { DeconJob, Refused } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { Materials } from "../../materials/materials";
import type { DeconRecords } from "../records/deconstruction-records";
import type { ReadDeconFingerprints } from "./fingerprints";
import type { RunningPipelines } from "./running-pipelines";

/** What the steps in the life of a job work with. */
export interface JobServices {
  records: DeconRecords;
  pipelines: RunningPipelines;
  materials: Pick<Materials["materialIndexer"], "getRegisteredSource">;
  readFingerprints: ReadDeconFingerprints;
  /** ISO-8601. */
  now(): string;
  log: Logger;
}

/** Carries the job as it stands, where there is one. */
export type JobRefused<Code extends string> = Refused<Code> & { message: string; job?: DeconJob };

export function refuseJob<Code extends string>(error: Code, message: string, job?: DeconJob): JobRefused<Code> {
  return { ok: false, error, message, ...(job && { job }) };
}

export const noSuchJob = (jobId: string): JobRefused<"not-found"> => refuseJob("not-found", `拆解会话 ${jobId} 不存在`);

/** A reference ends in the id of its material, whichever lane it names. */
export const extractMaterialId = (materialRef: string): string => materialRef.slice(-16);
