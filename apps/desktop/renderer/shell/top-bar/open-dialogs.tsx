/*
 * Mounts a dialog while its flag is set and unmounts it on closing, so no component state is
 * carried over to the next opening. The flags come from two places: the app store holds those for
 * a new project, the settings and the about box, and the small menu store holds one value for the
 * export and the shortcuts, which therefore cannot both be open.
 */
import { lazy, Suspense } from "react";
import { useAppStore } from "../../store/use-app-store";
import { AboutDialog } from "../help-dialogs/about-dialog";
import { ShortcutsDialog } from "../help-dialogs/shortcuts-dialog";
import { UpdateAvailableDialog } from "../help-dialogs/update-available-dialog";
import { NewProjectDialog } from "../projects/new-project-dialog";
import { useMenuDialogs } from "./menu-dialogs";

/**
 * The code is fetched when the dialog is first rendered. lazy expects a default export, so the
 * named one is wrapped; until it arrives, the dialog's own Suspense shows nothing and leaves the
 * others alone.
 */
const ExportDialog = lazy(async () => ({ default: (await import("../export/export-dialog")).ExportDialog }));
const SettingsDialog = lazy(async () => ({ default: (await import("../../settings/settings-dialog")).SettingsDialog }));

const close = () => useMenuDialogs.setState({ open: null });

/** What the menus of the top bar open. */
export function OpenDialogs() {
  const { setNewProjectDialogOpen, setSettingsDialogOpen, setAboutDialogOpen } = useAppStore.getState();
  const newProject = useAppStore((state) => state.newProjectDialogOpen);
  const settings = useAppStore((state) => state.settingsDialogOpen);
  const about = useAppStore((state) => state.aboutDialogOpen);
  const byMenu = useMenuDialogs((state) => state.open);
  return (
    <>
      {newProject && <NewProjectDialog onClose={() => setNewProjectDialogOpen(false)} />}
      {settings && (
        <Suspense>
          <SettingsDialog onClose={() => setSettingsDialogOpen(false)} />
        </Suspense>
      )}
      {about && <AboutDialog onClose={() => setAboutDialogOpen(false)} />}
      {byMenu === "export" && (
        <Suspense>
          <ExportDialog onClose={close} />
        </Suspense>
      )}
      {byMenu === "shortcuts" && <ShortcutsDialog onClose={close} />}
      <UpdateAvailableDialog />
    </>
  );
}
