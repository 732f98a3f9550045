import { useEffect } from "react";
import { hear } from "../../store/desktop-requests";
import { useAppStore } from "../../store/use-app-store";
import { handleToolEvent } from "./handle-tool-event";
import { createEventRefreshes } from "./refresh-after-events";

/** Hears what happens to the project outside this page, as long as the component is shown. */
export function useToolEvents(): void {
  useEffect(() => {
    const refreshes = createEventRefreshes(useAppStore);
    const stopHearing = hear(useAppStore.desktop.onToolEvent, (event) =>
      handleToolEvent(useAppStore, refreshes, event),
    );
    return () => {
      refreshes.cancel();
      stopHearing?.();
    };
  }, []);
}
