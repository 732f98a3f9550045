/** What the author last asked to see. A conversation that still loads gives way to a newer wish. */
export interface ViewIntent {
  /** A new wish. The answer says later whether it still is the newest. */
  claim(): () => boolean;
  /** Without a wish of one's own: says later whether the author has had one since. */
  observe(): () => boolean;
}

export function createViewIntent(): ViewIntent {
  let newest = 0;
  const observe = () => {
    const seen = newest;
    return () => seen === newest;
  };
  return {
    observe,
    claim() {
      newest += 1;
      return observe();
    },
  };
}
