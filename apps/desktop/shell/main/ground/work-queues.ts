/**
 * One queue a key. The operations of a key run one at a time, in the order in which they came, whether or not the ones
 * before succeeded. An operation must never wait for another one of its own key: both would wait forever.
 */
export function createWorkQueues() {
  /** The end of the last operation queued for a key. A key without work has no entry. */
  const chains = new Map<string, Promise<void>>();

  return async <Result>(key: string, operation: () => Result | Promise<Result>): Promise<Result> => {
    const before = chains.get(key);
    const running = before ? before.then(operation) : startNow(operation);
    const end = running.then(nothing, nothing);
    chains.set(key, end);
    try {
      return await running;
    } finally {
      if (chains.get(key) === end) chains.delete(key);
    }
  };
}

const startNow = async <Result>(operation: () => Result | Promise<Result>): Promise<Result> => operation();

const nothing = (): void => undefined;
