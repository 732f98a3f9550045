import { push, request } from "../member-kinds";
import { DECON_PROGRESS_CHANNEL } from "../push-channels";

/** Deconstruction of books. */
export const deconstructionMembers = {
  deconCreate: request("decon:create").as<(input: unknown) => unknown>(),
  deconStart: request("decon:start").as<(input: unknown) => unknown>(),
  deconPause: request("decon:pause").as<(input: unknown) => unknown>(),
  deconCancel: request("decon:cancel").as<(input: unknown) => unknown>(),
  deconDelete: request("decon:delete").as<(input: unknown) => unknown>(),
  deconGet: request("decon:get").as<(input: unknown) => unknown>(),
  deconList: request("decon:list").as<(input: unknown) => unknown>(),
  deconApproveReview: request("decon:approve-review").as<(input: unknown) => unknown>(),
  deconProducts: request("decon:products").as<(input: unknown) => unknown>(),
  deconReports: request("decon:reports").as<(input: unknown) => unknown>(),
  deconExportStyle: request("decon:export-style").as<(input: unknown) => unknown>(),
  deconConfirmRerun: request("decon:confirm-rerun").as<(input: unknown) => unknown>(),
  onDeconProgress: push(DECON_PROGRESS_CHANNEL).as<unknown>(),
};
