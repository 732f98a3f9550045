import type { DeconProductRow, DeconReportKind, DeconReportMeta, DeconReportRow } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { createLatestRequest, loading } from "../latest-request";
import { deconstructionRequests } from "./deconstruction-requests";

/** `passStem` begins the passes that are meant: "p4" also means "p4:style". */
export interface DeconProductFilter {
  pass?: string;
  passStem?: string;
}

/** What a deconstruction has produced, as far as the page has asked for it. */
export interface JobOutputs {
  /** By job and passes, see `deconProductsKey`. Emptied whenever a job changes. */
  deconProducts: Record<string, DeconProductRow[]>;
  deconProductsLoading: boolean;
  deconReportMetas: DeconReportMeta[];
  deconReportMetasLoadedFor: string | null;
  deconReportsLoading: boolean;
  /** Why the list could not be read. */
  deconReportsError: string | null;
  /** The report that is read. */
  deconReportContent: DeconReportRow | null;
  /** The report that was asked for last: its kind, ":" and its unit. */
  deconReportContentKey: string | null;
  deconReportContentLoading: boolean;

  /** Rejects when the products cannot be read. */
  fetchDeconProducts(jobId: string, filter?: DeconProductFilter): Promise<DeconProductRow[]>;
  loadDeconReportMetas(jobId: string, force?: boolean): Promise<void>;
  /** Rejects when the report cannot be read and is still the one asked for. */
  fetchDeconReport(jobId: string, kind: DeconReportKind, unit: string): Promise<void>;
  clearDeconReportContent(): void;
  /** Empties the report list and the open report. */
  clearDeconReports(): void;
}

export const deconProductsKey = (jobId: string, { pass, passStem }: DeconProductFilter = {}): string =>
  `${jobId}:${pass ?? passStem ?? "*"}`;

export const createJobOutputs: CreateSlice<JobOutputs> = (set, get, desktop) => {
  const requests = deconstructionRequests(desktop);
  const listLoads = createLatestRequest();
  const reportLoads = createLatestRequest();

  return {
    ...noReportList(),
    ...noReport,
    deconProducts: {},
    deconProductsLoading: false,

    async fetchDeconProducts(jobId, filter = {}) {
      const { pass, passStem } = filter;
      set({ deconProductsLoading: true });
      try {
        const { products } = await requests.fetchDeconProducts({
          jobId,
          ...(pass && { pass }),
          ...(passStem && { passStem }),
        });
        set(({ deconProducts }) => ({
          deconProducts: { ...deconProducts, [deconProductsKey(jobId, filter)]: products },
        }));
        return products;
      } finally {
        set({ deconProductsLoading: false });
      }
    },

    async loadDeconReportMetas(jobId, force = false) {
      // While another job's list is on its way, it would replace this one.
      if (!force && get().deconReportMetasLoadedFor === jobId && !get().deconReportsLoading) return;
      await (force ? listLoads.restart : listLoads.join)(
        jobId,
        loading({
          begin: () => set({ deconReportsLoading: true, deconReportsError: null }),
          ask: () => requests.fetchDeconReports({ jobId }),
          end: ({ list }) =>
            set({ deconReportMetas: list, deconReportMetasLoadedFor: jobId, deconReportsLoading: false }),
          fail(reason) {
            console.warn("[job-outputs] list of reports:", reason);
            set({ deconReportsLoading: false, deconReportsError: reason });
          },
        }),
      );
    },

    async fetchDeconReport(jobId, kind, unit) {
      set({ deconReportContentKey: `${kind}:${unit}`, deconReportContentLoading: true });
      // Another job's report may have the same kind and unit: the newest request counts, not the key.
      await reportLoads.restart(jobId, async (isNewest) => {
        try {
          const { report } = await requests.fetchDeconReports({ jobId, kind, unit });
          if (isNewest()) set({ deconReportContent: report, deconReportContentLoading: false });
        } catch (error) {
          if (!isNewest()) return;
          set({ deconReportContent: null, deconReportContentLoading: false });
          throw error;
        }
      });
    },

    clearDeconReportContent() {
      reportLoads.supersede();
      set(noReport);
    },
    clearDeconReports() {
      listLoads.supersede();
      set(noReportList());
      get().clearDeconReportContent();
    },
  };
};

const noReportList = () => ({
  deconReportMetas: [],
  deconReportMetasLoadedFor: null,
  deconReportsLoading: false,
  deconReportsError: null,
});

const noReport = { deconReportContent: null, deconReportContentKey: null, deconReportContentLoading: false };
