import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { registerEditorContentFlush } from "./file-tabs/editor-flush";
import { projectEpoch } from "./project-reset";

const PAUSE_MS = 500;
/** Who never pauses is saved all the same, this long after the first change that is not written yet. */
const LONGEST_WAIT_MS = 5000;

export interface LatestFlush<Value> {
  /** Takes the place of what is still held, and waits for a pause in the typing. */
  hold(value: Value): void;
  isHolding(): boolean;
  /** Writes at once what is still held. */
  flush(): void;
  /** Forgets what is still held: something newer has taken its place. */
  drop(): void;
}

/**
 * For what is written while the author types. `write` gets the latest held value after a pause in the typing, at the latest
 * 5 s after the first change, at once when the component goes, and before the store saves, switches or closes the project.
 * Text that was typed for one project is never written into the next.
 */
export function useLatestFlush<Value>(write: (value: Value) => void): LatestFlush<Value> {
  const latestWrite = useRef(write);
  useLayoutEffect(() => {
    latestWrite.current = write;
  });
  const [latest] = useState(() => createLatestFlush<Value>((value) => latestWrite.current(value)));
  useEffect(() => latest.flush, [latest]);
  return latest;
}

export function createLatestFlush<Value>(write: (value: Value) => void, pauseMs = PAUSE_MS): LatestFlush<Value> {
  let held: { value: Value; epoch: number; since: number } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unregister: (() => void) | undefined;

  function drop() {
    held = undefined;
    clearTimeout(timer);
    unregister?.();
  }
  function flush() {
    const due = held;
    drop();
    if (due?.epoch === projectEpoch()) write(due.value);
  }
  return {
    hold(value) {
      const since = held?.since ?? Date.now();
      drop();
      held = { value, epoch: projectEpoch(), since };
      timer = setTimeout(flush, Math.min(pauseMs, since + LONGEST_WAIT_MS - Date.now()));
      // Anew each time: what an editor hands over during a save must still be written by that save.
      unregister = registerEditorContentFlush(flush);
    },
    isHolding: () => held !== undefined,
    flush,
    drop,
  };
}
