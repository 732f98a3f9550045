import { create } from "zustand";
import { useAppStore } from "../../store/use-app-store";
import { ComingDialog } from "../coming";
import { NewProjectDialog } from "../projects/new-project-dialog";

/** The dialogs that only the menus open. */
export const useMenuDialogs = create<{ open: "export" | "shortcuts" | null }>()(() => ({ open: null }));

const close = () => useMenuDialogs.setState({ open: null });

export function OpenDialogs() {
  const { setNewProjectDialogOpen, setSettingsDialogOpen, setAboutDialogOpen } = useAppStore.getState();
  const newProject = useAppStore((state) => state.newProjectDialogOpen);
  const settings = useAppStore((state) => state.settingsDialogOpen);
  const about = useAppStore((state) => state.aboutDialogOpen);
  const byMenu = useMenuDialogs((state) => state.open);
  return (
    <>
      {newProject && <NewProjectDialog onClose={() => setNewProjectDialogOpen(false)} />}
      {settings && <ComingDialog nameKey="nav.settings" onClose={() => setSettingsDialogOpen(false)} />}
      {about && <ComingDialog nameKey="topbar.about" onClose={() => setAboutDialogOpen(false)} />}
      {byMenu === "export" && <ComingDialog nameKey="export.title" onClose={close} />}
      {byMenu === "shortcuts" && <ComingDialog nameKey="topbar.shortcuts" onClose={close} />}
    </>
  );
}
