export type IngestFailureReason =
  | "invalid-path"
  | "unsupported-format"
  /** The source is gone, and not merely out of reach. */
  | "missing"
  | "too-large"
  | "read-failed"
  | "empty"
  | "parse-failed"
  | "scanned";

export interface IngestFailure {
  ok: false;
  reason: IngestFailureReason;
  /** For the author. */
  error: string;
}

export const ingestFailure = (reason: IngestFailureReason, error: string): IngestFailure => ({
  ok: false,
  reason,
  error,
});

export const isDiskFull = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === "ENOSPC";
