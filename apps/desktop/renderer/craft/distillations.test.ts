/*
 * Checks the two selections that rest on distillation ledgers: which materials may be distilled,
 * and which runs are shown with what text. The fixtures carry only the fields these functions
 * read, and the casts make them pass for the full contract types.
 */
import type { CraftDistillLedger, CraftDistillProgressEvent, MaterialSummary } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { translate } from "../locales/translate";
import { distillationText, distillTargets, runningDistillations } from "./distillations";

const ledger = (materialId: string, status: string, phase: string | null = null) =>
  ({ materialId, status, phase }) as unknown as CraftDistillLedger;

it("distils what is readable and was never distilled, or in vain", () => {
  const statuses = ["ready", "low-confidence", "failed", "ready", "ready", "ready"];
  const pool = statuses.map((status, at) => ({ materialId: `m${at}`, status }) as MaterialSummary);
  // m0 has no ledger and m2 is not readable. The other four are readable and differ in their
  // ledger alone, so just m0 and the failed m1 remain.
  const ledgers = [
    ledger("m1", "failed"),
    ledger("m3", "done"),
    ledger("m4", "running"),
    ledger("m5", "material-deleted"),
  ];
  expect(distillTargets(pool, ledgers)).toEqual(["m0", "m1"]);
});

it("shows each distillation once, what is heard of it first", () => {
  const heard = (materialId: string, status: string) =>
    ({ materialId, status, phase: null, elapsedMs: 61_000 }) as CraftDistillProgressEvent;
  const progress = { a: heard("a", "running"), b: heard("b", "pending") };
  const ledgers = [ledger("c", "running", "dedup"), ledger("a", "running", "landing"), ledger("d", "done")];
  const texts = runningDistillations(progress, ledgers).map(
    (run) => run.materialId + distillationText(run, (key) => translate("zh-CN", key)),
  );
  // 61,000 ms reads as 1m01s. The stored run of a gives way to the heard one, so its phase
  // "landing" is not shown, and c has no known time and starts at 0s.
  expect(texts).toEqual(["a切条中·1m01s", "b蒸馏排队中", "c去重中·0s"]);
});
