import { hashOf } from "../../../ground/content-hash";

export type KeptReplies = ReturnType<typeof createKeptReplies>;

/**
 * Good replies of a unit, until its result is stored: there may be hundreds, they are paid for, and a failure near the end
 * must not throw them away.
 */
export function createKeptReplies() {
  const byJob = new Map<string, Map<string, Map<string, unknown>>>();
  return {
    /** By the prompts that were answered. */
    ofUnit(jobId: string, unit: string) {
      const replies = () => byJob.get(jobId)?.get(unit);
      return {
        get: (prompt: string): unknown => replies()?.get(hashOf(prompt)),
        keep(prompt: string, reply: unknown): void {
          const units = byJob.get(jobId) ?? new Map<string, Map<string, unknown>>();
          byJob.set(jobId, units);
          units.set(unit, (units.get(unit) ?? new Map<string, unknown>()).set(hashOf(prompt), reply));
        },
        forget: (): void => void byJob.get(jobId)?.delete(unit),
      };
    },
    /** Of a job that was cancelled, deleted or reset. */
    forget: (jobId: string): void => void byJob.delete(jobId),
  };
}
