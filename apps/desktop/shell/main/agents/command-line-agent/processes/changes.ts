import { createCliAbortError } from "../turn/failures";

/** Lets those who found no place wait until something has changed. All look again; who comes too late waits on. */
export function createChanges() {
  const waiters = new Set<() => void>();
  return {
    announce(): void {
      const woken = [...waiters];
      waiters.clear();
      for (const wake of woken) wake();
    },
    async next(signal: AbortSignal | undefined): Promise<void> {
      let wake: () => void = () => undefined;
      const change = new Promise<void>((resolve) => {
        wake = resolve;
      });
      waiters.add(wake);
      try {
        await unlessAborted(change, signal);
      } finally {
        waiters.delete(wake);
      }
    },
  };
}

/** The work itself goes on after an abort; only the waiting ends. */
export function unlessAborted<Result>(work: Promise<Result>, signal: AbortSignal | undefined): Promise<Result> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const abort = () => reject(createCliAbortError());
    if (signal.aborted) abort();
    signal.addEventListener("abort", abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  });
}
