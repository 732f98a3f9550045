/*
 * Runs each material through a gate, claims a slot for those that pass, and hands them as one
 * batch to a background run. The reply lists the queued and the skipped ones and goes out before
 * the batch begins; faults of the batch are logged, as no caller waits for them any more.
 */
import { type CraftDistillReply, errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { CraftDistillation } from "./distillation";
import type { CraftDistillLedgers } from "./ledger";

interface QueueNeeds {
  craftDistillation: CraftDistillation;
  distillLedgers: Pick<CraftDistillLedgers, "getCraftDistillLedger">;
  log: Logger;
}

/** Answers which materials will be distilled, and does not wait for it. */
export async function queueDistillations(
  materialIds: readonly string[],
  { craftDistillation, distillLedgers, log }: QueueNeeds,
): Promise<CraftDistillReply> {
  const { evaluateCraftDistillGateSync, evaluateCraftDistillGate, claimCraftDistillSlot, runCraftDistillBatch } =
    craftDistillation;
  // Declared outside the try, since the batch in finally needs the ids claimed before a fault: if
  // the third of five throws and the first two passed, those two still run.
  const queued: string[] = [];
  const skipped: Extract<CraftDistillReply, { ok: true }>["skipped"] = [];
  try {
    for (const materialId of materialIds) {
      const isDone = distillLedgers.getCraftDistillLedger(materialId)?.status === "done";
      // A material already done goes to the gate that has to be awaited; for the others the gate
      // answers at once, with no gap before the slot is claimed.
      const gate = isDone ? await evaluateCraftDistillGate(materialId) : evaluateCraftDistillGateSync(materialId);
      if (gate.ok) {
        claimCraftDistillSlot(materialId);
        queued.push(materialId);
      } else skipped.push({ materialId, reason: gate.reason });
    }
    return { ok: true, queued, skipped };
  } catch (error) {
    log.warn(
      { err: errorMessage(error), queued },
      "craft:distill-run gate loop interrupted - dispatching claimed items, returning operation-failed",
    );
    return { ok: false, error: "operation-failed", message: `蒸馏入队中断：${errorMessage(error)}` };
  } finally {
    // Also after a fault: only the batch lets go of what has been claimed. It begins once the answer is on its way.
    if (queued.length > 0) {
      setImmediate(() =>
        runCraftDistillBatch(queued).catch((error) =>
          log.warn(
            { err: errorMessage(error) },
            "craft:distill-run background batch threw (belt - per-item failures already landed in ledger)",
          ),
        ),
      );
    }
  }
}
