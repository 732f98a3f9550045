import { useMemo, useState } from "react";
import { saveDerivedTexts } from "../materials/save-derived-texts";
import { useMaterialPool } from "../store/materials/use-material-pool";
import { sendAndTell } from "../store/send-and-tell";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import { distillTargets } from "./distillations";

/** Distils at one press all materials that wait for it, of the library and of the open project. */
export function useBatchDistill() {
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  const { pool, reload } = useMaterialPool();
  const [isBusy, setIsBusy] = useState(false);
  const targets = useMemo(() => distillTargets(pool ?? [], ledgers), [pool, ledgers]);
  async function run() {
    if (isBusy || targets.length === 0) return;
    setIsBusy(true);
    await distil(targets);
    setIsBusy(false);
  }
  return { targets, isBusy, run, reload };
}

async function distil(materialIds: string[]) {
  const reply = await sendAndTell(async () => {
    await saveDerivedTexts();
    return useAppStore.getState().runCraftDistill(materialIds);
  }, "craft.distill.failedToast");
  if (!reply) return;
  const { queued, skipped } = reply;
  if (queued.length > 0) tellAuthor(useAppStore, "success", "craft.distill.batchQueuedToast", { count: queued.length });
  for (const { reason } of skipped) tellAuthor(useAppStore, "warning", `craft.distill.skip.${reason}`);
}
