import { saveDerivedTexts } from "../material-library/save-derived-texts";
import { sendAndTell } from "../shell/send-and-tell";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";

/** Has cards made of materials, and tells the author which of them wait for their turn now, under `queuedKey`, or why not. */
export async function requestDistillation(materialIds: string[], queuedKey: string): Promise<void> {
  const reply = await sendAndTell(async () => {
    await saveDerivedTexts();
    return useAppStore.getState().runCraftDistill(materialIds);
  }, "craft.distill.failedToast");
  if (!reply) return;
  const { queued, skipped } = reply;
  if (queued.length > 0) tellAuthor(useAppStore, "success", queuedKey, { count: queued.length });
  for (const reason of new Set(skipped.map((material) => material.reason)))
    tellAuthor(useAppStore, "warning", `craft.distill.skip.${reason}`);
}
