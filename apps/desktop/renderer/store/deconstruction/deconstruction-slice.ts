/*
 * Holds the state of the deconstruction page and turns its actions into requests to the main
 * process. Selecting a job starts the loading of its detail and its report list, while the
 * products and single reports come from `createJobOutputs`, which shares this state. An action
 * that changes a job, a burst of pushes and the page coming into sight lead to the same
 * `refreshAfterJobMutation`, which reads the list and the selected job anew. Answers may arrive
 * after the selection has moved on, so the detail goes through one `detailLoads`, which is
 * superseded when the selection is cleared. Pushes count just while the page is active.
 */
import {
  type DeconBudgetInput,
  type DeconCreateInput,
  type DeconCreateReply,
  type DeconDeletionReply,
  type DeconJobDetail,
  type DeconJobReply,
  type DeconListedJob,
  type DeconProgressEvent,
  type DeconReviewCheckpoint,
  type DeconReviewReply,
  type DeconStartReply,
  type DeconStyleExportReply,
  errorMessage,
} from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { withoutKey } from "../keyed-records";
import { createLatestRequest, listLoad, loading } from "../latest-request";
import { createPushBurst } from "../push-burst";
import { keepUnchangedRows } from "../unchanged-rows";
import { deconstructionRequests } from "./deconstruction-requests";
import { createJobOutputs, type JobOutputs } from "./job-outputs";

/** What a job has said of its work, and when the page heard it. */
export interface HeardDeconProgress extends DeconProgressEvent {
  /**
   * Milliseconds by the clock of this window, set when the event is handled and not when the main
   * process sent it.
   */
  heardAt: number;
}

/** What the deconstruction page shows. It belongs to no project. */
export interface DeconSlice extends JobOutputs {
  deconWizardOpen: boolean;
  deconSelectedJobId: string | null;
  deconOutputTab: "reading" | "chapters" | "scenes" | "style" | "canon" | "craft";

  /**
   * Stays false when the first load fails, so an empty `deconJobs` can be told from a list that
   * has not been read.
   */
  deconJobsLoaded: boolean;
  deconJobs: DeconListedJob[];
  deconJobsLoading: boolean;
  deconJobsError: string | null;

  /** Stays that of the job selected before until the new one has come. */
  deconDetail: DeconJobDetail | null;
  deconDetailLoading: boolean;
  deconDetailError: string | null;

  /** By job: those that run, and those that wait and say why. */
  deconProgress: Record<string, HeardDeconProgress>;
  /**
   * Set only once a subscription has succeeded, so a failed attempt can be repeated.
   */
  deconEventsSubscribed: boolean;
  deconPageVisible: boolean;

  setDeconWizardOpen(open: boolean): void;
  setDeconOutputTab(tab: DeconSlice["deconOutputTab"]): void;
  selectDeconJob(jobId: string | null): void;
  loadDeconJobs(force?: boolean): Promise<void>;
  loadDeconJobDetail(jobId: string, force?: boolean): Promise<void>;
  /** Reads anew what a running job has finished, found and spent. */
  refreshDeconJob(jobId: string): void;

  // These give the main process's answer, refusals included, and all but `approveDeconReview` reject when the request fails.
  createDeconJob(input: DeconCreateInput): Promise<DeconCreateReply>;
  startDeconJob(jobId: string, budget?: DeconBudgetInput): Promise<DeconStartReply>;
  pauseDeconJob(jobId: string): Promise<DeconJobReply>;
  cancelDeconJob(jobId: string): Promise<DeconJobReply>;
  deleteDeconJob(jobId: string): Promise<DeconDeletionReply>;
  /** The main process starts the job again by itself. */
  approveDeconReview(jobId: string, checkpoint: DeconReviewCheckpoint): Promise<DeconReviewReply>;
  confirmRerunDecon(jobId: string): Promise<DeconJobReply>;
  exportDeconStyle(jobId: string, projectId: string): Promise<DeconStyleExportReply>;

  subscribeDeconEvents(): void;
  handleDeconProgress(event: DeconProgressEvent): void;
  onDeconPageVisibility(visible: boolean): void;
}

