import { useSyncExternalStore } from "react";

const REDUCED = "(prefers-reduced-motion: reduce)";

/** Whether the author's system asks for stillness. What moves by script asks here; styles ask by themselves. */
export function prefersReducedMotion(): boolean {
  return window.matchMedia(REDUCED).matches;
}

export function useReducedMotion(): boolean {
  return useSyncExternalStore(subscribe, prefersReducedMotion);
}

const PAUSE_IN_TYPING_MS = 500;
let typedAt = Number.NEGATIVE_INFINITY;
globalThis.window?.addEventListener(
  "keydown",
  () => {
    typedAt = performance.now();
  },
  true,
);

/** Each frame of a movement takes the window some milliseconds, for which a key would wait. */
export const isTyping = (): boolean => performance.now() - typedAt < PAUSE_IN_TYPING_MS;

function subscribe(changed: () => void): () => void {
  const query = window.matchMedia(REDUCED);
  query.addEventListener("change", changed);
  return () => query.removeEventListener("change", changed);
}
