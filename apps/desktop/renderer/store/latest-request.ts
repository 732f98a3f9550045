import { errorMessage } from "@tessary/shared-contracts";

/** Asks, and writes what came back only while `isNewest()` holds: the author may have asked for something else since. */
export type Load = (isNewest: () => boolean) => Promise<void>;

/** The usual load, with a loading mark and an error line. `end` and `fail` are called for the newest one alone. */
export const loading =
  <Reply>(load: { begin?(): void; ask(): Promise<Reply>; end(reply: Reply): void; fail(reason: string): void }): Load =>
  async (isNewest) => {
    load.begin?.();
    let reply: Reply;
    try {
      reply = await load.ask();
    } catch (error) {
      if (isNewest()) load.fail(errorMessage(error));
      return;
    }
    if (isNewest()) load.end(reply);
  };

export interface LatestRequest {
  /** Joins the load under way when it has the same key; otherwise begins a new one. */
  join(key: string, load: Load): Promise<void>;
  /** Always begins a new load, which supersedes those under way. */
  restart(key: string, load: Load): Promise<void>;
  /** For loads that cost much: one with the same key begins when the one under way has ended, once for all who ask. */
  refresh(key: string, load: Load): Promise<void>;
  /** No load under way may write any more. */
  supersede(): void;
}

/** Keeps the loads of one kind apart: one for each list or detail that a page shows. */
export function createLatestRequest(): LatestRequest {
  let newest = 0;
  let underWay: { key: string; ended: Promise<void>; next?: Promise<void> } | undefined;

  function restart(key: string, load: Load) {
    newest += 1;
    const own = newest;
    const isNewest = () => own === newest;
    const ended = load(isNewest).finally(() => {
      if (isNewest()) underWay = undefined;
    });
    underWay = { key, ended };
    return ended;
  }

  function refresh(key: string, load: Load) {
    if (underWay?.key !== key) return restart(key, load);
    const before = newest;
    const beginNext = () => (before === newest ? restart(key, load) : undefined);
    underWay.next ??= underWay.ended.then(beginNext, beginNext);
    return underWay.next;
  }

  return {
    restart,
    refresh,
    join: (key, load) => (underWay?.key === key ? underWay.ended : restart(key, load)),
    supersede() {
      newest += 1;
      underWay = undefined;
    },
  };
}

/** For a list of which there is one: unforced, it is loaded only while `isLoaded` says no. */
export function listLoad(isLoaded: () => boolean, load: Load): (force?: boolean) => Promise<void> {
  const requests = createLatestRequest();
  return async (force = false) => {
    if (force) await requests.restart("", load);
    else if (!isLoaded()) await requests.join("", load);
  };
}
