/*
 * Decides which distillations are under way, how they read, and which materials can be sent for
 * distillation. Two sources are joined by material id: progress events, which carry elapsed time,
 * and stored ledgers, which fill in for materials without an event. The functions are pure and
 * hold no state, so callers pass in both sources and the translator.
 */
import type { CraftDistillLedger, CraftDistillProgressEvent, MaterialSummary } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";
import { formatElapsedMs } from "../shell/format-elapsed";
import { craftPhaseLabelKey } from "./craft-view";

export type RunningDistillation = Pick<CraftDistillProgressEvent, "materialId" | "status" | "phase" | "elapsedMs">;

const isUnderWay = ({ status }: Pick<RunningDistillation, "status">) => status === "running" || status === "pending";

/** The distillations under way: those that are heard of, then those known from their ledgers alone. */
export function runningDistillations(
  progress: Readonly<Record<string, CraftDistillProgressEvent>>,
  ledgers: readonly CraftDistillLedger[],
): RunningDistillation[] {
  const heard = Object.values(progress).filter(isUnderWay);
  // A progress entry of whatever status hides the ledger of its material. A run heard to have
  // ended is therefore not shown again from a ledger that still says "running". Ledger runs get an
  // elapsed time of 0.
  const stored = ledgers
    .filter((ledger) => isUnderWay(ledger) && !progress[ledger.materialId])
    .map(({ materialId, status, phase }) => ({ materialId, status, phase, elapsedMs: 0 }));
  return [...heard, ...stored];
}

export function phaseAndTime({ phase, elapsedMs }: Pick<RunningDistillation, "phase" | "elapsedMs">, t: Lookup) {
  // A run without a phase is labelled as extracting, so a label is there from the start.
  return { phase: t(craftPhaseLabelKey(phase ?? "extracting")), elapsed: formatElapsedMs(elapsedMs) };
}

/** "切条中·12s", or that it waits for its turn. */
export function distillationText(run: RunningDistillation, t: Lookup): string {
  if (run.status === "pending") return t("craft.distill.pendingBadge");
  const { phase, elapsed } = phaseAndTime(run, t);
  return `${phase}${t("common.dot")}${elapsed}`;
}

export type PoolMaterial = Pick<MaterialSummary, "materialId" | "status">;

export function failedDistillations(
  materialIds: readonly string[],
  ledgers: readonly CraftDistillLedger[],
): CraftDistillLedger[] {
  const wanted = new Set(materialIds);
  return ledgers.filter(({ materialId, status }) => status === "failed" && wanted.has(materialId));
}

/** The materials that were never distilled, or in vain. */
export function distillTargets(pool: readonly PoolMaterial[], ledgers: readonly CraftDistillLedger[]): string[] {
  // Were a material to have several ledgers, the last in the list would win. A material with none
  // counts as "failed" below, which puts the never distilled and the failed through one test.
  const statuses = new Map(ledgers.map(({ materialId, status }) => [materialId, status]));
  return pool
    .filter(({ status }) => status === "ready" || status === "low-confidence")
    .map(({ materialId }) => materialId)
    .filter((materialId) => (statuses.get(materialId) ?? "failed") === "failed");
}
