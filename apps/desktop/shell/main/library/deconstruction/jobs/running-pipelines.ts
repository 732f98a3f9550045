/** Asks a pipeline to stop at its next step. */
export interface PipelineHandle {
  cancel(): void;
}

interface RunningPipeline {
  handle: PipelineHandle;
  /** Resolves when the pipeline has ended. */
  ended: Promise<void>;
}

export type RunningPipelines = ReturnType<typeof createRunningPipelines>;

/** The jobs that are being worked on, each by one pipeline at most. */
export function createRunningPipelines() {
  const running = new Map<string, RunningPipeline>();
  return {
    /**
     * Call it before the first wait of a pipeline. Answers what the pipeline calls when it has ended, or undefined when the
     * job has another one.
     */
    registerInflightDeconPipeline(jobId: string, handle: PipelineHandle): (() => void) | undefined {
      if (running.has(jobId)) return undefined;
      let tellEnd: () => void = () => undefined;
      const pipeline = { handle, ended: new Promise<void>((resolve) => (tellEnd = resolve)) };
      running.set(jobId, pipeline);
      return () => {
        if (running.get(jobId) === pipeline) running.delete(jobId);
        tellEnd();
      };
    },

    isDeconPipelineInflight: (jobId: string): boolean => running.has(jobId),

    /** False when there is none. The pipeline stays registered until it has ended. */
    cancelInflightDeconPipeline(jobId: string): boolean {
      const pipeline = running.get(jobId);
      pipeline?.handle.cancel();
      return pipeline !== undefined;
    },

    /** Waits for the pipeline of the job, if there is one. */
    whenDeconPipelineEnds: async (jobId: string): Promise<void> => running.get(jobId)?.ended,
  };
}
