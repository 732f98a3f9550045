import { type DeconChapterLabels, deconChapterLabelsSchema } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import type { DeconRecords } from "../records/deconstruction-records";

/** By chapter index. Chapters whose labels cannot be read are left out. */
export type LabelsByChapter = ReadonlyMap<number, DeconChapterLabels>;

/** The labels that a job has given to the chapters of its novel. */
export async function readDeconChapterLabels(
  { readDeconProducts }: Pick<DeconRecords, "readDeconProducts">,
  jobId: string,
): Promise<LabelsByChapter> {
  const rows = await readDeconProducts(jobId, "p3a");
  const labels = await mapInTurns(rows, ({ unit, payload }) => {
    const read = deconChapterLabelsSchema.safeParse(payload).data;
    return read ? [[Number(unit), read] as const] : [];
  });
  return new Map(labels.flat());
}
