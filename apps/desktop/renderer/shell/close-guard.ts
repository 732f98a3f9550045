import { desktop } from "../desktop";

/**
 * The window stays open until this page agrees to its closing. That holds apart from anything drawn: a page whose
 * drawing has failed can still be closed.
 */
export function installCloseGuard(): void {
  desktop.onBeforeClose(() => desktop.confirmClose());
}
