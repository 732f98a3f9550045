export type SweepGate = ReturnType<typeof createSweepGate>;

/** Tells everyone while all vectors are being made anew, so that nobody begins the same work beside it. */
export function createSweepGate() {
  let isInflight = false;
  return {
    isEmbeddingSweepInflight: (): boolean => isInflight,

    async runWithEmbeddingSweepGate<Result>(task: () => Promise<Result>): Promise<Result> {
      isInflight = true;
      try {
        return await task();
      } finally {
        isInflight = false;
      }
    },
  };
}
