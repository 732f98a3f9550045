import { useEffect } from "react";
import { desktop } from "../desktop";

/** The window stays open until this page agrees to its closing. */
export function useCloseGuard() {
  useEffect(() => desktop.onBeforeClose(() => desktop.confirmClose()), []);
}
