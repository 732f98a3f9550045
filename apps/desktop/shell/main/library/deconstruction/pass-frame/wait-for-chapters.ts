/*
 * Polls the store for a material until it has chapters, and gives up early where more waiting
 * cannot help. The outcome is either the material or a message; a missing material is a message
 * too, not an exception.
 */
import type { MaterialStore, RegisteredSource } from "../../materials/material-store";

/**
 * With both defaults there are nine pauses, so a caller waits about nine seconds at most, plus the
 * time of the probes.
 */
export const DECON_MATERIAL_LOAD_RETRY_INTERVAL_MS = 1000;
export const DECON_MATERIAL_LOAD_RETRY_ATTEMPTS = 10;
/** So many failed probes without a change: nobody works on the material. */
export const DECON_MATERIAL_FAILED_STREAK = 3;
/**
 * With any other status, an empty chapter list is final and is answered without a wait.
 */
const DECON_MATERIAL_TRANSIENT_STATUSES: readonly string[] = ["pending", "failed"];

type Loaded = { ok: true; material: RegisteredSource } | { ok: false; message: string };

export interface ChapterWait {
  getRegisteredSource: MaterialStore["getRegisteredSource"];
  waitMs(ms: number): Promise<unknown>;
  intervalMs?: number;
  attempts?: number;
}

/** A material that is still being taken in gets its chapters in a few seconds. */
export async function loadExtractableMaterial(
  materialId: string,
  {
    getRegisteredSource,
    waitMs,
    intervalMs = DECON_MATERIAL_LOAD_RETRY_INTERVAL_MS,
    attempts = DECON_MATERIAL_LOAD_RETRY_ATTEMPTS,
  }: ChapterWait,
): Promise<Loaded> {
  let lastFailure = "";
  let streak = 0;
  for (let attempt = 1; attempt <= attempts; attempt++) {
    const material = getRegisteredSource(materialId);
    if (material && material.chapters.length > 0) return { ok: true, material };
    if (material && !DECON_MATERIAL_TRANSIENT_STATUSES.includes(material.status)) {
      const state = `状态 ${material.status} 且零章——无可提取章，请先重摄取或人工校对章界`;
      return { ok: false, message: `${nameOf(material)}${state}` };
    }
    if (material?.status === "failed") {
      // Chapter count and status are the same for every failure that gets here, so a changed
      // content hash is what starts the streak again: hashes a, a, b give 1, 2, 1.
      const failure = `${material.contentHash}|${material.chapters.length}|${material.status}`;
      streak = failure === lastFailure ? streak + 1 : 1;
      lastFailure = failure;
      if (streak >= DECON_MATERIAL_FAILED_STREAK) {
        const state = `摄取已失败且无变化（连续 ${streak} 次探针快照一致）——请先重摄取或人工校对章界后再拆解`;
        return { ok: false, message: `${nameOf(material)}${state}` };
      }
    }
    // No pause follows the last attempt; the probe after the loop comes straight after it and
    // words the message from what is stored then.
    if (attempt < attempts) await waitMs(intervalMs);
  }
  const material = getRegisteredSource(materialId);
  if (!material) return { ok: false, message: `材料 ${materialId} 不存在（或已删除）——无可提取基面` };
  if (material.chapters.length > 0) return { ok: true, material };
  const state = `重试 ${attempts} 次后章列表仍为空（摄取/重索引未收敛）——请稍后重试或人工校对章界`;
  return { ok: false, message: `${nameOf(material)}${state}` };
}

const nameOf = ({ name, materialId }: RegisteredSource): string => `材料 ${name}（${materialId}）`;
