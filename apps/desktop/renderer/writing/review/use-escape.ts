import { useEffect } from "react";
import { useLayer } from "../../kit/layers";
import { isComposing } from "../../shell/keys";

/** Escape anywhere in the window closes what is open, unless something lies above it. */
export function useEscape(isOpen: boolean, close: () => void): void {
  const isForThis = useLayer(isOpen);
  useEffect(() => {
    if (!isOpen) return;
    const hearKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || isComposing(event)) return;
      if (isForThis(event)) close();
    };
    document.addEventListener("keydown", hearKey);
    return () => document.removeEventListener("keydown", hearKey);
  });
}
