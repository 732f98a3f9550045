/*
 * Finds the materials to distil from the pool and the ledgers, and sends them all in one request,
 * with a question first when there are several. Callers get the targets, the busy mark, `run` and
 * the pool's `reload`.
 */
import { useMemo, useState } from "react";
import { translate } from "../locales/translate";
import { useMaterialPool } from "../material-library/use-material-pool";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import { useAppStore } from "../store/use-app-store";
import { distillTargets } from "./distillations";
import { requestDistillation } from "./request-distillation";

/** Distils at one press all materials that wait for it, of the library and of the open project. */
export function useBatchDistill() {
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  const { pool, reload } = useMaterialPool();
  const [isBusy, setIsBusy] = useState(false);
  const targets = useMemo(() => distillTargets(pool ?? [], ledgers), [pool, ledgers]);
  async function run() {
    // A second press during a request does nothing, nor does one without targets.
    if (isBusy || targets.length === 0) return;
    // One target goes at once; from two on, the author is asked and a no ends it here.
    if (targets.length > 1 && !(await isSure(targets.length))) return;
    setIsBusy(true);
    await requestDistillation(targets, "craft.distill.batchQueuedToast");
    setIsBusy(false);
  }
  return { targets, isBusy, run, reload };
}

function isSure(count: number): Promise<boolean> {
  // Read at the moment of asking, since hooks cannot be called outside rendering.
  const { resolvedLocale } = useAppStore.getState();
  return requestConfirm({
    title: translate(resolvedLocale, "craft.distill.batchHead"),
    message: translate(resolvedLocale, "craft.distill.batchQuestion", { count }),
    confirmLabel: translate(resolvedLocale, "craft.distill.run"),
  });
}
