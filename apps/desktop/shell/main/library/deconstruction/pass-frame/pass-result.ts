import type { DeconJobStatus } from "@tessary/shared-contracts";

/** How a pass ended before its work was done, and what the author is told of it. */
export interface PassEnd {
  status: Exclude<DeconJobStatus, "pending" | "running" | "done">;
  message?: string;
}

export type PassResult<Stats extends object = object> = { stats: Stats } & (
  | PassEnd
  | { status: "done"; message?: never }
);

/** Ends the pass from wherever it stands. What it says has been written to the job already. */
export class PassStopped extends Error {
  override readonly name = "PassStopped";
  constructor(readonly end: PassEnd) {
    super(end.message ?? end.status);
  }
}

/** The job was deleted while a call was out. */
export class DeconJobGoneError extends Error {
  override readonly name = "DeconJobGoneError";
  constructor(jobId: string) {
    super(`拆解会话 ${jobId} 已删除——cost 回写中止（不复活行）`);
  }
}

/** Another pipeline of the job is to begin, or its rows are being deleted: this one may store and say nothing more. */
export class PipelineCancelledError extends Error {
  override readonly name = "PipelineCancelledError";
  constructor() {
    super("拆解会话被取消（在途 delete/materials:delete 握手）");
  }
}

/** What `work` counts in `stats` is answered however the pass ends. */
export async function resultOf<Stats extends object>(
  stats: Stats,
  work: () => Promise<void>,
): Promise<PassResult<Stats>> {
  try {
    await work();
    return { status: "done", stats };
  } catch (error) {
    if (error instanceof PassStopped) return { ...error.end, stats };
    throw error;
  }
}
