import type { CraftDistillLedger, Material } from "@tessary/shared-contracts";
import { contentHashOf } from "../../../ground/content-hash";
import type { DistillRefusal } from "./run-end";

/** What a distillation reads of the library of materials. */
export interface DistillableMaterials {
  getMaterialRow(materialId: string): Material | undefined;
  /** No longer from the first moment of a deletion on. */
  isRegistered(materialId: string): boolean;
  /** With clean line ends. Nothing when the text cannot be read. */
  readDerivedTextForMaterial(material: Material): Promise<string | undefined>;
}

export interface Refusal<Reason extends DistillRefusal = DistillRefusal> {
  ok: false;
  reason: Reason;
  message: string;
}

export const refuse = <Reason extends DistillRefusal>(reason: Reason, message: string): Refusal<Reason> => ({
  ok: false,
  reason,
  message,
});

export const HASH_UNCHANGED = refuse("hash-unchanged", "已蒸馏且原件与派生均未变更");
export const TEXT_CORRECTED = refuse("text-corrected", "只作过校对：已复查引文，未重新蒸馏");
/** Stands for the hash of a text that cannot be read. */
export const UNKNOWN_HASH = `sha256:${"0".repeat(64)}`;

export const derivedHashOf = (derivedText: string | undefined): string =>
  derivedText === undefined ? UNKNOWN_HASH : contentHashOf(derivedText);

export function loadDistillableMaterial(
  { getMaterialRow }: Pick<DistillableMaterials, "getMaterialRow">,
  materialId: string,
): { ok: true; material: Material } | Refusal<"not-found" | "not-ready"> {
  const material = getMaterialRow(materialId);
  if (!material) return refuse("not-found", "登记行不存在（或坏行）");
  const { status } = material;
  return status === "ready" || status === "low-confidence"
    ? { ok: true, material }
    : refuse("not-ready", `材料未就绪（status=${status}——pending/failed 不可蒸馏）`);
}

/** What became of the texts since the last run, which may have left something to do. */
export function decideCraftDistillHashGate(
  prior: CraftDistillLedger | null,
  materialContentHash: string,
  derivedText: string | undefined,
): "proceed" | "skip-unchanged" | "derived-changed" {
  if (prior?.status !== "done" || prior.contentHash !== materialContentHash || derivedText === undefined)
    return "proceed";
  if (prior.rest) return "proceed";
  return derivedHashOf(derivedText) === prior.derivedHash ? "skip-unchanged" : "derived-changed";
}
