/*
 * Gathers what is known about one deconstruction job into a single object for display. Chapter
 * labels and freshness come first, then the job is read again and its hash selects the entities
 * and the dictionary. Missing labels do not stop the rest, and long mention lists are shortened on
 * the way out.
 */
import {
  type DeconEntity,
  type DeconJob,
  type DeconJobDetail,
  type DeconListedEntity,
  type DeconReportKind,
  errorMessage,
  parseDeconMaterialRef,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { DeconJobs } from "./jobs/deconstruction-jobs";
import type { ReadChapterLabels } from "./pass-frame/read-book-text";
import type { ChapterWait } from "./pass-frame/wait-for-chapters";
import type { DeconRecords } from "./records/deconstruction-records";
import { withWaitingReview } from "./waiting-review";

/**
 * Together with the tail this makes 16, the longest mention list that is passed on whole.
 */
const DECON_GET_MENTIONS_HEAD = 8;
const DECON_GET_MENTIONS_TAIL = 8;

export interface JobDetailNeeds {
  records: DeconRecords;
  jobs: Pick<DeconJobs, "checkDeconJobFreshness">;
  materials: Pick<ChapterWait, "getRegisteredSource">;
  readChapterLabels: ReadChapterLabels;
  log: Logger;
}

/** All that the page shows of a job, but for products and reports. */
export async function readJobDetail(found: DeconJob, needs: JobDetailNeeds): Promise<DeconJobDetail> {
  const { records, jobs } = needs;
  const { jobId, materialRef } = found;
  const chapterLabels = await buildDeconChapterLabels(materialRef, needs);
  const freshness = await jobs.checkDeconJobFreshness(found);
  // The awaits above leave time for the job to change, so it is read anew; the one handed in
  // serves only if the record is gone. Entities and dictionary must both use this job's hash, or
  // they could belong to different states of the text.
  const job = records.getDeconJob(jobId) ?? found;
  const entities = await records.readDeconEntities(materialRef, job.derivedHash);
  const reportCounts: Partial<Record<DeconReportKind, number>> = {};
  // A kind without reports gets no key rather than a zero.
  for (const { kind } of records.listDeconReportMetas(jobId)) reportCounts[kind] = (reportCounts[kind] ?? 0) + 1;
  // Freshness is spread first, so the fields named below win over any of the same name.
  return {
    ...freshness,
    job: withWaitingReview(job, records),
    passStates: await records.readDeconPassStates(jobId),
    chapterLabels,
    reviews: records.listDeconReviews(jobId),
    canon: await records.readDeconCanonEntries(jobId),
    dictionary: records.getDeconDictionary(materialRef, job.derivedHash),
    entities: entities.map(projectDeconEntityForIpc),
    reportCounts,
  };
}

/** By chapter index. None when the material or its text is out of reach. */
async function buildDeconChapterLabels(
  materialRef: string,
  { materials, readChapterLabels, log }: JobDetailNeeds,
): Promise<Record<string, string>> {
  const materialId = parseDeconMaterialRef(materialRef)?.materialId;
  const material = materialId === undefined ? undefined : materials.getRegisteredSource(materialId);
  if (!material) return {};
  try {
    // The await is needed: without it a rejected promise would leave the function past the catch.
    return await readChapterLabels(material);
  } catch (error) {
    log.warn({ err: errorMessage(error), materialId }, "decon:get chapter labels could not be built");
    return {};
  }
}

/** A hero is met in thousands of chapters: the first and the last of them say enough. */
export function projectDeconEntityForIpc(entity: DeconEntity): DeconListedEntity {
  const mentionsTotal = entity.mentions.length;
  const mentionsTruncated = mentionsTotal > DECON_GET_MENTIONS_HEAD + DECON_GET_MENTIONS_TAIL;
  // Up to 16 mentions go out in their stored order, unsorted.
  if (!mentionsTruncated) return { ...entity, mentionsTotal, mentionsTruncated };
  // Sorts a copy, so the caller's entity keeps its order.
  const inOrder = entity.mentions.toSorted((a, b) => a.chapterIndex - b.chapterIndex);
  // With 20 mentions the first 8 and last 8 by chapter remain and 4 in the middle go, while the
  // total still says 20. Above 16 the two slices cannot overlap.
  const mentions = [...inOrder.slice(0, DECON_GET_MENTIONS_HEAD), ...inOrder.slice(-DECON_GET_MENTIONS_TAIL)];
  return { ...entity, mentions, mentionsTotal, mentionsTruncated };
}
