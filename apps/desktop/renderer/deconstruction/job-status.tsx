import type { DeconListedJob } from "@tessary/shared-contracts";
import { Badge } from "../kit/badge";
import type { Lookup } from "../locales/translate";
import { deconStatusBadgeClass } from "./job-rules";
import { deconStatusKey } from "./pass-labels";

/** A job that waits for the author says so wherever it is named. */
export function JobStatus({ job, t }: { job: DeconListedJob; t: Lookup }) {
  if (job.waitsFor) return <Badge tone="author">{t("decon.status.atGate")}</Badge>;
  return <Badge tone={deconStatusBadgeClass(job.status)}>{t(deconStatusKey(job.status))}</Badge>;
}
