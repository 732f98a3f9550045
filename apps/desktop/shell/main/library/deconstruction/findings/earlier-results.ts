import { type DeconFacts, deconArcsPayloadSchema, deconStatsPayloadSchema } from "@tessary/shared-contracts";
import { readDeconChapterLabels } from "../chapter-labels/read-labels";
import type { EnteredPass } from "../pass-frame/open-pass";
import { findNameSpans } from "./appearances";

export type EarlierResults = ReturnType<typeof earlierResults>;

/** What the passes before have found. Each part is read when a question first needs it, and once a run. */
export function earlierResults({ jobId, job, deps }: EnteredPass) {
  const payloadOf = (unit: string): unknown => deps.records.getDeconProduct(jobId, "p3b", unit)?.payload;
  const facts = atFirstUse(async (): Promise<ReadonlyMap<number, DeconFacts>> => {
    const rows = await deps.readChapterFacts(job.materialRef, job.derivedHash);
    return new Map(rows.map((row) => [row.chapterIndex, row.facts]));
  });
  const statistics = atFirstUse(() => deconStatsPayloadSchema.safeParse(payloadOf("stats")).data);
  return {
    /** By chapter. */
    facts,
    nameSpans: atFirstUse(async () => findNameSpans(await facts())),
    labels: atFirstUse(() => readDeconChapterLabels(deps.records, jobId)),
    /** Undefined when the book has not been cut into arcs. */
    arcs: atFirstUse(() => deconArcsPayloadSchema.safeParse(payloadOf("arcs")).data?.arcs),
    /** Undefined when nothing was counted. */
    statistics,
    /** By arc. */
    arcStatistics: atFirstUse(() => new Map(statistics()?.arcs.map((arc) => [arc.index, arc]))),
  };
}

function atFirstUse<Value>(read: () => Value): () => Value {
  let known: { value: Value } | undefined;
  return () => {
    known ??= { value: read() };
    return known.value;
  };
}
