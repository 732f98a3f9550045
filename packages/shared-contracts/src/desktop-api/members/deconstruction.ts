/*
 * Ties the calls by which a page creates, steers and reads deconstruction jobs to their request
 * channels, and adds one pushed progress event. The channel name is a runtime value, while the
 * signature is only a type argument, so the compiler checks callers but nothing here checks what
 * crosses the channel. Calls that act on one existing job as a whole take its id alone, and a
 * lookup by id can answer null.
 */
import type {
  DeconCreateInput,
  DeconCreateReply,
  DeconDeletionReply,
  DeconJobDetail,
  DeconJobReply,
  DeconListedJob,
  DeconProductsInput,
  DeconProductsReply,
  DeconProgressEvent,
  DeconReportsInput,
  DeconReportsReply,
  DeconReviewInput,
  DeconReviewReply,
  DeconStartInput,
  DeconStartReply,
  DeconStyleExportInput,
  DeconStyleExportReply,
} from "../../knowledge/deconstruction/deconstruction-requests";
import { push, request } from "../member-kinds";
import { DECON_PROGRESS_CHANNEL } from "../push-channels";

/**
 * Input of pause, cancel, delete, get and confirm-rerun. The id is a plain string, so the compiler
 * would also accept a material's id.
 */
type JobId = { jobId: string };

/** Deconstruction of books. */
export const deconstructionMembers = {
  deconCreate: request("decon:create").as<(input: DeconCreateInput) => DeconCreateReply>(),
  deconStart: request("decon:start").as<(input: DeconStartInput) => DeconStartReply>(),
  deconPause: request("decon:pause").as<(input: JobId) => DeconJobReply>(),
  deconCancel: request("decon:cancel").as<(input: JobId) => DeconJobReply>(),
  deconDelete: request("decon:delete").as<(input: JobId) => DeconDeletionReply>(),
  deconGet: request("decon:get").as<(input: JobId) => DeconJobDetail | null>(),
  deconList: request("decon:list").as<(input: { materialId?: string }) => DeconListedJob[]>(),
  deconApproveReview: request("decon:approve-review").as<(input: DeconReviewInput) => DeconReviewReply>(),
  deconProducts: request("decon:products").as<(input: DeconProductsInput) => DeconProductsReply>(),
  deconReports: request("decon:reports").as<(input: DeconReportsInput) => DeconReportsReply>(),
  deconExportStyle: request("decon:export-style").as<(input: DeconStyleExportInput) => DeconStyleExportReply>(),
  deconConfirmRerun: request("decon:confirm-rerun").as<(input: JobId) => DeconJobReply>(),
  onDeconProgress: push(DECON_PROGRESS_CHANNEL).as<DeconProgressEvent>(),
};
