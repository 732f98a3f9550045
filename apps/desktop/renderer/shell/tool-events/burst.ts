/** Work that waits until nobody has asked for it for a while: a burst of events runs it once, after the last of them. */
export interface AfterBurst {
  schedule(): void;
  cancel(): void;
}

export function afterBurst(pauseMs: number, work: () => void): AfterBurst {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => clearTimeout(timer);
  return {
    schedule() {
      cancel();
      timer = setTimeout(work, pauseMs);
    },
    cancel,
  };
}
