/*
 * Keeps the list of setting documents in step with the project's folder. Each project path starts
 * from a blank state and a first reading; later readings are set off by file events on the window,
 * which pass through a burst collector first. Results go into one state object, and a reading that
 * has been overtaken leaves it alone.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { TOOL_EVENT } from "../shell/tool-events/handle-tool-event";
import { createLatestRequest } from "../store/latest-request";
import { createPushBurst } from "../store/push-burst";
import { useAppStore } from "../store/use-app-store";
import { extractDocEntries, type SettingDocs, settingDocsFolder } from "./setting-documents";

/**
 * Loading is true from the start, so an empty list is not taken for a finished one before the
 * effect has run.
 */
const EMPTY_DOCS: SettingDocs = { entries: [], loading: true, loaded: false, hadEntries: false };
const NO_PROJECT_DOCS: SettingDocs = { entries: [], loading: false, loaded: true, hadEntries: false };

/** The setting documents of the open project, read again whenever one of its files has changed. */
export function useSettingDocs(projectPath: string | undefined): SettingDocs {
  const [docs, setDocs] = useState(EMPTY_DOCS);
  useEffect(() => {
    setDocs(projectPath ? EMPTY_DOCS : NO_PROJECT_DOCS);
    if (!projectPath) return;
    const loads = createLatestRequest();
    const load = () =>
      loads.restart("", async (isNewest) => {
        // Only the flag changes here; the old entries stay in place until the new ones arrive.
        setDocs((now) => ({ ...now, loading: true }));
        const entries = extractDocEntries(await listFolder(useAppStore.desktop, settingDocsFolder(projectPath)));
        // A slower, older reading must not overwrite the result of a newer one, nor reach the
        // state after the cleanup.
        if (!isNewest()) return;
        setDocs(({ hadEntries }) => ({
          entries,
          loading: false,
          loaded: true,
          hadEntries: hadEntries || entries.length > 0,
        }));
      });
    const changes = createPushBurst({ isShown: () => true, reload: () => void load() });
    const onToolEvent = (event: Event) => {
      // The event carries no path that is looked at, so a change to any file leads to a new
      // reading.
      if ((event as CustomEvent<{ type?: unknown } | null>).detail?.type === "file:changed") changes.add(undefined);
    };
    window.addEventListener(TOOL_EVENT, onToolEvent);
    void load();
    return () => {
      window.removeEventListener(TOOL_EVENT, onToolEvent);
      changes.cancel();
      loads.supersede();
    };
  }, [projectPath]);
  return docs;
}

/** Not every project has the folder. */
const listFolder = (desktop: BrimelDesktop, folder: string) => desktop.readDirectory(folder, 1).catch(() => []);
