import { useAppStore } from "../../store/use-app-store";

/** Whether ⌘ takes the place of Ctrl. */
export const detectIsMac = (): boolean => useAppStore.desktop.platform === "darwin";
