/*
 * Turns the desktop bridge's deconstruction methods into plain functions for the store. Requests
 * pass their method through `required` and hand on its answer, while progress events go through
 * `hear`, whose result the subscriber gets directly.
 */
import type {
  BrimelDesktop,
  DeconCreateInput,
  DeconProductsInput,
  DeconProgressEvent,
  DeconReportsInput,
  DeconReviewInput,
  DeconStartInput,
  DeconStyleExportInput,
} from "@tessary/shared-contracts";
import { hear, required } from "../desktop-requests";

/**
 * Each method is looked up when its request is made, not when this object is built. As the
 * requests are `async`, an error thrown on the way reaches the caller as a rejected promise.
 */
export const deconstructionRequests = (desktop: BrimelDesktop) => ({
  createDecon: async (input: DeconCreateInput) => required(desktop.deconCreate)(input),
  startDecon: async (input: DeconStartInput) => required(desktop.deconStart)(input),
  pauseDecon: async (jobId: string) => required(desktop.deconPause)({ jobId }),
  cancelDecon: async (jobId: string) => required(desktop.deconCancel)({ jobId }),
  deleteDecon: async (jobId: string) => required(desktop.deconDelete)({ jobId }),
  getDecon: async (jobId: string) => required(desktop.deconGet)({ jobId }),
  // Called without a query, it still sends an object, which sets no `materialId`.
  listDeconJobs: async (query: { materialId?: string } = {}) => required(desktop.deconList)(query),
  approveDeconReview: async (input: DeconReviewInput) => required(desktop.deconApproveReview)(input),
  confirmRerunDecon: async (jobId: string) => required(desktop.deconConfirmRerun)({ jobId }),
  fetchDeconProducts: async (input: DeconProductsInput) => required(desktop.deconProducts)(input),
  fetchDeconReports: async (input: DeconReportsInput) => required(desktop.deconReports)(input),
  exportDeconStyle: async (input: DeconStyleExportInput) => required(desktop.deconExportStyle)(input),
  /** Null when it cannot be heard. */
  subscribeDeconProgress: (callback: (event: DeconProgressEvent) => void) => hear(desktop.onDeconProgress, callback),
});
