import {
  type CraftDistillLedger,
  type DistillSkipReason,
  errorMessage,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import type { Embed, EmbeddingCalls } from "../../../story/story-index/embedding-calls";
import { createClaimEmbedding } from "../cards/claim-vectors";
import { type DistillMaterialNeeds, type DistillOutcome, distillMaterial, recheckQuotes } from "./distill-material";
import {
  decideCraftDistillHashGate,
  HASH_UNCHANGED,
  loadDistillableMaterial,
  type Refusal,
  refuse,
  TEXT_CORRECTED,
  UNKNOWN_HASH,
} from "./gates";
import { EMPTY_STATS } from "./ledger";

/** Lets a page show how long a run takes without asking. */
const CRAFT_DISTILL_PROGRESS_TICK_MS = 1000;

const ALREADY_RUNNING = refuse("already-running", "该材料正在蒸馏中");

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
    inflightDistills.has(materialId) ? ALREADY_RUNNING : loadDistillableMaterial(materials, materialId);

  /** Also reads the text. Where the author has only corrected it, its quotes are looked up again at once. */
  const evaluateCraftDistillGate = async (materialId: string): Promise<{ ok: true } | Refusal<DistillSkipReason>> => {
    const gate = evaluateCraftDistillGateSync(materialId);
    if (!gate.ok) return gate;
    const { material } = gate;
    const derivedText = await materials.readDerivedTextForMaterial(material);
    const prior = craft.distillLedgers.getCraftDistillLedger(materialId);
    const verdict = decideCraftDistillHashGate(prior, material.contentHash, derivedText);
    // Another caller may have taken the material meanwhile.
    if (inflightDistills.has(materialId)) return ALREADY_RUNNING;
    if (verdict === "skip-unchanged") return HASH_UNCHANGED;
    if (verdict === "proceed") return { ok: true };
    recheckQuotes(materialId, derivedText, given);
    return TEXT_CORRECTED;
  };

  return {
    evaluateCraftDistillGateSync,
    evaluateCraftDistillGate,

    /** The ledgers of the materials, or of all. One whose turn is still to come waits, whatever became of it before. */
    listDistillations(materialIds: readonly string[] = []): CraftDistillLedger[] {
      const ledgers = new Map(
        craft.distillLedgers.listCraftDistillLedgers(materialIds).map((ledger) => [ledger.materialId, ledger]),
      );
      for (const materialId of inflightDistills) {
        const ledger = ledgers.get(materialId) ?? neverDistilled(materialId);
        const isMeant = materialIds.length === 0 || materialIds.includes(materialId);
        if (isMeant && ledger.status !== "running") {
          ledgers.set(materialId, { ...ledger, status: "pending", phase: null, error: null });
        }
      }
      return [...ledgers.values()];
    },

    /** Whoever claims a material hands it to `runCraftDistillBatch`, which lets go of it. */
    claimCraftDistillSlot(materialId: string): void {
      inflightDistills.add(materialId);
    },

    /**
     * One after the other. Materials that nobody has claimed are passed over when there is nothing to do for them. Where
     * the model is left alone, the rest stays as it is until the author asks again.
     */
    async runCraftDistillBatch(materialIds: readonly string[]): Promise<DistillOutcome[]> {
      const outcomes: DistillOutcome[] = [];
      for (const [at, materialId] of materialIds.entries()) {
        if (!inflightDistills.has(materialId)) {
          const gate = await evaluateCraftDistillGate(materialId);
          if (!gate.ok) continue;
          inflightDistills.add(materialId);
        }
        try {
          const outcome = await distillMaterial(materialId, needs);
          outcomes.push(outcome);
          if (!outcome.ok && outcome.reason === "model-left-alone") {
            for (const left of materialIds.slice(at)) inflightDistills.delete(left);
            break;
          }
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

const neverDistilled = (materialId: string): CraftDistillLedger => ({
  materialId,
  contentHash: UNKNOWN_HASH,
  derivedHash: UNKNOWN_HASH,
  status: "pending",
  stats: EMPTY_STATS,
  phase: null,
  error: null,
  distilledAt: null,
});

const EMBEDDING_WARNINGS = {
  otherModel: "craft distill: vectors of another model moved in - vector pending",
  refusedVector: () => "craft distill: claim embedding dim mismatch - vector pending",
  failedCall: "craft distill: claim embed failed - vector pending",
};
