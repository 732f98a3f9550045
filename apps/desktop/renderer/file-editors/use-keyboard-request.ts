import { type RefObject, useEffect } from "react";
import { useAppStore } from "../store/use-app-store";

/** Whoever opens a file to write in can type at once. Call it behind what makes the editor in `root`. */
export function useKeyboardRequest(root: RefObject<HTMLElement | null>, path: string): void {
  const isAsked = useAppStore((state) => state.keyboardRequest === path);
  useEffect(() => {
    const text = isAsked && root.current?.querySelector<HTMLElement>("[data-text-editor]");
    if (!text) return;
    text.focus({ preventScroll: true });
    useAppStore.getState().takeKeyboardRequest();
  }, [root, isAsked]);
}
