import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { translate } from "../locales/translate";
import { isDerivedText } from "../materials/open-derived-text";
import { saveOpenTexts } from "../store/file-tabs/save-open-texts";
import { loadMaterialPool } from "../store/materials/material-pool";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import { distillTargets, type PoolMaterial } from "./distillations";
import { sendAndTell } from "./send-and-tell";

/** Distils at one press all materials that wait for it, of the library and of the open project. */
export function useBatchDistill() {
  const projectId = useAppStore((state) => state.currentProject?.projectId);
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  const [pool, setPool] = useState<readonly PoolMaterial[]>([]);
  const [isBusy, setIsBusy] = useState(false);
  const lastLoad = useRef<Promise<unknown>>(undefined);

  const reload = useCallback(async () => {
    const load = loadMaterialPool(useAppStore.desktop, projectId).catch(() => []);
    lastLoad.current = load;
    const materials = await load;
    if (lastLoad.current === load) setPool(materials);
  }, [projectId]);
  useEffect(() => void reload(), [reload]);

  const targets = useMemo(() => distillTargets(pool, ledgers), [pool, ledgers]);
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
    // The texts are read from the disk.
    const unsaved = await saveOpenTexts(useAppStore.getState, isDerivedText);
    if (unsaved !== undefined) {
      const { resolvedLocale } = useAppStore.getState();
      throw new Error(translate(resolvedLocale, "fileEditor.saveFailedToast", { names: unsaved }));
    }
    return useAppStore.getState().runCraftDistill(materialIds);
  }, "craft.distill.failedToast");
  if (!reply) return;
  const { queued, skipped } = reply;
  if (queued.length > 0) tellAuthor(useAppStore, "success", "craft.distill.batchQueuedToast", { count: queued.length });
  for (const { reason } of skipped) tellAuthor(useAppStore, "warning", `craft.distill.skip.${reason}`);
}
