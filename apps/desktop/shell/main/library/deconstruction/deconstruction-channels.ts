/*
 * Answers the requests about deconstruction jobs: it checks the raw input, has the job records
 * changed or read, and turns failures into refusals. Starting, approving a gate and confirming a
 * rerun each make the job runnable first and launch its pipeline in the background only if the
 * start was no noop. What happens afterwards reaches the caller through progress events, not
 * through the reply. Reading requests give what is stored even if the text has changed, along with
 * a remark on whether it is still fresh.
 */
import {
  type DeconCreateReply,
  type DeconDeletionReply,
  type DeconJobReply,
  type DeconListedJob,
  type DeconProductRow,
  type DeconProductsReply,
  type DeconReportsReply,
  type DeconReviewReply,
  type DeconStartReply,
  deconReportKindSchema,
  errorMessage,
  isRecord,
  refuse,
  textUnlessEmpty,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { replyInPieces } from "../../ground/channels/reply-in-pieces";
import { BAD_BUDGET, coerceBudget, coerceCreateInput, coerceJobId, coerceReviewInput } from "./channel-inputs";
import type { Deconstruction } from "./deconstruction";
import { readJobDetail } from "./job-detail";
import { estimateDeconCost } from "./jobs/cost-estimate";
import { exportStyleDecon } from "./style/card-export";
import { resolveDeconThinkingFactors } from "./thinking-factors";
import { withWaitingReview } from "./waiting-review";

/**
 * Completes the label given to `launchPipeline`, after the name of the channel that launched it.
 */
const PIPELINE_THREW = "background pipeline threw (belt - per-pass failures already landed in pass_state/job rows)";
const UNKNOWN_KIND = "须为 book_reading|chapter_review|scene_annotation|style_report 之一";

export interface DeconChannelsNeeds {
  deconstruction: Deconstruction;
}

/** Taking reference novels apart. */
export function registerDeconIpc(channels: DesktopChannels, { deconstruction }: DeconChannelsNeeds): void {
  const decon = createDeconIpcHandlers(deconstruction);
  channels.answer("decon:create", decon.createDecon);
  channels.answer("decon:start", decon.startDecon);
  channels.answer("decon:pause", decon.pauseDecon);
  channels.answer("decon:cancel", decon.cancelDecon);
  channels.answer("decon:delete", decon.deleteDecon);
  channels.answer("decon:get", async (input) => {
    const detail = await decon.getDecon(input);
    // An unknown job has no detail, and that empty answer is passed on as it is instead of being
    // split.
    return detail && replyInPieces(detail, ["passStates", "entities", "canon"]);
  });
  channels.answer("decon:list", decon.listDecon);
  channels.answer("decon:approve-review", decon.approveDeconReview);
  channels.answer("decon:confirm-rerun", decon.confirmRerunDecon);
  channels.answer("decon:products", decon.productsDecon);
  channels.answer("decon:reports", decon.reportsDecon);
  channels.answer("decon:export-style", decon.exportStyleDecon);
}

/** Each answers at once. What a started job does is told by its progress. */
export function createDeconIpcHandlers(deconstruction: Deconstruction) {
  const { records, jobs, pipelines, materials, keptReplies, launchPipeline, notify, modelSettings, log } =
    deconstruction;
  const now = () => new Date().toISOString();

  // Pausing and cancelling share their checks and differ in two points: only cancelling drops the
  // kept replies, and the event names a different status.
  const changeStatus = (input: unknown, action: "pause" | "cancel"): DeconJobReply => {
    const jobId = coerceJobId(input);
    if (!jobId) return refuse("invalid-input", `decon:${action} 需要 jobId`);
    const changed = jobs.transitionDeconJob(jobId, action);
    // Only "not-found" keeps its name. Other reasons for a refused transition reach the caller as
    // "invalid-state", with the message saying more.
    if (!changed.ok) return refuse(changed.error === "not-found" ? "not-found" : "invalid-state", changed.message);
    if (action === "cancel") keptReplies.forget(jobId);
    // Sent only after the transition has succeeded, so a refused request causes no event.
    notify({ jobId, status: action === "pause" ? "paused" : "cancelled", pass: null });
    return { ok: true, job: changed.job };
  };

  return {
    async createDecon(input: unknown): Promise<DeconCreateReply> {
      const coerced = coerceCreateInput(input);
      if ("fault" in coerced) return refuse("invalid-input", coerced.fault);
      const created = await jobs.createDeconJob(coerced.job);
      if (!created.ok) return created;
      const { job, inheritedP1 } = created;
      // If the material cannot be found, the counts below fall back to 0 and the reply still
      // carries an estimate.
      const material = materials.getRegisteredSource(coerced.job.materialId);
      const { tier, dimensions } = job;
      const estimate = estimateDeconCost({
        tier,
        dimensions,
        stats: { chapterCount: material?.chapters.length ?? 0, charCount: material?.quality.charCount ?? 0 },
        p1Reusable: inheritedP1,
        thinkingBySlot: resolveDeconThinkingFactors(modelSettings, log),
      });
      return { ok: true, job, inheritedP1, estimate };
    },

    async startDecon(input: unknown): Promise<DeconStartReply> {
      const jobId = coerceJobId(input);
      if (!jobId) return refuse("invalid-input", "decon:start 需要 jobId");
      // A budget of `null` counts as none given, the same as a missing field.
      const given = isRecord(input) ? (input.budget ?? undefined) : undefined;
      const budget = coerceBudget(given);
      // `coerceBudget` yields nothing both for a missing and for a malformed budget, so `given` is
      // needed to refuse only the malformed one.
      if (given !== undefined && !budget) return refuse("invalid-input", `decon:start ${BAD_BUDGET}`);
      const started = await jobs.startDeconJob(jobId, budget);
      // Not awaited, so the reply does not wait for the passes. A noop must not launch, because
      // there is no new run to carry.
      if (started.ok && !started.noop) void launchPipeline(jobId, `decon:start ${PIPELINE_THREW}`);
      return started;
    },

    pauseDecon: (input: unknown) => changeStatus(input, "pause"),
    cancelDecon: (input: unknown) => changeStatus(input, "cancel"),

    async deleteDecon(input: unknown): Promise<DeconDeletionReply> {
      const jobId = coerceJobId(input);
      if (!jobId) return refuse("invalid-input", "decon:delete 需要 jobId");
      if (!records.getDeconJob(jobId)) return refuse("not-found", `拆解会话 ${jobId} 不存在`);
      // Comes before the rows are removed, so that a running pipeline is told to stop before its
      // job disappears. It stays cancelled even if the removal fails.
      pipelines.cancelInflightDeconPipeline(jobId);
      try {
        // Awaited first; the job's own row and what hangs on it go in the next step. If either
        // throws, the caller gets "operation-failed" and the kept replies are not dropped.
        await records.emptyDeconJob(jobId);
        records.deleteDeconJobCascade(jobId);
      } catch (error) {
        log.warn({ err: errorMessage(error), jobId }, "decon:delete cascade failed");
        return refuse("operation-failed", errorMessage(error));
      }
      keptReplies.forget(jobId);
      return { ok: true };
    },

    async getDecon(input: unknown) {
      // Unusable input is looked up under an empty id and not refused, unlike in the handlers that
      // change a job.
      const job = records.getDeconJob(coerceJobId(input) ?? "");
      return job && readJobDetail(job, deconstruction);
    },

    listDecon(input: unknown): DeconListedJob[] {
      const materialId = isRecord(input) ? input.materialId : undefined;
      // Only a missing or non-text `materialId` lists all jobs. An empty text is taken as an id.
      const found =
        typeof materialId === "string" ? records.listDeconJobsByMaterial(materialId) : records.listDeconJobs();
      return found.map((job) => withWaitingReview(job, records));
    },

    /** The job goes on by itself. */
    async approveDeconReview(input: unknown): Promise<DeconReviewReply> {
      const review = coerceReviewInput(input);
      if (!review) {
        const needed = "decon:approve-review 需要 {jobId, checkpoint（dictionary|canon|craft）}";
        return refuse("invalid-input", needed);
      }
      const { jobId, checkpoint } = review;
      if (!records.getDeconJob(jobId)) return refuse("not-found", `拆解会话 ${jobId} 不存在`);
      const gate = records.getDeconReview(jobId, checkpoint);
      if (!gate) {
        const reason = `闸门行 ${checkpoint} 不存在（会话创建早于闸门机制——本会话不设闸）`;
        return refuse("invalid-state", reason);
      }
      // Keeps an approval from being repeated, which would otherwise start the job a second time.
      if (gate.status !== "pending") {
        return refuse("invalid-state", `闸门 ${checkpoint} 状态为 ${gate.status}（仅 pending 可确认）`);
      }
      const approved = { ...gate, status: "approved" as const, updatedAt: now() };
      // Stored before the start, so that the pipeline finds the gate approved when it gets there.
      // If the start is then refused, the approval stays, and the message says so.
      records.upsertDeconReview(approved);
      const started = await jobs.startDeconJob(jobId);
      if (!started.ok) return refuse("invalid-state", `闸门已确认但续跑被拒：${started.message}`);
      // A job that is already running, for example when a later gate is approved in advance, goes
      // on in its own pipeline.
      if (!started.noop) void launchPipeline(jobId, `decon:approve-review ${PIPELINE_THREW}`);
      return { ok: true, review: approved };
    },

    async confirmRerunDecon(input: unknown): Promise<DeconJobReply> {
      const jobId = coerceJobId(input);
      if (!jobId) return refuse("invalid-input", "decon:confirm-rerun 需要 jobId");
      const confirmed = await jobs.confirmDeconRerun(jobId);
      if (!confirmed.ok) return confirmed;
      // Between confirming and starting, so that the rerun does not meet replies kept from the run
      // it replaces. A refused confirmation leaves them alone.
      keptReplies.forget(jobId);
      const started = await jobs.startDeconJob(jobId);
      if (!started.ok) {
        const refusal = refuse("invalid-state", `已确认重跑但续跑被拒：${started.message}`);
        // Adds the job only if the refused start came with one, so the caller can show its present
        // state.
        return { ...refusal, ...(started.job && { job: started.job }) };
      }
      if (!started.noop) void launchPipeline(jobId, `decon:confirm-rerun ${PIPELINE_THREW}`);
      return { ok: true, job: started.job };
    },

    async productsDecon(input: unknown): Promise<DeconProductsReply> {
      const { pass, passStem = "", unit } = textFieldsOf(input);
      const job = records.getDeconJob(coerceJobId(input) ?? "");
      if (!job) return { fresh: true, products: [] };
      // Without a `pass`, all passes that have stored products are asked.
      const passes = pass ? [pass] : records.listDeconProductPasses(job.jobId);
      const products: DeconProductRow[] = [];
      // The stem is tested even when a `pass` is given. "p4" lets `p4:huoke` through, and the
      // default "" lets all through.
      for (const asked of passes.filter((id) => id.startsWith(passStem))) {
        const ofPass = unit
          ? records.listDeconProducts(job.jobId, { pass: asked, unit })
          : await records.readDeconProducts(job.jobId, asked);
        products.push(...ofPass);
      }
      // Stale products are returned too. The freshness tells the caller how to take them.
      return { ...(await jobs.checkDeconJobFreshness(job)), products };
    },

    async reportsDecon(input: unknown): Promise<DeconReportsReply> {
      const nothing = { list: [], report: null };
      // A `kind` that is not text is treated as missing, whereas a text that is no known kind is
      // refused below.
      const givenKind = isRecord(input) && typeof input.kind === "string" ? input.kind : undefined;
      const kind = deconReportKindSchema.safeParse(givenKind).data;
      if (givenKind !== undefined && !kind) {
        const message = `decon:reports kind 串坏（${givenKind}）——${UNKNOWN_KIND}`;
        // Has the shape of a normal reply with empty results, so a caller that reads `list` or
        // `report` finds them even here.
        return { fresh: true, error: "invalid-input", message, ...nothing };
      }
      const job = records.getDeconJob(coerceJobId(input) ?? "");
      if (!job) return { fresh: true, ...nothing };
      const freshness = await jobs.checkDeconJobFreshness(job);
      const { unit } = textFieldsOf(input);
      // One full report needs both kind and unit. With only a unit the list below is not narrowed
      // by it.
      if (kind && unit) return { ...freshness, list: [], report: records.getDeconReport(job.jobId, kind, unit) };
      return { ...freshness, list: records.listDeconReportMetas(job.jobId, kind), report: null };
    },

    exportStyleDecon: (input: unknown) => exportStyleDecon(input, deconstruction),
  };
}

function textFieldsOf(input: unknown): { pass?: string; passStem?: string; unit?: string } {
  // Input that is no record gives no fields, so the callers fall back to their unfiltered reading.
  if (!isRecord(input)) return {};
  return {
    pass: textUnlessEmpty(input.pass),
    passStem: textUnlessEmpty(input.passStem),
    unit: textUnlessEmpty(input.unit),
  };
}
