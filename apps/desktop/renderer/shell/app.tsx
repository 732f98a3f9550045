import { useEffect } from "react";
import { useAppStore } from "../store/use-app-store";
import { TitlePage } from "./title-page";

export function App() {
  useEffect(() => {
    // None waits for another: the page shows what has arrived.
    const store = useAppStore.getState();
    void store.loadUserPreferences();
    void store.loadModelConfig();
    void store.loadAppVersion();
    store.restoreLastProject();
  }, []);

  return <TitlePage />;
}
