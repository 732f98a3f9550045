/*
 * Turns a request into a stored job, or into a refusal that says what is in the way. The
 * dimensions and the material are checked first, then the text is read and earlier results are
 * looked up, and the material is checked once more before anything of the job is written. The job,
 * the pass states it inherits and its review gates go into one transaction, so they exist together
 * or not at all.
 */
import { randomBytes } from "node:crypto";
import {
  DECON_REVIEW_CHECKPOINTS,
  type DeconBudget,
  type DeconJob,
  type DeconTier,
  deconMaterialRef,
  errorMessage,
  type Refused,
} from "@tessary/shared-contracts";
import { emptyCost } from "./budget";
import { validateDeconDimensions } from "./dimension-choice";
import type { JobServices } from "./job-services";
import { findFirstPassResults } from "./results-of-earlier-jobs";

export interface DeconJobInput {
  materialId: string;
  tier: DeconTier;
  dimensions?: readonly string[];
  budget?: DeconBudget;
  /** Whether the job waits for the author at its checkpoints; it does when this is missing. */
  reviewCheckpoints?: boolean;
}

/** Which first passes the job has nothing to do for. */
export interface InheritedP1 {
  p1a: boolean;
  /**
   * True only if the results cover all chapters. With fewer it is false, though the chapters that
   * were found are still stored as pass states.
   */
  p1b: boolean;
  p1c: boolean;
}

/**
 * The id of the other job is given only with "inflight-exists".
 */
type CreationRefused = Refused<
  | "invalid-dimensions"
  | "material-not-found"
  | "material-not-ready"
  | "inflight-exists"
  | "derived-unreadable"
  | "operation-failed"
> & { message: string; inflightJobId?: string };

export type DeconJobCreation = { ok: true; job: DeconJob; inheritedP1: InheritedP1 } | CreationRefused;

const refuse = (error: CreationRefused["error"], message: string): CreationRefused => ({ ok: false, error, message });

export const inflightMessage = ({ jobId, status }: DeconJob): string =>
  `同材料已有在途拆解会话 ${jobId}（状态 ${status}）`;

const newJobId = (): string => `decon-${randomBytes(6).toString("hex")}`;

/** A job without its gates would run past every review that the author asked for. */
class GatesNotStored extends Error {
  override readonly name = "GatesNotStored";
}

export function createJobCreation({ records, materials, readFingerprints, now, log }: JobServices) {
  // Runs without awaiting, so its second call and the transaction after it follow each other with
  // no other request in between.
  const materialFor = (materialId: string) => {
    const material = materials.getRegisteredSource(materialId);
    if (!material) return refuse("material-not-found", `材料 ${materialId} 不存在（或已删除）`);
    const { name, status, chapters } = material;
    if (status !== "ready" || chapters.length === 0) {
      const reason = "low-confidence/零章材料不可拆解，请先重摄取或人工校对章界";
      return refuse("material-not-ready", `材料 ${name} 状态 ${status}、章数 ${chapters.length}——${reason}`);
    }
    const inflight = records.findInflightDeconJobByMaterial(materialId);
    if (!inflight) return { ok: true, material } as const;
    return { ...refuse("inflight-exists", inflightMessage(inflight)), inflightJobId: inflight.jobId };
  };

  const storeGates = (jobId: string, waits: boolean, updatedAt: string): void => {
    // A job that does not wait gets its rows as well, marked "off".
    const status = waits ? "pending" : "off";
    try {
      for (const checkpoint of DECON_REVIEW_CHECKPOINTS)
        records.upsertDeconReview({ jobId, checkpoint, status, note: null, updatedAt });
    } catch (error) {
      // Wrapped in a class of its own, so that the caller can tell a failed gate from other errors
      // of the transaction.
      throw new GatesNotStored(`闸门行初始化失败：${errorMessage(error)}`, { cause: error });
    }
  };

  return async function createDeconJob(input: DeconJobInput): Promise<DeconJobCreation> {
    const { materialId, tier, dimensions = [], reviewCheckpoints = true } = input;
    // Taken once, so the job, its gates and the search for earlier results share one time.
    const createdAt = now();
    const wrongDimensions = validateDeconDimensions(tier, dimensions);
    if (wrongDimensions) return refuse("invalid-dimensions", wrongDimensions);
    const before = materialFor(materialId);
    if (!before.ok) return before;
    const fingerprints = await readFingerprints(materialId);
    if (!fingerprints) {
      return refuse("derived-unreadable", "材料派生 .md 不可读（或登记行损坏）——无法锚定拆解基面");
    }
    // Without a budget there is no cap: the total is null and no pass is listed. The fingerprints
    // tie the job to the text as it was just read.
    const job: DeconJob = {
      jobId: newJobId(),
      materialRef: deconMaterialRef(before.material),
      tier,
      dimensions: [...dimensions],
      status: "pending",
      budget: input.budget ?? { totalTokens: null, perPass: {} },
      cost: emptyCost(),
      ...fingerprints,
      error: null,
      createdAt,
      updatedAt: createdAt,
    };
    const inherited = await findFirstPassResults(records, job, createdAt);
    // The text of a long novel takes its time, and the material may have been deleted meanwhile.
    const after = materialFor(materialId);
    if (!after.ok) return after;
    try {
      records.transaction(() => {
        // The gates come last, and their error has to leave this callback, since that is what
        // undoes the job row and the pass states.
        records.upsertDeconJob(job);
        records.upsertDeconPassStates(inherited);
        storeGates(job.jobId, reviewCheckpoints, createdAt);
      });
    } catch (error) {
      // Only a gate failure becomes an answer; other errors go on to the caller.
      if (!(error instanceof GatesNotStored)) throw error;
      log.warn({ err: error.message, materialId }, "decon:create review init failed (rolling back job)");
      return refuse("operation-failed", error.message);
    }
    const countOf = (pass: string) => inherited.filter((state) => state.pass === pass).length;
    const inheritedP1 = {
      p1a: countOf("p1a") > 0,
      p1b: countOf("p1b") >= after.material.chapters.length,
      p1c: countOf("p1c") > 0,
    };
    return { ok: true, job, inheritedP1 };
  };
}
