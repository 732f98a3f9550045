export const PUSH_BURST_MS = 150;

export interface PushBurst<Push> {
  add(push: Push): void;
  /** Forgets what was gathered, for instance because the project changed. */
  cancel(): void;
}

/**
 * Gathers the pushes of a page and reloads once for all of them. The window is fixed from its first push: a page that
 * waited for silence would never refresh during a long run. Nothing is kept for a page that is not shown, since it
 * reloads when it appears.
 */
export function createPushBurst<Push>(page: {
  isShown(): boolean;
  reload(pushes: readonly Push[]): void;
}): PushBurst<Push> {
  let pushes: Push[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  function fire() {
    const gathered = pushes;
    pushes = [];
    timer = undefined;
    if (page.isShown()) page.reload(gathered);
  }

  return {
    add(push) {
      if (!page.isShown()) return;
      pushes.push(push);
      timer ??= setTimeout(fire, PUSH_BURST_MS);
    },
    cancel() {
      clearTimeout(timer);
      timer = undefined;
      pushes = [];
    },
  };
}
