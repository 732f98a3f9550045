import {
  type DeconJob,
  type DeconProgressEvent,
  type DeconReviewCheckpoint,
  deconFindingsSchema,
} from "@tessary/shared-contracts";
import { craftDimensionsOf } from "./jobs/dimension-choice";
import type { PassDeps, PassServices } from "./pass-frame/pass-deps";

export const DECON_GATE_NOTES: Readonly<Record<DeconReviewCheckpoint, string>> = {
  dictionary: "待人工确认：词典与实体（P1c 产物）——在下方闸门卡确认后自动继续拆解",
  canon: "待人工确认：正典六域（P2 产物）——在下方闸门卡确认后自动继续拆解",
  craft: "待人工确认：手艺层发现（P4 各维 findings）——在下方闸门卡确认后自动继续拆解",
};

/** Pauses the job where the author asked to look at it first. False when the job may go on. */
export async function deconReviewGatePauses(
  jobId: string,
  checkpoint: DeconReviewCheckpoint,
  { records, jobs, isCancelled }: Pick<PassDeps, "records" | "jobs" | "isCancelled">,
  emit: (event: DeconProgressEvent) => void,
): Promise<boolean> {
  const closedGate = () => {
    const gate = records.getDeconReview(jobId, checkpoint);
    return gate?.status === "pending" ? gate : undefined;
  };
  let gate = closedGate();
  if (!gate) return false;
  if (checkpoint === "craft") {
    if (!(await deconCraftGateTriggered(records.getDeconJob(jobId), records))) return false;
    // Meanwhile the author may have approved it, or begun a rerun, which this pipeline must not pause.
    gate = closedGate();
    if (!gate || isCancelled()) return false;
  }
  // Refused for a job that no longer runs. The next pass then ends on what the job really is.
  if (!jobs.transitionDeconJob(jobId, "pause").ok) return false;
  const note = DECON_GATE_NOTES[checkpoint];
  records.upsertDeconReview({ ...gate, note });
  emit({ jobId, status: "paused", pass: null, note });
  return true;
}

/** Without findings there is nothing to approve. */
export async function deconCraftGateTriggered(
  job: DeconJob | null,
  { readDeconProducts }: Pick<PassServices["records"], "readDeconProducts">,
): Promise<boolean> {
  for (const dimension of craftDimensionsOf(job?.dimensions ?? [])) {
    const products = await readDeconProducts(job?.jobId ?? "", `p4:${dimension}`);
    if (products.some(({ payload }) => (deconFindingsSchema.safeParse(payload).data?.findings.length ?? 0) > 0)) {
      return true;
    }
  }
  return false;
}
