import type { DeconRecords } from "../records/deconstruction-records";

/** The passes that have asked a job's novel about its craft and found something. The style has a pass of its own kind. */
export const craftPassesOf = (
  { listDeconProductPasses }: Pick<DeconRecords, "listDeconProductPasses">,
  jobId: string,
): string[] => listDeconProductPasses(jobId).filter((pass) => pass.startsWith("p4:") && pass !== "p4:style");
