import { desktop } from "../desktop";
import { createAppStore } from "./app-store";

/** The store of this window. */
export const useAppStore = createAppStore(desktop);
