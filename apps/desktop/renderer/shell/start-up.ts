/*
 * Connects the window's life to the store: one hook starts the first loads and subscriptions, the
 * other reports which panels and pages are in view. Both hooks return nothing and work only
 * through store actions.
 */
import { useEffect } from "react";
import { useAgyBridgeStore } from "../store/agent/bridge-consent-store";
import { useAppStore } from "../store/use-app-store";

/** Asks for what the window shows as soon as it has arrived. None waits for another. */
export function useStartUp(): void {
  // With no dependencies this runs when the component is mounted, not at each render. The loads
  // are started without awaiting them, so a slow one does not hold up the rest.
  useEffect(() => {
    const store = useAppStore.getState();
    void store.loadImportedFonts();
    void store.loadModelConfig();
    void store.loadAppVersion();
    store.subscribeUpdateEvents();
    store.subscribeWorldEvents();
    store.subscribeMaterialEvents();
    store.subscribeCraftEvents();
    store.subscribeDeconEvents();
    void useAgyBridgeStore.getState().refreshStatus(useAppStore.desktop);
  }, []);
}

/** Some lists are kept fresh only while the author can see them. */
export function useVisibilityNotices(): void {
  const worldVisible = useAppStore((state) => state.activeSidebarPanel === "world");
  const materialsVisible = useAppStore((state) => state.activePage === "materials");
  // The materials page counts here as well. Going from "craft" to "materials" leaves this true, so
  // no craft notice is sent, while the materials notice is.
  const craftVisible = useAppStore((state) => state.activePage === "craft" || state.activePage === "materials");
  const deconVisible = useAppStore((state) => state.activePage === "decon");
  // Each notice has an effect of its own: it is sent once at mounting with the first value, and
  // then only when that value changes.
  useEffect(() => useAppStore.getState().onWorldPanelVisibility(worldVisible), [worldVisible]);
  useEffect(() => useAppStore.getState().onMaterialsPageVisibility(materialsVisible), [materialsVisible]);
  useEffect(() => useAppStore.getState().onCraftSurfacesVisibility(craftVisible), [craftVisible]);
  useEffect(() => useAppStore.getState().onDeconPageVisibility(deconVisible), [deconVisible]);
}
