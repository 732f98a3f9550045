/**
 * Keeps the abort controllers of running work by session, so that one call can abort them
 * together. Work registers its controller at the start and must unregister the same one at the
 * end; `stopAll` only aborts and leaves the entries in place.
 */
export type StopControllers = ReturnType<typeof createStopControllers>;

/** What the author's stop button ends, for each session: everything that is at work for it. */
export function createStopControllers() {
  const controllers = new Map<string, Set<AbortController>>();

  return {
    registerStreamAbortController(sessionId: string, controller: AbortController): void {
      controllers.set(sessionId, (controllers.get(sessionId) ?? new Set()).add(controller));
    },

    unregisterStreamAbortController(sessionId: string, controller: AbortController): void {
      const ofSession = controllers.get(sessionId);
      ofSession?.delete(controller);
      // An empty set must go, because `hasLiveWork` only asks whether the session has an entry.
      if (ofSession?.size === 0) controllers.delete(sessionId);
    },

    hasLiveWork: (sessionId: string): boolean => controllers.has(sessionId),

    stopAll(sessionId: string): void {
      for (const controller of controllers.get(sessionId) ?? []) controller.abort();
    },
  };
}
