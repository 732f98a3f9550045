import { useEffect, useReducer, useRef, useState } from "react";

const DONE_MARK_MS = 1000;

export interface ActivityFold {
  isOpen: boolean;
  /** The author's last choice, or that of a group that has closed itself. */
  choice?: "open" | "closed";
  openedItself: boolean;
}

export type ActivityFoldEvent = "began" | "ended" | "toggled";

export const CLOSED_FOLD: ActivityFold = { isOpen: false, openedItself: false };

/** A fold opens once by itself to show that work has begun. It closes again when that ends, and then stays closed. */
export function nextFold(fold: ActivityFold, event: ActivityFoldEvent): ActivityFold {
  switch (event) {
    case "toggled":
      return { isOpen: !fold.isOpen, choice: fold.isOpen ? "closed" : "open", openedItself: false };
    case "began":
      return fold.isOpen || fold.choice === "closed" ? fold : { ...fold, isOpen: true, openedItself: true };
    case "ended":
      return fold.openedItself ? { isOpen: false, choice: "closed", openedItself: false } : fold;
  }
}

/** `hasJustEnded`: for a second after the work's end. */
export function useActivityFold(isActive: boolean) {
  const [fold, tell] = useReducer(nextFold, CLOSED_FOLD);
  const [hasJustEnded, setJustEnded] = useState(false);
  const wasActive = useRef(false);
  useEffect(() => {
    if (wasActive.current === isActive) return;
    wasActive.current = isActive;
    tell(isActive ? "began" : "ended");
    setJustEnded(!isActive);
    if (isActive) return;
    const timer = setTimeout(() => setJustEnded(false), DONE_MARK_MS);
    return () => clearTimeout(timer);
  }, [isActive]);
  return { isOpen: fold.isOpen, hasJustEnded, toggle: () => tell("toggled") };
}
