import type { AppStore } from "../../store/app-store";

/** Streamed text reaches the pages so often, however often its pieces arrive. */
export const FLUSH_MS = 250;

export interface FlushTimer {
  /** Something waits for `store`. */
  start(store: AppStore): void;
  /** Ends the timer when nothing waits any more. */
  stopWhenIdle(): void;
}

/** Calls `flush` at an even pace while something waits. */
export function createFlushTimer(isIdle: () => boolean, flush: (store: AppStore) => void): FlushTimer {
  let target: AppStore | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function tick() {
    timer = undefined;
    if (!target || isIdle()) return;
    // Armed first: a flush that throws must not end all later ones.
    timer = setTimeout(tick, FLUSH_MS);
    flush(target);
  }

  return {
    start(store) {
      target = store;
      timer ??= setTimeout(tick, FLUSH_MS);
    },
    stopWhenIdle() {
      if (!isIdle()) return;
      clearTimeout(timer);
      timer = undefined;
    },
  };
}
