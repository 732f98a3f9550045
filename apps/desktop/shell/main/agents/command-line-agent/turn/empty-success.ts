import type { GenerationUsage } from "@tessary/shared-contracts";

/** Marks the error of a turn that succeeded without saying anything: the same turn may well say something next time. */
export function tagCliEmptySuccess(error: Error, usage: GenerationUsage | undefined): void {
  Object.assign(error, { cliEmptySuccess: true, ...(usage && { cliAttemptUsage: usage }) });
}

export const isCliEmptySuccessError = (error: unknown): error is Error =>
  error instanceof Error && "cliEmptySuccess" in error && error.cliEmptySuccess === true;
