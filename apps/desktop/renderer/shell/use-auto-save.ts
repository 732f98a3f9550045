import { useEffect } from "react";
import { useAppStore } from "../store/use-app-store";
import { startAutoSave } from "./autosave";

/** Saves the edited file tabs as long as the component is shown. */
export function useAutoSave(): void {
  useEffect(() => startAutoSave(useAppStore), []);
}
