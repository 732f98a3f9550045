import type { z } from "zod";
import type { Refused } from "../../record-rules/refused";
import type { DeconDictionary, DeconEntity } from "./book-facts";
import type { DeconCanonEntry } from "./canon";
import type {
  DeconProductRow,
  DeconReportKind,
  DeconReportRow,
  DeconReviewCheckpoint,
  DeconReviewRow,
} from "./job-rows";
import type { DeconJob, DeconJobStatus, DeconTier, deconBudgetSchema } from "./jobs";
import type { DeconPassState } from "./passes";
import type { DeconStyleSectionKey } from "./style-payload";

// What pages and main process say to each other about the deconstruction of books.

export type DeconBudgetInput = z.input<typeof deconBudgetSchema>;

export interface DeconCreateInput {
  materialId: string;
  tier: DeconTier;
  dimensions?: string[];
  budget?: DeconBudgetInput;
  /** Whether the job waits for the author at its checkpoints; it does when this is missing. */
  reviewCheckpoints?: boolean;
}
export type DeconCreateReply =
  | {
      ok: true;
      job: DeconJob;
      /** Passes whose results an earlier job over the same text has left. */
      inheritedP1: { p1a: boolean; p1b: boolean; p1c: boolean };
      /** In tokens, by pass id. */
      estimate: { totalTokens: number; byPass: Record<string, number> };
    }
  | (Refused<
      | "invalid-input"
      | "invalid-dimensions"
      | "material-not-found"
      | "material-not-ready"
      | "inflight-exists"
      | "derived-unreadable"
      | "operation-failed"
    > & { inflightJobId?: string });

export interface DeconStartInput {
  jobId: string;
  /** Replaces the whole budget of the job. */
  budget?: DeconBudgetInput;
}
type RefusedJob = Refused<
  "invalid-input" | "not-found" | "invalid-state" | "stale-fingerprints" | "material-not-found" | "operation-failed"
> & { job?: DeconJob };
export type DeconJobReply = { ok: true; job: DeconJob } | RefusedJob;
/** `noop`: the job was running or done already. */
export type DeconStartReply = { ok: true; job: DeconJob; noop: boolean } | RefusedJob;
export type DeconDeletionReply = { ok: true } | RefusedJob;

export interface DeconReviewInput {
  jobId: string;
  checkpoint: DeconReviewCheckpoint;
}
export type DeconReviewReply = { ok: true; review: DeconReviewRow } | RefusedJob;

/** Whether the text is still the one that the job has read. What it has produced is shown in either case. */
interface Freshness {
  fresh: boolean;
  freshReason?: "stale" | "cancelled";
}

/** A frequent entity is listed with its first and last mentions only. */
export type DeconListedEntity = DeconEntity & { mentionsTotal: number; mentionsTruncated: boolean };

export interface DeconListedJob extends DeconJob {
  /** What the author has to look at before the job goes on. */
  waitsFor?: DeconReviewCheckpoint;
}

export interface DeconJobDetail extends Freshness {
  job: DeconListedJob;
  passStates: DeconPassState[];
  /** By the index of the chapter, from 0. Empty when the material cannot be read. */
  chapterLabels: Record<string, string>;
  canon: DeconCanonEntry[];
  dictionary: DeconDictionary | null;
  entities: DeconListedEntity[];
  /** In the order of the checkpoints. */
  reviews: DeconReviewRow[];
  reportCounts: Partial<Record<DeconReportKind, number>>;
}

export interface DeconProductsInput {
  jobId: string;
  pass?: string;
  /** Begins the passes that are meant: "p4" also means "p4:style". */
  passStem?: string;
  unit?: string;
}
export interface DeconProductsReply extends Freshness {
  products: DeconProductRow[];
}

/** With kind and unit it asks for that report, otherwise for the list. */
export interface DeconReportsInput {
  jobId: string;
  kind?: DeconReportKind;
  unit?: string;
}
export type DeconReportMeta = Pick<DeconReportRow, "kind" | "unit" | "dimension" | "updatedAt">;
export interface DeconReportsReply extends Freshness {
  error?: "invalid-input";
  message?: string;
  list: DeconReportMeta[];
  report: DeconReportRow | null;
}

export interface DeconStyleExportInput {
  jobId: string;
  projectId: string;
}
export type DeconStyleExportReply =
  | { ok: true; writtenSections: DeconStyleSectionKey[] }
  | Refused<"invalid-input" | "not-found" | "operation-failed" | "style-payload-missing" | "project-not-found">;

export interface DeconProgressEvent {
  jobId: string;
  status: Exclude<DeconJobStatus, "pending">;
  /** The pass under way. */
  pass: string | null;
  unit?: string | null;
  /** Why a job waits, or why a step is repeated. */
  note?: string;
  error?: string;
  /** Missing when the author paused or cancelled the job. */
  elapsedMs?: number;
}
