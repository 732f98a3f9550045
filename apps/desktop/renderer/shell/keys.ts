import type { KeyboardEvent as PageKeyboardEvent } from "react";

/** The key belongs to an input method: Enter takes its word and Escape drops it. It means nothing else then. */
export function isComposing(event: KeyboardEvent | { nativeEvent: KeyboardEvent }): boolean {
  const native = "nativeEvent" in event ? event.nativeEvent : event;
  // Some input methods end the composition before they send its last key, which is known by this code.
  return native.isComposing || native.keyCode === 229;
}

/** For fields of one line. */
export const onEnter = (act: () => void) => (event: PageKeyboardEvent) => {
  if (event.key !== "Enter" || isComposing(event)) return;
  event.preventDefault();
  act();
};
