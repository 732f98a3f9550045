import { setTimeout as delay, setImmediate as nextTurn } from "node:timers/promises";
import { cooldownLeftOf } from "@tessary/model-protocols";
import {
  type CraftDistillLedger,
  type CraftDistillPhase,
  type CraftDistillProgressEvent,
  type CraftDistillStatus,
  errorMessage,
  type Material,
  type ResolvedModel,
  splitParagraphBlocks,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { categoriseClaims } from "./categorise";
import type { GenerateDistillText } from "./distill-model";
import { extractClaims } from "./extract-claims";
import {
  type DistillableMaterials,
  decideCraftDistillHashGate,
  derivedHashOf,
  HASH_UNCHANGED,
  loadDistillableMaterial,
  type Refusal,
  refuse,
  TEXT_CORRECTED,
  UNKNOWN_HASH,
} from "./gates";
import { type LandingNeeds, land } from "./land";
import { type CraftDistillLedgers, EMPTY_STATS } from "./ledger";
import { type EmbedClaim, planLanding } from "./plan-landing";
import { type AskModel, DistillFailure, MaterialDeleted } from "./run-end";

export type DistillOutcome =
  | Refusal
  | { ok: true; outcome: "done"; ledger: CraftDistillLedger }
  /** The author has corrected the text: its quotes were looked up again, and no model was asked. */
  | { ok: true; outcome: "derived-stale-marked" };

export interface DistillMaterialNeeds extends LandingNeeds {
  materials: DistillableMaterials;
  notify(event: CraftDistillProgressEvent): void;
  progressTickMs: number;
  generateText?: GenerateDistillText;
  resolveModel: () => ResolvedModel | undefined;
  embedClaim: EmbedClaim;
  log: Logger;
}

const MODEL_LEFT_ALONE = "模型连续出错，暂时停用，蒸馏先停在这里。后面的材料都没有开始，请过一会儿再蒸馏。";
const DELETED = refuse("not-found", "材料已删除，蒸馏已停止");

/** Turns one material into cards that wait for the author. What goes wrong stands in its ledger. */
export async function distillMaterial(materialId: string, needs: DistillMaterialNeeds): Promise<DistillOutcome> {
  const progress = followProgress(materialId, needs);
  try {
    return await runDistillMaterial(materialId, progress, needs);
  } catch (error) {
    const message = errorMessage(error);
    needs.log.warn({ err: message, materialId }, "craft distill: material threw - landing failed ledger");
    const interrupted = `蒸馏异常中断：${message}`;
    try {
      const contentHash = needs.materials.getMaterialRow(materialId)?.contentHash ?? UNKNOWN_HASH;
      const run = newRun({ materialId, contentHash }, UNKNOWN_HASH, needs.craft.distillLedgers);
      needs.craft.distillLedgers.upsertCraftDistillLedger({ ...run, status: "failed", error: interrupted });
    } catch (err) {
      needs.log.warn({ err: errorMessage(err), materialId }, "craft distill: failed ledger could not be written");
    }
    progress.end("failed", interrupted);
    return refuse("failed", message);
  } finally {
    progress.stop();
  }
}

type Progress = ReturnType<typeof followProgress>;

/** Tells the pages of each phase, and every second that it goes on. */
function followProgress(materialId: string, { notify, progressTickMs, log }: DistillMaterialNeeds) {
  const startedAt = Date.now();
  let current: CraftDistillPhase | null = null;
  const push = (status: CraftDistillStatus, error?: string) => {
    const elapsedMs = Date.now() - startedAt;
    const event = { materialId, status, phase: current, elapsedMs, ...(error !== undefined && { error }) };
    try {
      notify(event);
    } catch (err) {
      // Cards that have landed stay landed, whether or not a page hears of it.
      const warning = "craft:distill-progress broadcast failed - continuing (best-effort)";
      log.warn({ err: errorMessage(err), event }, warning);
    }
  };
  const ticker = setInterval(() => {
    if (current) push("running");
  }, progressTickMs);
  return {
    enter(phase: CraftDistillPhase): void {
      current = phase;
      push("running");
    },
    end(status: "done" | "failed", error?: string): void {
      current = null;
      push(status, error);
    },
    stop: () => clearInterval(ticker),
  };
}

async function runDistillMaterial(
  materialId: string,
  progress: Progress,
  needs: DistillMaterialNeeds,
): Promise<DistillOutcome> {
  const { craft, materials } = needs;
  const { distillLedgers } = craft;
  const eligible = loadDistillableMaterial(materials, materialId);
  if (!eligible.ok) {
    // Deleted while it waited, for example: pages show it as waiting until they hear of it.
    progress.end("failed", eligible.message);
    return eligible;
  }
  const { material } = eligible;
  const prior = distillLedgers.getCraftDistillLedger(materialId);
  const derivedText = await materials.readDerivedTextForMaterial(material);
  const verdict = decideCraftDistillHashGate(prior, material.contentHash, derivedText);
  if (verdict === "skip-unchanged") return HASH_UNCHANGED;
  const run = newRun(material, derivedHashOf(derivedText), distillLedgers);
  if (verdict === "derived-changed") {
    recheckQuotes(materialId, derivedText, needs);
    return { ok: true, outcome: "derived-stale-marked" };
  }

  try {
    const ledger = await passPhases(run, { material, derivedText }, progress, needs);
    progress.end("done");
    return { ok: true, outcome: "done", ledger };
  } catch (error) {
    // A call that was under way at the deletion may end in another way.
    if (error instanceof MaterialDeleted || !materials.isRegistered(materialId)) {
      // The deletion says the same of it, unless it fails half-way.
      const stored = distillLedgers.getCraftDistillLedger(materialId);
      if (stored) distillLedgers.upsertCraftDistillLedger({ ...stored, status: "material-deleted", phase: null });
      progress.end("failed", DELETED.message);
      return DELETED;
    }
    if (!(error instanceof DistillFailure)) throw error;
    distillLedgers.upsertCraftDistillLedger({ ...run, status: "failed", phase: null, error: error.message });
    progress.end("failed", error.message);
    return refuse(error.reason, error.message);
  }
}

interface DistilledText {
  material: Material;
  derivedText: string | undefined;
}

/** Counts in `run` how far it comes. */
async function passPhases(
  run: CraftDistillLedger,
  { material, derivedText }: DistilledText,
  progress: Progress,
  needs: DistillMaterialNeeds,
): Promise<CraftDistillLedger> {
  const { craft, materials, generateText, log } = needs;
  if (!generateText) {
    const message = "蒸馏 LLM 内核未装配（craftDistillLlmCore 未接线）——已挂起，装配后重试。";
    throw new DistillFailure(message, "llm-unavailable");
  }
  if (derivedText === undefined) {
    const message = "派生 .md 读取失败（缺失或车道不可解析）——请先重摄取材料。";
    throw new DistillFailure(message, "missing-derived");
  }
  // Each look at the whole of a long novel takes tens of milliseconds, so the window may answer in between.
  await nextTurn();
  const blocks = splitParagraphBlocks(derivedText);
  await nextTurn();
  if (blocks.length === 0) throw new DistillFailure("材料无有效段落（派生 .md 全空白）——不可蒸馏。");

  const stopIfDeleted = () => {
    if (!materials.isRegistered(material.materialId)) throw new MaterialDeleted();
  };
  /** Once for each time that the model has come back: what it has answered so far is paid for. */
  let isWorthWaiting = false;
  const ask: AskModel = async (request) => {
    stopIfDeleted();
    try {
      const reply = await generateText(request);
      isWorthWaiting = true;
      return reply;
    } catch (error) {
      const cooldownLeftMs = cooldownLeftOf(error);
      // Without its judge a run loses nothing: the author decides. Without the other answers it would drop all claims.
      if (cooldownLeftMs === undefined || request.slot !== "extraction") return { failure: errorMessage(error) };
      if (!isWorthWaiting) throw new DistillFailure(MODEL_LEFT_ALONE, "model-left-alone");
      isWorthWaiting = false;
      await delay(cooldownLeftMs, undefined, { ref: false });
      return ask(request);
    }
  };
  const enter = (phase: CraftDistillPhase) => {
    stopIfDeleted();
    run.phase = phase;
    craft.distillLedgers.upsertCraftDistillLedger(run);
    progress.enter(phase);
  };
  const step = { material, ask, stats: run.stats, log };

  enter("extracting");
  const { anchored, unread } = await extractClaims({ ...step, derivedText, blocks, rest: run.rest });
  enter("categorizing");
  const categorised = await categoriseClaims(anchored, { ...step, terms: craft.tessaryCraftTermRepository });
  enter("dedup");
  const { tessaryCraftCardRepository: cards, newClaims } = craft;
  const plan = await planLanding(categorised.claims, { ...step, ...needs, cards, newClaims, stopIfDeleted });
  enter("landing");
  return land({ ...plan, ...categorised, unread, run, derivedText }, needs);
}

/** Goes on from what an earlier run of the same source has landed. */
function newRun(
  { materialId, contentHash }: Pick<Material, "materialId" | "contentHash">,
  derivedHash: string,
  { getCraftDistillLedger }: Pick<CraftDistillLedgers, "getCraftDistillLedger">,
): CraftDistillLedger {
  const prior = getCraftDistillLedger(materialId);
  const rest = prior?.contentHash === contentHash ? prior.rest : undefined;
  return {
    materialId,
    contentHash,
    derivedHash,
    status: "running",
    stats: { ...(rest?.stats ?? EMPTY_STATS) },
    phase: null,
    error: null,
    distilledAt: null,
    rest,
  };
}

/** For a text that the author has corrected since its last run: what still stands in it still holds. */
export function recheckQuotes(
  materialId: string,
  derivedText: string | undefined,
  { craft, database }: LandingNeeds,
): void {
  const { distillLedgers, tessaryCraftCardRepository: cards } = craft;
  database.transaction(() => {
    cards.markCraftTeachingsStaleByMaterial(materialId, derivedText);
    const ledger = distillLedgers.getCraftDistillLedger(materialId);
    if (!ledger) return;
    const derivedHash = derivedHashOf(derivedText);
    distillLedgers.upsertCraftDistillLedger({ ...ledger, derivedHash, error: TEXT_CORRECTED.message });
  });
}
