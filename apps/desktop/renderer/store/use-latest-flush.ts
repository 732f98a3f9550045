import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { registerEditorContentFlush } from "./file-tabs/editor-flush";
import { projectEpoch } from "./project-reset";

const PAUSE_MS = 500;

export interface LatestFlush<Value> {
  /** Takes the place of what is still held, and waits for a pause in the typing. */
  hold(value: Value): void;
  /** Writes at once what is still held. */
  flush(): void;
  /** Forgets what is still held: something newer has taken its place. */
  drop(): void;
}

/**
 * For what is written while the author types. `write` gets the latest held value 500 ms after the last change, at once when
 * the component goes, and before the store saves, switches or closes the project. Text that was typed for one project is
 * never written into the next. A field that only saves on leaving is `kit/committed-field`.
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

export function createLatestFlush<Value>(write: (value: Value) => void): LatestFlush<Value> {
  let held: { value: Value; epoch: number } | undefined;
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
      drop();
      held = { value, epoch: projectEpoch() };
      timer = setTimeout(flush, PAUSE_MS);
      // Anew each time: what an editor hands over during a save must still be written by that save.
      unregister = registerEditorContentFlush(flush);
    },
    flush,
    drop,
  };
}
