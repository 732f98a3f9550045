import { useEffect, useLayoutEffect, useRef } from "react";
import { useAppStore } from "../store/use-app-store";

/** Whoever opens a file to write in can type at once. `focus` may be missing for as long as the editor is. */
export function useKeyboardRequest(path: string, focus: (() => void) | undefined): void {
  const isAsked = useAppStore((state) => state.keyboardRequest === path);
  const latestFocus = useRef(focus);
  useLayoutEffect(() => {
    latestFocus.current = focus;
  });
  const isReady = focus !== undefined;
  useEffect(() => {
    if (!isAsked || !isReady) return;
    latestFocus.current?.();
    useAppStore.getState().takeKeyboardRequest();
  }, [isAsked, isReady]);
}
