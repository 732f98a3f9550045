import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import type { Embed, EmbeddingCalls } from "../../../story/story-index/embedding-calls";
import { createClaimEmbedding } from "../cards/claim-vectors";
import { type DistillMaterialNeeds, type DistillOutcome, distillMaterial } from "./distill-material";
import { decideCraftDistillHashGate, HASH_UNCHANGED, loadDistillableMaterial, type Refusal, refuse } from "./gates";

/** Lets a page show how long a run takes without asking. */
const CRAFT_DISTILL_PROGRESS_TICK_MS = 1000;

const DISTILL_EMBEDDING: EmbeddingCalls = { taskType: "distill-embed", timeoutMs: 30_000, textsPerCall: 1 };

export interface CraftDistillationNeeds
  extends Omit<DistillMaterialNeeds, "progressTickMs" | "resolveModel" | "embedClaim"> {
  progressTickMs?: number;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  embed: Embed;
}

export type CraftDistillation = ReturnType<typeof createCraftDistillation>;

/** Distils materials into craft cards, one run for each material at a time. */
export function createCraftDistillation(given: CraftDistillationNeeds) {
  const { materials, craft, database, resolveEmbeddingModel, embed, log } = given;
  const embedClaim = createClaimEmbedding(
    { database, embed, log },
    { calls: DISTILL_EMBEDDING, warnings: EMBEDDING_WARNINGS },
  );
  const needs: DistillMaterialNeeds = {
    progressTickMs: CRAFT_DISTILL_PROGRESS_TICK_MS,
    ...given,
    resolveModel: resolveEmbeddingModel,
    embedClaim: (condensed, model) => embedClaim(condensed, () => model),
  };
  /** Materials whose run is queued or under way. */
  const inflightDistills = new Set<string>();

  /** Without reading any text. */
  const evaluateCraftDistillGateSync = (materialId: string) =>
    inflightDistills.has(materialId)
      ? refuse("already-running", "该材料正在蒸馏中")
      : loadDistillableMaterial(materials, materialId);

  const evaluateCraftDistillGate = async (materialId: string): Promise<{ ok: true } | Refusal> => {
    const gate = evaluateCraftDistillGateSync(materialId);
    if (!gate.ok) return gate;
    const { material } = gate;
    const derivedText = await materials.readDerivedTextForMaterial(material);
    const prior = craft.distillLedgers.getCraftDistillLedger(materialId);
    const verdict = decideCraftDistillHashGate(prior, material.contentHash, derivedText);
    return verdict === "skip-unchanged" ? HASH_UNCHANGED : { ok: true };
  };

  return {
    evaluateCraftDistillGateSync,
    evaluateCraftDistillGate,

    /** Whoever claims a material hands it to `runCraftDistillBatch`, which lets go of it. */
    claimCraftDistillSlot(materialId: string): void {
      inflightDistills.add(materialId);
    },

    /** One after the other. Materials that nobody has claimed are passed over when there is nothing to do for them. */
    async runCraftDistillBatch(materialIds: readonly string[]): Promise<DistillOutcome[]> {
      const outcomes: DistillOutcome[] = [];
      for (const materialId of materialIds) {
        if (!inflightDistills.has(materialId)) {
          const gate = await evaluateCraftDistillGate(materialId);
          // Another caller may have taken the material while its text was read.
          if (!gate.ok || inflightDistills.has(materialId)) continue;
          inflightDistills.add(materialId);
        }
        try {
          outcomes.push(await distillMaterial(materialId, needs));
        } catch (error) {
          log.warn({ err: errorMessage(error), materialId }, "craft distill batch: item threw - continuing");
          outcomes.push(refuse("failed", errorMessage(error)));
        } finally {
          inflightDistills.delete(materialId);
        }
      }
      return outcomes;
    },
  };
}

const EMBEDDING_WARNINGS = {
  otherModel: "craft distill: vectors of another model moved in - vector pending",
  refusedVector: () => "craft distill: claim embedding dim mismatch - vector pending",
  failedCall: "craft distill: claim embed failed - vector pending",
};