export const createDeconSlice: CreateSlice<DeconSlice> = (set, get, desktop) => {
  const requests = deconstructionRequests(desktop);
  // One for the details of all jobs, since they share the single `deconDetail`: a request for one
  // job has to outdate that for another.
  const detailLoads = createLatestRequest();

  // Starts the reloads without waiting for them; their errors end up in the state. The cached
  // products are emptied on both ways, by `refreshDeconJob` when a job is selected and directly
  // otherwise, because a product list from before the change may no longer hold.
  function refreshAfterJobMutation() {
    void get().loadDeconJobs(true);
    const selected = get().deconSelectedJobId;
    if (selected) get().refreshDeconJob(selected);
    else set({ deconProducts: {} });
  }

  // Asked anew at each use, since the author may leave the page between a push and the end of its
  // burst.
  const isShown = () => get().activePage === "decon";
  const burst = createPushBurst<DeconProgressEvent>({ isShown, reload: refreshAfterJobMutation });

  // Takes a request that is already under way. When it rejects, the error goes to the caller and
  // nothing is reloaded.
  async function changeJob<Reply>(request: Promise<Reply>): Promise<Reply> {
    const reply = await request;
    // A refusal says that the job is not what the page shows.
    refreshAfterJobMutation();
    return reply;
  }

  return {
    ...createJobOutputs(set, get, desktop),
    deconWizardOpen: false,
    deconSelectedJobId: null,
    deconOutputTab: "reading",
    deconJobsLoaded: false,
    deconJobs: [],
    deconJobsLoading: false,
    deconJobsError: null,
    deconDetail: null,
    deconDetailLoading: false,
    deconDetailError: null,
    deconProgress: {},
    deconEventsSubscribed: false,
    deconPageVisible: false,

    setDeconWizardOpen: (deconWizardOpen) => set({ deconWizardOpen }),
    setDeconOutputTab: (deconOutputTab) => set({ deconOutputTab }),

    // With a job, the former detail stays in place while the new one loads, but the open report is
    // emptied at once, as it belongs to the former job. With null, everything about the former job
    // goes.
    selectDeconJob(jobId) {
      set({ deconSelectedJobId: jobId });
      if (jobId === null) {
        // Must come along with the reset below: a detail still on its way would otherwise fill the
        // page again although no job is selected.
        detailLoads.supersede();
        set({ deconDetail: null, deconDetailLoading: false, deconDetailError: null });
        get().clearDeconReports();
        return;
      }
      get().clearDeconReportContent();
      void get().loadDeconJobDetail(jobId);
      void get().loadDeconReportMetas(jobId);
    },

    loadDeconJobs: listLoad(
      () => get().deconJobsLoaded,
      loading({
        begin: () => set({ deconJobsLoading: true, deconJobsError: null }),
        ask: () => requests.listDeconJobs(),
        // Compares with the rows that are in the store when the answer comes, not with those from
        // when it was asked for.
        end: (jobs) =>
          set({
            deconJobs: keepUnchangedRows(get().deconJobs, jobs, (job) => job.jobId),
            deconJobsLoaded: true,
            deconJobsLoading: false,
          }),
        // The rows read earlier stay, and so does `deconJobsLoaded`.
        fail: (deconJobsError) => set({ deconJobsError, deconJobsLoading: false }),
      }),
    ),

    // Without `force` a detail that is already there is enough. Example: "a" is shown, "b" is
    // loading and "a" is selected again. The id matches, but `deconDetailLoading` is true, so "a"
    // is requested once more and the answer for "b" loses its claim.
    async loadDeconJobDetail(jobId, force = false) {
      // While another job's detail is on its way, it would replace this one.
      if (!force && get().deconDetail?.job.jobId === jobId && !get().deconDetailLoading) return;
      // The main process reads the whole text of the book for it.
      await (force ? detailLoads.refresh : detailLoads.join)(
        jobId,
        loading({
          begin: () => set({ deconDetailLoading: true, deconDetailError: null }),
          ask: () => requests.getDecon(jobId),
          // Null stands for a job that no longer exists. If it is the selected one,
          // `selectDeconJob(null)` also resets the loading flag, so nothing more is set here.
          // Otherwise the detail is stored, and its job replaces the row with the same id in the
          // list.
          end(deconDetail) {
            // It goes with its material.
            if (!deconDetail && get().deconSelectedJobId === jobId) get().selectDeconJob(null);
            else set({ deconDetail, deconDetailLoading: false, deconJobs: withNewest(get().deconJobs, deconDetail) });
          },
          // The detail is removed because it may still be that of the job selected before, which
          // must not stand beside this job's error.
          fail: (deconDetailError) => set({ deconDetail: null, deconDetailError, deconDetailLoading: false }),
        }),
      );
    },

    refreshDeconJob(jobId) {
      // Products are fetched when they are asked for, so they are just dropped here and not read
      // anew.
      set({ deconProducts: {} });
      void get().loadDeconJobDetail(jobId, true);
      void get().loadDeconReportMetas(jobId, true);
    },

    // A refusal is returned before anything changes. After a success the new job is selected, and
    // its detail and the list are read without waiting, so the caller has its reply at once.
    async createDeconJob(input) {
      const reply = await requests.createDecon(input);
      if (!reply.ok) return reply;
      const { jobId } = reply.job;
      set({ deconSelectedJobId: jobId });
      get().clearDeconReportContent();
      void get().loadDeconJobs(true);
      void get().loadDeconJobDetail(jobId, true);
      return reply;
    },

    // Without a budget the key is left out altogether and not sent as undefined.
    startDeconJob: (jobId, budget) => changeJob(requests.startDecon({ jobId, ...(budget && { budget }) })),
    pauseDeconJob: (jobId) => changeJob(requests.pauseDecon(jobId)),
    cancelDeconJob: (jobId) => changeJob(requests.cancelDecon(jobId)),
    confirmRerunDecon: (jobId) => changeJob(requests.confirmRerunDecon(jobId)),

    // After a refusal the selection and the list stay as they are.
    async deleteDeconJob(jobId) {
      const reply = await requests.deleteDecon(jobId);
      if (!reply.ok) return reply;
      // Cleared before the list is read, so nothing goes on loading for the deleted job.
      if (get().deconSelectedJobId === jobId) get().selectDeconJob(null);
      void get().loadDeconJobs(true);
      return reply;
    },

    // A failed request becomes a reply with `ok: false`, so a caller has one kind of failure to
    // handle. The `try` covers the request alone.
    async approveDeconReview(jobId, checkpoint) {
      let reply: DeconReviewReply;
      try {
        reply = await requests.approveDeconReview({ jobId, checkpoint });
      } catch (error) {
        return { ok: false, error: "operation-failed", message: errorMessage(error) };
      }
      if (reply.ok) {
        // The note said that the job waits for this review. It goes only after an approval that
        // succeeded; after a refusal or a failure the page still says why the job waits.
        set(({ deconProgress }) => ({ deconProgress: withoutKey(deconProgress, jobId) }));
        refreshAfterJobMutation();
      }
      return reply;
    },

    exportDeconStyle: (jobId, projectId) => requests.exportDeconStyle({ jobId, projectId }),

    subscribeDeconEvents() {
      if (get().deconEventsSubscribed) return;
      // `handleDeconProgress` checks for itself whether the page is active, so the subscription
      // can outlast a change of page.
      if (requests.subscribeDeconProgress(get().handleDeconProgress)) set({ deconEventsSubscribed: true });
    },

    // Keeps one entry for each job that runs or has a note. Example: "running" adds "a", "paused"
    // with a note replaces that entry, and "done" without a note removes it.
    handleDeconProgress(event) {
      if (!isShown()) return;
      const { deconProgress } = get();
      const isRunning = event.status === "running";
      set({
        deconProgress:
          isRunning || event.note
            ? { ...deconProgress, [event.jobId]: { ...event, heardAt: Date.now() } }
            : withoutKey(deconProgress, event.jobId),
      });
      // Running events may come often and change nothing in the list; the other states do, so they
      // ask for a reload once the burst is over.
      if (!isRunning) burst.add(event);
    },

    onDeconPageVisibility(visible) {
      if (visible === get().deconPageVisible) return;
      set({ deconPageVisible: visible });
      // Events that came while another page was active were dropped, so the list and the selected
      // job are read anew here.
      if (visible) refreshAfterJobMutation();
    },
  };
};

/** A job that is read may have gone on since the list was. */
const withNewest = (jobs: DeconListedJob[], detail: DeconJobDetail | null): DeconListedJob[] =>
  detail ? jobs.map((job) => (job.jobId === detail.job.jobId ? detail.job : job)) : jobs;
