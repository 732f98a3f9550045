import { useMemo, useState } from "react";
import { useMaterialPool } from "../material-library/use-material-pool";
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
    if (isBusy || targets.length === 0) return;
    setIsBusy(true);
    await requestDistillation(targets, "craft.distill.batchQueuedToast");
    setIsBusy(false);
  }
  return { targets, isBusy, run, reload };
}
