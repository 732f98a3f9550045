import { useLayoutEffect, useRef } from "react";
import { useAppStore } from "../store/use-app-store";

/**
 * Opens the review when the observed run begins to wait for the author, and closes it when the run goes on. In between
 * the author opens and closes it at will. Answers whether it is open.
 */
export function useReviewPhase(observedId: string | null, isWaiting: boolean): boolean {
  const isOpen = useAppStore((state) => state.writingPhase === "review");
  const seen = useRef<{ id: string | null; wasWaiting: boolean }>({ id: null, wasWaiting: false });
  useLayoutEffect(() => {
    const wasWaiting = seen.current.id === observedId && seen.current.wasWaiting;
    seen.current = { id: observedId, wasWaiting: isWaiting };
    if (isWaiting && !wasWaiting) useAppStore.getState().setWritingPhase("review");
  }, [observedId, isWaiting]);
  useLayoutEffect(() => {
    if (isOpen && observedId !== null && !isWaiting) useAppStore.getState().setWritingPhase("run");
  }, [isOpen, observedId, isWaiting]);
  return isOpen && isWaiting;
}
